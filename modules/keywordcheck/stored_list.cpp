#include "modules/keywordcheck/stored_list.h"

#include <bit>
#include <cstring>

#include "outside/lexmatch/operand.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/text/compare.h"

namespace keywords {
namespace {

static_assert(std::endian::native == std::endian::little, "the columns are copied as they lie in memory");

constexpr int kJoinerShift = std::countr_zero(DWORD{lexmatch::kJoiner});

template <class Values>
Values ReadColumn(ado::Field& field) {
  const std::string bytes = com::BytesOf(field.Value());
  Values values(bytes.size() / sizeof(typename Values::value_type), 0);
  if (!values.empty()) std::memcpy(values.data(), bytes.data(), values.size() * sizeof values[0]);
  return values;
}

template <class Values>
void WriteColumn(ado::Field& field, const Values& values) {
  field.SetValue(com::BytesToVariant({reinterpret_cast<const char*>(values.data()), values.size() * sizeof values[0]}));
}

}  // namespace

std::unordered_set<std::u16string> StoredList::PlainKeywords() const {
  std::unordered_set<std::u16string> plain;
  for (size_t i = 0; i < size(); ++i) {
    if (operands[i] <= lexmatch::kWordIndex) plain.insert(text::FoldCase(words[i]));
  }
  return plain;
}

std::vector<KeywordCondition> StoredList::Conditions() const {
  std::vector<KeywordCondition> conditions;
  for (std::span<const DWORD> rest = operands; !rest.empty();) {
    const size_t terms = lexmatch::ConditionSize(rest);
    KeywordCondition condition;
    for (const DWORD operand : rest.first(terms)) {
      const size_t index = operand & lexmatch::kWordIndex;
      if (index >= words.size()) continue;
      condition.push_back(
          {bool(operand & lexmatch::kNot), (operand & lexmatch::kJoiner) >> kJoinerShift, words[index]});
    }
    if (!condition.empty()) conditions.push_back(std::move(condition));
    rest = rest.subspan(terms);
  }
  return conditions;
}

bool StoredList::Append(const KeywordCondition& condition) {
  const size_t entries = size();
  if (entries + condition.size() > kMostTerms) return false;
  // What has no partner would take that of a new entry.
  words.resize(entries);
  operands.resize(entries);
  for (const KeywordTerm& term : condition) {
    DWORD operand = DWORD(words.size()) | (term.joiner << kJoinerShift & lexmatch::kJoiner);
    if (term.negated) operand |= lexmatch::kNot;
    operands.push_back(operand);
    words.emplace_back(term.word.c_str());
  }
  if (condition.size() > 1) {
    operands[entries] |= lexmatch::kFirstTerm;
    operands.back() |= lexmatch::kLastTerm;
  }
  return true;
}

StoredList ReadList(_Recordset& row, Columns columns) {
  StoredList list = {.words = {}, .operands = ReadColumn<std::vector<DWORD>>(row.Field(columns.operands))};
  const auto units = ReadColumn<std::u16string>(row.Field(columns.words));
  for (size_t at = 0, end; (end = units.find(u'\0', at)) != units.npos; at = end + 1)
    list.words.push_back(units.substr(at, end - at));
  return list;
}

void WriteList(_Recordset& row, Columns columns, const StoredList& list) {
  std::u16string units;
  for (const std::u16string& word : list.words) units.append(word).push_back(u'\0');
  if (units.size() > kMostText)
    throw _com_error(E_FAIL, u"The keyword list is full: it holds up to 2 million characters");
  WriteColumn(row.Field(columns.words), units);
  WriteColumn(row.Field(columns.operands), list.operands);
}

}  // namespace keywords
