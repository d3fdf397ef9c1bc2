/*
 * Reads the media type and the parameters out of a field value, and makes something of sloppy
 * values instead of refusing them. MediaTypeIn takes words from the front and falls back to a
 * default type. ParametersNamed cuts the value at its semicolons, strips quotes, and sorts what
 * bears the name into plain, numbered and extended forms, each decoded in its own way. It returns
 * every candidate, so the caller can see when a mail contradicts itself.
 */
#include "mime/parameters.h"

#include <algorithm>
#include <charconv>

#include "platform/text/compare.h"
#include "platform/text/hex.h"
#include "platform/text/starts.h"

namespace mime {
namespace {

bool IsOfWord(char c) {
  return c > ' ' && c != '\x7F' && std::string_view("()<>@,;:\\\"/[]?=").find(c) == std::string_view::npos;
}

// The elements of a value between separators that stand outside double quotes. A trailing separator adds none.
std::vector<std::string_view> SplitOutsideQuotes(std::string_view text, char separator) {
  std::vector<std::string_view> elements;
  size_t start = 0;
  bool quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '"') quoted = !quoted;
    // A backslash hides the next character within quotes, so an escaped quote does not end them.
    // The skip may run past the end, which the next line checks before it reads. `"a;b";c` gives
    // `"a;b"` and `c`.
    if (quoted && text[i] == '\\') ++i;
    if (i >= text.size() || text[i] != separator || quoted) continue;
    elements.push_back(text.substr(start, i - start));
    start = i + 1;
  }
  if (start < text.size()) elements.push_back(text.substr(start));
  return elements;
}

// What stands behind the closing quote is ignored.
std::string Unquote(std::string_view text) {
  if (!text.starts_with('"')) return std::string(text);
  std::string result;
  // Without a closing quote, the text runs to the end. `"b\c"` gives `bc`, and a backslash that is
  // the last character stays.
  for (size_t i = 1; i < text.size() && text[i] != '"'; ++i) {
    if (text[i] == '\\' && i + 1 < text.size()) ++i;
    result += text[i];
  }
  return result;
}

std::string DecodePercent(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); ++i) {
    // Both digits must be there, or the percent sign is copied as it is. `b%63` gives 6 and 3,
    // thus the byte 0x63, and so `bc`.
    const int high = text[i] == '%' && i + 2 < text.size() ? text::HexDigit(text[i + 1]) : -1;
    const int low = high >= 0 ? text::HexDigit(text[i + 2]) : -1;
    bytes += low >= 0 ? char(high << 4 | low) : text[i];
    if (low >= 0) i += 2;
  }
  return bytes;
}

// Such as `utf-8'en'a%20b`.
Parameter DecodeExtended(std::string_view text) {
  const size_t language = text.find('\'');
  const size_t start = language == text.npos ? text.npos : text.find('\'', language + 1);
  // With fewer than two apostrophes there is no charset to split off, and the whole text is
  // decoded. Otherwise the language between them is dropped.
  if (start == text.npos) return {DecodePercent(text), {}};
  return {DecodePercent(text.substr(start + 1)), std::string(text.substr(0, language))};
}

struct Piece {
  unsigned number;
  Parameter parameter;
};

// `form` is the `*0` or `*0*` that follows the name.
void AddPiece(std::string_view form, const std::string& text, std::vector<Piece>* pieces) {
  // `form` has at least one character behind its asterisk, since ParametersNamed handles a lone
  // `*` itself. A piece without a readable number, or with anything but `*` behind it, is left
  // out.
  unsigned number = 0;
  const char* const end = form.data() + form.size();
  const auto [rest, error] = std::from_chars(form.data() + 1, end, number);
  if (error != std::errc()) return;
  if (rest == end) {
    pieces->push_back({number, {text, {}}});
  } else if (std::string_view(rest, end) == "*") {
    // Only piece 0 can name a charset; in later pieces apostrophes are ordinary text.
    pieces->push_back({number, number == 0 ? DecodeExtended(text) : Parameter{DecodePercent(text), {}}});
  }
}

// Needs at least one piece. The stable sort keeps pieces of equal number in the order of the mail,
// and gaps in the numbers are ignored. The charset is that of the first piece.
Parameter Join(std::vector<Piece>& pieces) {
  std::ranges::stable_sort(pieces, {}, &Piece::number);
  Parameter whole = std::move(pieces.front().parameter);
  for (size_t i = 1; i < pieces.size(); ++i) whole.text += pieces[i].parameter.text;
  return whole;
}

}  // namespace

// Moves `value` behind the word and any blanks, so that calls can follow one another: `text /html`
// gives `text` and leaves `/html`. The result is empty if a separator comes first, and it points
// into the caller's text.
std::string_view TakeWord(std::string_view* value) {
  const std::string_view text = text::Trim(*value);
  const size_t size = size_t(std::ranges::find_if_not(text, IsOfWord) - text.begin());
  *value = text::Trim(text.substr(size));
  return text.substr(0, size);
}

std::string MediaTypeIn(std::string_view value) {
  const std::string_view type = TakeWord(&value);
  std::string_view subtype;
  if (value.starts_with('/')) {
    value.remove_prefix(1);
    subtype = TakeWord(&value);
  }
  if (!type.empty() && !subtype.empty()) return std::string(type).append("/").append(subtype);
  // A type without a subtype is not usable: `html` becomes text/plain, but a bare `multipart`
  // stays a multipart so that its parts are still looked for.
  return text::EqualNoCaseAscii(type, "multipart") ? "multipart/mixed" : "text/plain";
}

std::vector<Parameter> ParametersNamed(std::string_view name, std::string_view value) {
  std::vector<Parameter> found, extended;
  std::vector<Piece> pieces;
  const std::vector<std::string_view> elements = SplitOutsideQuotes(value, ';');
  // Element 0 is the type or disposition itself, not a parameter.
  for (size_t i = 1; i < elements.size(); ++i) {
    const std::string_view element = text::Trim(elements[i]);
    if (!text::StartsNoCaseAscii(element, name)) continue;
    const size_t equals = element.find('=');
    if (equals == element.npos) continue;
    // What stands between the name and the equals sign tells the forms apart. For `boundary-x=x`
    // it is `-x`, which marks another parameter with a longer name.
    const std::string_view form = text::Trim(element.substr(name.size(), equals - name.size()));
    if (!form.empty() && form.front() != '*') continue;
    const std::string text = Unquote(text::Trim(element.substr(equals + 1)));
    if (form.empty()) {
      found.push_back({text, {}});
    } else if (form == "*") {
      extended.push_back(DecodeExtended(text));
    } else {
      AddPiece(form, text, &pieces);
    }
  }
  // The order is a ranking: plain values first, then the joined pieces, then the extended ones.
  // `boundary*0=b; boundary*1=c; boundary=x` gives `x` before `bc`.
  if (!pieces.empty()) found.push_back(Join(pieces));
  std::ranges::move(extended, std::back_inserter(found));
  return found;
}

}  // namespace mime
