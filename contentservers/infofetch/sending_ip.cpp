#include "contentservers/infofetch/sending_ip.h"

#include "common/ipaddress/ip_address.h"
#include "common/ipaddress/ipv4.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace infofetch {
namespace {

constexpr std::string_view kBy = " by ";
constexpr size_t kHeloSize = 5;

struct Token {
  std::string_view text;  // empty for none
  bool in_brackets = false;
};

bool IsAddress(std::string_view text) {
  IPParts parts;
  return SplitIPv4(text, &parts) || SplitIPv6(text, &parts);
}

// Some lines have the name that the server gave itself behind "helo". One that calls itself so stands behind "from".
bool IsHelo(std::string_view line, size_t at) {
  if (line[at] != 'h' && line[at] != 'e') return false;
  const std::string_view word = line.substr(at, kHeloSize);
  const bool is_helo = word == "helo " || word == "helo=" || word == "ehlo " || word == "ehlo=";
  return is_helo && !line.substr(0, at).ends_with("from ");
}

// These read what begins at `at`, keep an address in `last` and return where they stopped.
size_t ReadBrackets(std::string_view line, size_t at, Token* last) {
  const size_t end = line.find_first_of("[]", at + 1);
  if (end == line.npos) return at + 1;
  const std::string_view text = line.substr(at + 1, end - at - 1);
  if (line[end] == ']' && text.find_first_of(".:") != text.npos) *last = {text, true};
  return end;
}
size_t ReadWord(std::string_view line, size_t at, Token* last) {
  const auto ends_word = [](char c) { return c == ' ' || c == '(' || c == ')' || c == '['; };
  const size_t end = size_t(std::find_if(line.begin() + at, line.end(), ends_word) - line.begin());
  const std::string_view word = line.substr(at, end - at);
  const bool stands_alone = end == line.size() || line[end] != '[';
  if (stands_alone && IsAddress(word)) *last = {word, false};
  return end;
}

// The last address in front of the first " by " that has one there. The whole line counts only without a " by ".
Token FindAddress(std::string_view line) {
  Token last;
  for (size_t at = 0; at < line.size();) {
    const char c = line[at];
    if (c == ' ' || c == '(' || c == ')') {
      if (!last.text.empty() && line.substr(at).starts_with(kBy)) return last;
      ++at;
    } else if (IsHelo(line, at)) {
      at = std::min(line.find(' ', at + kHeloSize), line.size());
    } else {
      at = c == '[' ? ReadBrackets(line, at, &last) : ReadWord(line, at, &last);
    }
  }
  return line.find(kBy) == line.npos ? last : Token();
}

// "" without one.
std::string_view WordInFrontOfBy(std::string_view line) {
  const size_t by = line.find(kBy);
  if (by == line.npos) return {};
  const size_t end = line.find_last_not_of(" ()", by);
  const size_t start = line.find_last_of(" ()", end);
  return end == line.npos || start == line.npos ? "" : line.substr(start + 1, end - start);
}

std::string NormalizeIPv4(std::string_view text, const Log& log) {
  IPParts parts;
  if (SplitIPv4(text, &parts)) return std::string(text.substr(0, text.size() - text.ends_with('.')));
  log.Info("IP address supplied is invalid [%s]", text);
  return {};
}

std::string NormalizeIPv6(std::string_view text, const Log& log) {
  if (text.find(':') == text.npos) return {};
  log.Info("IPv6 Detected (%s)", text);
  // As a server that listens for both kinds writes an IPv4 client.
  if (const auto v4 = ReadIPv4(text)) return text::Format("%d.%d.%d.%d", (*v4)[0], (*v4)[1], (*v4)[2], (*v4)[3]);
  IPParts parts;
  std::string_view reason;
  if (SplitIPv6(text, &parts, &reason)) return CanonicalIPText(parts);
  log.Info("IP address supplied is invalid [%s]", text);
  log.Info("Error: %s", reason);
  return {};
}

// "" for a text that is no address.
std::string Normalize(std::string_view text, const Log& log) {
  constexpr std::string_view kTag = "IPv6:";  // as SMTP writes such an address
  if (text::StartsNoCaseAscii(text, kTag)) return NormalizeIPv6(text.substr(kTag.size()), log);
  return text.find('.') < 5 ? NormalizeIPv4(text, log) : NormalizeIPv6(text, log);
}

}  // namespace

std::optional<std::string> FindSendingIP(std::string_view received_line, const Log& log) {
  std::string line(received_line);
  std::replace_if(line.begin(), line.end(), text::IsSpace<char>, ' ');
  const Token token = FindAddress(line);
  if (token.text.empty()) {
    const std::string_view word = WordInFrontOfBy(line);
    // An address is the name that the server gave itself. Of all else the log tells why it is none.
    if (!IsAddress(word)) Normalize(word, log);
    return std::nullopt;
  }
  std::string address = Normalize(token.text, log);
  if (address.empty() && !token.in_brackets) return std::nullopt;
  return address;
}

}  // namespace infofetch
