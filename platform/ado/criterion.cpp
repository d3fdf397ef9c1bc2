/*
 * Parses comparisons of a column with a literal and tests values against them. SplitCriteria cuts
 * a text at each AND outside quotes and hands the pieces to the Criterion constructor, which
 * raises on a malformed one. Matches then asks Compare how a value stands to the literal, and
 * looks for the sign of that order among those of the comparison.
 */
#include "platform/ado/criterion.h"

#include "platform/ado/ado.h"
#include "platform/ado/collation.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

constexpr std::u16string_view kSigns = u"<=>";

// What stands between two of `quote`, with doubled ones inside counted once.
std::u16string Unquote(std::u16string_view text, char16_t quote) {
  std::u16string inside;
  for (size_t at = 1; at + 1 < text.size(); ++at) {
    inside += text[at];
    // The last condition keeps the closing quote from being taken for the second of a pair.
    if (text[at] == quote && text[at + 1] == quote && at + 2 < text.size()) ++at;
  }
  return inside;
}

}  // namespace

Criterion::Criterion(std::u16string_view text) {
  const size_t signs = std::min(text.find_first_of(kSigns), text.size());
  const size_t behind_signs = std::min(text.find_first_not_of(kSigns, signs), text.size());
  signs_ = text.substr(signs, behind_signs - signs);
  column_ = text::Trim(text.substr(0, signs));
  if (column_.size() > 2 && column_.front() == '[') column_ = column_.substr(1, column_.size() - 2);

  std::u16string literal(text::Trim(text.substr(behind_signs)));
  const char16_t first = literal.empty() ? u'\0' : literal.front();
  const bool is_quoted = (first == '\'' || first == '#') && literal.size() > 1 && literal.back() == first;
  if (is_quoted) literal = Unquote(literal, first);
  text_ = text::ToUtf8(literal);

  com::Variant number(literal);
  // Quoted text may be a number too: id='5' matches the integer 5.
  if (SUCCEEDED(VariantChangeType(&number, &number, 0, VT_R8))) number_ = number.dblVal;
  if (column_.empty() || (!is_quoted && !number_)) {
    throw _com_error(kInvalidArgument, u"\"" + std::u16string(text) + u"\" is no comparison of a column with a value.");
  }
}

bool Criterion::Matches(const Value& value) const {
  const std::partial_ordering order = Compare(value);
  // Without an order nothing matches, not even "<>".
  if (order == std::partial_ordering::unordered) return false;
  // With ">=5" a value of 7 looks for ">" and one of 5 for "=", and both are there; "<>" has no
  // "=", so equal values fail.
  return signs_.find(order < 0 ? u'<' : order > 0 ? u'>' : u'=') != std::u16string::npos;
}

std::partial_ordering Criterion::Compare(const Value& value) const {
  if (value.kind == Value::kText) return CompareUtf8NoCase(value.View(), text_) <=> 0;
  if (value.kind == Value::kInteger && number_) return double(value.integer) <=> *number_;
  if (value.kind == Value::kReal && number_) return value.real <=> *number_;
  return std::partial_ordering::unordered;
}

std::vector<Criterion> SplitCriteria(std::u16string_view text) {
  constexpr std::u16string_view kAnd = u" AND ";
  std::vector<Criterion> criteria;
  if (text::Trim(text).empty()) return criteria;
  size_t start = 0;
  char16_t open_quote = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (open_quote) {
      // A doubled quote closes and at once reopens, so 'a'' AND b' stays whole.
      if (text[at] == open_quote) open_quote = 0;
    } else if (text[at] == '\'' || text[at] == '#') {
      open_quote = text[at];
    } else if (at >= start && text::EqualNoCaseAscii(text.substr(at, kAnd.size()), kAnd)) {
      criteria.emplace_back(text.substr(start, at - start));
      start = at + kAnd.size();
    }
  }
  criteria.emplace_back(text.substr(start));
  return criteria;
}

}  // namespace ado
