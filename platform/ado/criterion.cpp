#include "platform/ado/criterion.h"

#include "platform/ado/ado.h"
#include "platform/ado/collation.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

// What stands between two of `quote`, with doubled ones inside counted once.
std::u16string Unquote(std::u16string_view text, char16_t quote) {
  std::u16string inside;
  for (size_t at = 1; at + 1 < text.size(); ++at) {
    inside += text[at];
    if (text[at] == quote && text[at + 1] == quote && at + 2 < text.size()) ++at;
  }
  return inside;
}

}  // namespace

Criterion::Criterion(std::u16string_view text) {
  const size_t equals = text.find(u'=');
  column_ = text::Trim(text.substr(0, equals));
  if (column_.size() > 2 && column_.front() == '[') column_ = column_.substr(1, column_.size() - 2);

  std::u16string literal;
  if (equals != std::u16string_view::npos) literal = text::Trim(text.substr(equals + 1));
  const char16_t first = literal.empty() ? u'\0' : literal.front();
  const bool is_quoted = (first == '\'' || first == '#') && literal.size() > 1 && literal.back() == first;
  if (is_quoted) literal = Unquote(literal, first);
  text_ = text::ToUtf8(literal);

  com::Variant number(literal);
  if (SUCCEEDED(VariantChangeType(&number, &number, 0, VT_R8))) number_ = number.dblVal;
  if (column_.empty() || (!is_quoted && !number_)) {
    throw _com_error(kInvalidArgument, u"\"" + std::u16string(text) + u"\" is no comparison of a column with a value.");
  }
}

bool Criterion::Matches(const Value& value) const {
  switch (value.kind) {
    case Value::kInteger:
      return number_ && double(value.integer) == *number_;
    case Value::kReal:
      return number_ && value.real == *number_;
    case Value::kText:
      return CompareUtf8NoCase(value.View(), text_) == 0;
    default:
      return false;
  }
}

}  // namespace ado
