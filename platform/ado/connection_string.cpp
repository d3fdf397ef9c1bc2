/*
 * Looks up a keyword's value in a connection string, and quotes a value so that it can stand in
 * one. ValueOf walks the text from the front: a name up to "=", then TakeValue, which moves the
 * same view past the value and its ";". ConnectionValue writes the quotes and doubled quotes that
 * TakeQuoted undoes.
 */
#include "platform/ado/connection_string.h"

#include "platform/ado/ado.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"

namespace ado {
namespace {

// Takes what stands in quotes from the front, with doubled ones counted once. Nothing without a closing one.
std::optional<std::u16string> TakeQuoted(std::u16string_view* rest) {
  if (!rest->starts_with(u'"') && !rest->starts_with(u'\'')) return std::nullopt;
  const char16_t quote = rest->front();
  std::u16string value;
  for (size_t at = 1; at < rest->size(); value += (*rest)[at++]) {
    // A quote ends the value unless another follows: from "a""b";c the value is a"b, and `rest`
    // keeps ;c.
    if ((*rest)[at] != quote || (++at < rest->size() && (*rest)[at] == quote)) continue;
    rest->remove_prefix(at);
    return value;
  }
  return std::nullopt;
}

// Takes a value from the front, up to the next ";". Inside quotes a ";" is text.
std::u16string TakeValue(std::u16string_view* rest) {
  *rest = text::Trim(*rest);
  const std::optional<std::u16string> quoted = TakeQuoted(rest);
  // Searched for behind the closing quote; what stands between that quote and the next ";" is
  // dropped.
  const size_t end = std::min(rest->find(u';'), rest->size());
  const std::u16string value = quoted.value_or(std::u16string(text::Trim(rest->substr(0, end))));
  rest->remove_prefix(std::min(end + 1, rest->size()));
  return value;
}

}  // namespace

std::optional<std::u16string> ValueOf(std::u16string_view connection_string, std::u16string_view keyword) {
  std::u16string_view rest = connection_string;
  while (!rest.empty()) {
    const size_t equals = std::min(rest.find(u'='), rest.size());
    std::u16string name(rest.substr(0, equals));
    std::erase_if(name, text::IsSpace<char16_t>);
    rest.remove_prefix(std::min(equals + 1, rest.size()));
    // Taken before the names are compared, as this is what moves `rest` to the next pair.
    const std::u16string value = TakeValue(&rest);
    if (text::EqualNoCaseAscii(name, keyword)) return value;
  }
  return std::nullopt;
}

std::u16string DataSourceOf(std::u16string_view connection_string) {
  return ValueOf(connection_string, u"DataSource").value_or(u"");
}

std::u16string ConnectionValue(std::u16string_view value) {
  if (value.find_first_of(u";\"'") == value.npos && text::Trim(value) == value) return std::u16string(value);
  return u'"' + text::Doubled(value, u"\"") + u'"';
}

}  // namespace ado
