// A keyword or condition as a line of text, for people:   abc AND NOT "free money" OR "not"
#pragma once

#include "modules/keywordcheck/stored_list.h"

namespace keywords {

// AND, OR and NOT, in any case, are operators unless they are quoted. Words without an operator between them are a
// phrase, which has the quotes of a quotation within it. A backslash makes a quote or another backslash plain. NOT
// counts only together with AND or OR.
struct ConditionLine {
  KeywordCondition condition;       // empty for a line without words
  bool has_stray_operator = false;  // that joins no two terms
};
ConditionLine ReadConditionLine(std::u16string_view line);

// Without a line end.
std::u16string WriteConditionLine(const KeywordCondition& condition);

}  // namespace keywords
