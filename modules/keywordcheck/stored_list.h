// A keyword list as it lies in the table `antispam`: a column of words, in UTF-16 with a zero behind each, and a column
// of operands, 32 bits each, low byte first. All who read or write it do so through this; the library is keyword_list.
//
//   keywords::StoredList list = keywords::ReadList(*row, keywords::kSubject);
//   if (list.Append({{.word = word}})) keywords::WriteList(*row, keywords::kSubject, list);
//   row->Update();
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "platform/ado/ado.h"

namespace keywords {

constexpr DWORD kOr = 0;
constexpr DWORD kAnd = 1;

constexpr int kShortestWord = 3;         // that people may enter
constexpr size_t kMostText = 2'000'000;  // to store in a list, with each word's zero: its search takes memory by that

// Joiner and negation of a first term mean nothing.
struct KeywordTerm {
  bool negated = false;
  DWORD joiner = kOr;  // to the term before
  std::u16string word;

  bool operator==(const KeywordTerm&) const = default;
};
using KeywordCondition = std::vector<KeywordTerm>;  // of one term: a plain keyword

// Entry i is operand i with word i; outside/lexmatch/operand.h has the operands' bits. In a damaged list the two differ
// in number.
struct StoredList {
  static constexpr size_t kMostTerms = 65'536;

  std::vector<std::u16string> words;
  std::vector<DWORD> operands;

  size_t size() const { return std::min(words.size(), operands.size()); }
  // The words that are there by themselves, as text::FoldCase gives them.
  std::unordered_set<std::u16string> PlainKeywords() const;
  // Each term has the word that its operand names; one that names none is left out.
  std::vector<KeywordCondition> Conditions() const;
  // False, with nothing changed, when the list has no room for all terms. A word ends at a zero.
  bool Append(const KeywordCondition& condition);
};

struct Columns {
  const char16_t* words;
  const char16_t* operands;
};
constexpr char16_t kTable[] = u"antispam";  // only its first row counts
constexpr Columns kBody = {u"body", u"bodyoperand"};
constexpr Columns kSubject = {u"subject", u"subjectoperand"};  // for the sender's name too

// Of the current row. NULL is an empty column, and what is cut off at a column's end is left out.
StoredList ReadList(_Recordset& row, Columns columns);
// The caller updates the row. Raises a _com_error for a list that is too long.
void WriteList(_Recordset& row, Columns columns, const StoredList& list);

}  // namespace keywords
