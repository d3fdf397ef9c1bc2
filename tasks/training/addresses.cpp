#include "tasks/training/addresses.h"

#include "platform/text/format.h"
#include "platform/text/regex.h"

namespace training {
namespace {

// A plain local part is tried only where its run of characters begins, or a long word would cost the square of its
// size.
constexpr char16_t kAddress[] = uR"(((\G|(?<![^%s]))[^%s]++|"[^\\"]++")@[%s][%s\.-]*)";
constexpr char16_t kSeparators[] = uR"(<>\(\)\[\]\,;:\s@")";
// Beyond ASCII, all but the blocks of punctuation and symbols.
constexpr char16_t kWordCharacters[] =
    uR"([:word:]\x{C0}-\x{D6}\x{D8}-\x{F6}\x{F8}-\x{1FFF}\x{2C00}-\x{2DFF}\x{3040}-\x{DFFF}\x{F900}-\x{FDFF})";

template <class Take>
void ForEachAddress(std::u16string_view field, Take take) {
  static const text::Regex address(text::Format(kAddress, kSeparators, kSeparators, kWordCharacters, kWordCharacters));
  text::RegexMatch match;
  for (size_t from = 0; address.Search(field, &match, from); from = match[0].end) take(match[0]);
}

}  // namespace

void extractemailsfromfields(std::u16string_view field, std::vector<std::u16string>* addresses) {
  ForEachAddress(field, [&](const auto& found) { addresses->emplace_back(found.In(field)); });
}

void ExtractSenders(std::u16string_view field, std::vector<std::u16string>* addresses) {
  std::vector<std::u16string> others;
  ForEachAddress(field, [&](const auto& found) {
    const bool is_in_brackets = found.begin > 0 && field[found.begin - 1] == u'<';
    (is_in_brackets ? *addresses : others).emplace_back(found.In(field));
  });
  if (addresses->empty()) *addresses = std::move(others);
}

}  // namespace training
