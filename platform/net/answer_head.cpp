/*
 * Takes the status and the offered login schemes from the head of an HTTP answer, one line at a
 * time. A status line starts afresh and the challenge lines after it add their schemes, so lines
 * must come in the order received.
 */
#include "platform/net/answer_head.h"

#include "platform/net/client.h"
#include "platform/text/compare.h"

namespace net {
namespace {

constexpr std::pair<std::string_view, AuthScheme> kSchemes[] = {
    {"basic", kBasic}, {"digest", kDigest}, {"negotiate", kNegotiate}, {"ntlm", kNtlm}, {"passport1.4", kPassport}};

// Challenges and their parameters alike are separated by commas; only a parameter has a "=" in its first word.
DWORD SchemesIn(std::string_view challenges) {
  DWORD schemes = 0;
  bool is_quoted = false;
  for (size_t i = 0; i < challenges.size(); ++i) {
    if (is_quoted && challenges[i] == '\\') {
      ++i;
    } else if (challenges[i] == '"') {
      is_quoted = !is_quoted;
    } else if (i == 0 || (challenges[i] == ',' && !is_quoted)) {
      // At i == 0 the character skipped is the colon that Read leaves in front. In ': digest
      // realm="a,b", basic' the quoted comma starts no word, so digest and basic are found.
      const size_t start = std::min(challenges.find_first_not_of(" \t", i + 1), challenges.size());
      const std::string_view word = challenges.substr(start, challenges.find_first_of(" \t\r\n,", start) - start);
      for (const auto& [name, scheme] : kSchemes) schemes |= word == name ? scheme : kNoScheme;
    }
  }
  return schemes;
}

}  // namespace

bool AnswerHead::Read(std::string_view line) {
  const std::string lower = text::ToLowerAscii(line);
  if (const size_t blank = lower.find(' '); lower.starts_with("http/") && blank != lower.npos) {
    // Four characters from the blank on, such as " 407"; atoi skips the blank.
    status_ = atoi(lower.substr(blank, 4).c_str());
    offered_ = 0;
    return true;
  }
  // Depends on the status line read before: only a 407 makes the proxy's challenges count.
  const std::string_view name = status_ == 407 ? "proxy-authenticate:" : "www-authenticate:";
  if (lower.starts_with(name)) offered_ |= SchemesIn(std::string_view(lower).substr(name.size() - 1));
  return false;
}

}  // namespace net
