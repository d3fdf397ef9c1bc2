/*
 * Walks the text once, measuring a local part at `start` and then asking for "@" and a first
 * domain character behind it. A match takes the whole domain and the walk goes on after it, so
 * "a@b@c" gives a@b only; otherwise `start` moves on by a run or by one character.
 */
#include "modules/dirrobot/extract_email.h"

#include "modules/dirrobot/characters.h"

namespace dirrobot {
namespace {

bool IsInLocalPart(char16_t c) {
  return !IsSpace(c) && std::u16string_view(u"<>()[],;:@\"").find(c) == std::u16string_view::npos;
}

size_t EndOfRun(std::u16string_view text, size_t at, bool (*belongs)(char16_t)) {
  while (at < text.size() && belongs(text[at])) ++at;
  return at;
}

// `start` itself where none begins.
size_t EndOfLocalPart(std::u16string_view text, size_t start) {
  if (text[start] != u'"') return EndOfRun(text, start, IsInLocalPart);
  // Stopping at a backslash too refuses quotes that hold one. Empty quotes fail as well: in `""@x`
  // the second quote is at start + 1, not beyond it.
  const size_t quote = text.find_first_of(u"\"\\", start + 1);
  return quote != text.npos && quote > start + 1 && text[quote] == u'"' ? quote + 1 : start;
}

bool HasDomainAt(std::u16string_view text, size_t at) {
  // The length is tested first, so that both characters may be read.
  return at + 1 < text.size() && text[at] == u'@' && (IsLetterOrDigit(text[at + 1]) || text[at + 1] == u'_');
}

}  // namespace

std::vector<std::u16string> extractemail(std::u16string_view text) {
  std::vector<std::u16string> addresses;
  for (size_t start = 0; start < text.size();) {
    const size_t at = EndOfLocalPart(text, start);
    if (at > start && HasDomainAt(text, at)) {
      const size_t end = EndOfRun(text, at + 1, IsNameCharacter);
      addresses.emplace_back(text.substr(start, end - start));
      start = end;
    } else {
      // No later start within a run fares better, but quotes may hold an address.
      start = at == start || text[start] == u'"' ? start + 1 : at;
    }
  }
  return addresses;
}

}  // namespace dirrobot
