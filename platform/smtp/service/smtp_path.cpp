#include "platform/smtp/service/smtp_path.h"

#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

// Of the first such character outside of quotes, or npos.
size_t FindPlain(std::string_view text, char wanted) {
  bool is_quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\\') {
      ++i;
    } else if (text[i] == '"') {
      is_quoted = !is_quoted;
    } else if (text[i] == wanted && !is_quoted) {
      return i;
    }
  }
  return text.npos;
}

}  // namespace

std::optional<Path> ParsePath(std::string_view word, std::string_view argument) {
  if (!text::StartsNoCaseAscii(argument, word)) return std::nullopt;
  argument = text::Trim(argument.substr(word.size()));
  const size_t end = FindPlain(argument, '>');
  if (!argument.starts_with('<') || end == argument.npos) return std::nullopt;
  std::string_view address = argument.substr(1, end - 1);
  const std::string_view rest = argument.substr(end + 1);
  if (!rest.empty() && rest.front() != ' ') return std::nullopt;
  if (address.starts_with('@')) {
    const size_t colon = FindPlain(address, ':');
    if (colon == address.npos) return std::nullopt;
    address.remove_prefix(colon + 1);
  }
  return Path{IsOneAddress(address) ? AddressText(address) : std::string(address), text::Trim(rest)};
}

std::string AddressText(std::string_view address) {
  const text::Address plain(address);
  return plain.empty() ? std::string(address) : plain.utf8();
}

bool IsOneAddress(std::string_view address) {
  size_t plain = 0;
  if (address.starts_with('"')) {
    for (plain = 1; plain < address.size() && address[plain] != '"';) plain += address[plain] == '\\' ? 2 : 1;
    ++plain;
  }
  return address.find_first_of(kListSigns, plain) == address.npos;
}

}  // namespace smtp
