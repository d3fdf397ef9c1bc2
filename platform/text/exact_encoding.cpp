// A character counts as held when it comes back. ICU's own reports don't tell: it drops invisible characters and maps
// some others one way without a word.
#include "platform/text/exact_encoding.h"

#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/format.h"

namespace text {
namespace {

bool Holds(DWORD code_page, std::u16string_view character) {
  return Decode(code_page, Encode(code_page, character).value_or("")) == character;
}

std::u16string WithStandIns(DWORD code_page, std::u16string_view text, Lacking lacking) {
  std::u16string held;
  std::unordered_map<char32_t, bool> known;
  for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) {
    const char16_t* const start = at;
    const char32_t code = TakeUtf16(at, end);
    const std::u16string_view character(start, at);
    const auto [answer, is_new] = known.try_emplace(code);
    if (is_new) answer->second = Holds(code_page, character);
    if (answer->second) {
      held += character;
    } else {
      held += lacking == Lacking::kReference ? Format(u"&#%lu;", DWORD(IsSurrogate(code) ? kReplacement : code)) : u"?";
    }
  }
  return held;
}

}  // namespace

std::optional<Encoded> EncodeExactly(DWORD code_page, std::u16string_view text, Lacking lacking) {
  std::optional<std::string> bytes = Encode(code_page, text);
  if (bytes && Decode(code_page, *bytes) == text) return Encoded{std::move(*bytes), true};
  if (bytes) bytes = Encode(code_page, WithStandIns(code_page, text, lacking));
  if (!bytes) return std::nullopt;
  return Encoded{std::move(*bytes), false};
}

}  // namespace text
