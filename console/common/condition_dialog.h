// The editor of a keyword condition: two or more words, joined by AND, OR and NOT.
#pragma once

#include "console/common/text_dialogs.h"
#include "modules/keywordcheck/stored_list.h"
#include "platform/ui/list.h"

namespace console {

using keywords::KeywordCondition;
using keywords::KeywordTerm;

// As a keyword list shows it.
std::u16string FormatKeywordCondition(const KeywordCondition& condition);

class CKeywordConditionDlg final : public ui::Dialog {
 public:
  explicit CKeywordConditionDlg(int label = -1);  // the id of a text in place of the dialog's first sentence
  void SetMinWordLength(int length) { min_word_length_ = length; }
  bool IsModified() const { return modified_; }

  KeywordCondition condition;  // preset, and changed by OK

 private:
  struct Row {
    std::u16string joiner, word;
  };

  void OnInitDialog() override;
  void OnOK() override;
  bool HasWork() const override { return modified_; }
  bool AddTerm();  // says why not
  void OnRemove();
  void Swap(size_t upper, size_t selected);
  void ShowTerms();
  void StartNextTerm();
  void UpdateControls();

  int label_;
  int min_word_length_ = kNoMinimum;
  KeywordCondition terms_;
  ui::List<Row> list_;
  bool modified_ = false;
};

}  // namespace console
