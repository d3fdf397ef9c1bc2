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

// Real ones also have underscores.
bool IsLabel(std::u16string_view label) {
  constexpr size_t kLongest = 63;
  const auto fits = [](char16_t c) { return text::IsLetter(c) || text::IsDigit(c) || c == u'-' || c == u'_'; };
  return !label.empty() && label.size() <= kLongest && !label.starts_with(u'-') && !label.ends_with(u'-') &&
         std::ranges::all_of(label, fits);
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
  return address.find_first_of(" ,;<>()\"\\", plain) == address.npos;
}

bool HasPossibleDomain(std::string_view address) {
  if (address.find('@') == address.npos) return true;
  const std::u16string domain = text::Address(address).domain().text();
  if (domain.starts_with(u'[')) return domain.ends_with(u']');
  if (domain.find_first_not_of(u"0123456789.") == domain.npos) return false;
  for (size_t start = 0, end = 0; end != domain.npos; start = end + 1) {
    end = domain.find(u'.', start);
    if (!IsLabel(std::u16string_view(domain).substr(start, end - start))) return false;
  }
  return true;
}

}  // namespace smtp
