// The list in which a page shows and edits keywords and conditions. It answers keys, double clicks and its menu itself;
// the page hands it the clicks of its buttons.
//
//   CSortListCtrl keywords_{*this, 4046, [this] { Changed(); }};
//   keywords_.LoadEncoded(keywords::ReadList(*row, keywords::kBody));
#pragma once

#include "console/common/condition_dialog.h"

namespace console {

struct KeywordRow {
  KeywordCondition condition;
  std::u16string text;  // as it is shown
};

class CSortListCtrl final : public ui::List<KeywordRow> {
 public:
  // `changed` is called whenever a person has changed the rows.
  CSortListCtrl(ui::Dialog& page, int id, std::function<void()> changed);
  void SetMinWordLength(int length) { min_word_length_ = length; }
  // The ids of texts for the two dialogs; -1 leaves a dialog its own.
  void SetDialogLabels(int condition_label, int entry_label);

  void LoadEncoded(const keywords::StoredList& stored);
  keywords::StoredList SaveEncoded() const;
  // Does what others have done to a stored list since it was `before`. False when there is no room for all they added.
  bool FollowOthers(const keywords::StoredList& now, const keywords::StoredList& before);

  // These ask the person, and tell whether the rows have changed.
  bool AddWord();
  bool AddCondition();
  bool EditRow(size_t position);
  bool DeleteSelected();
  bool ImportFromFile();

  bool ExportToFile();  // whether a file was chosen

 private:
  void OnKey(ui::KeyCode key);
  void OnMenu();
  // Each gives what the person has made of the condition, or nothing.
  std::vector<KeywordCondition> AskForWords(const KeywordCondition& condition) const;
  std::vector<KeywordCondition> AskForCondition(KeywordCondition condition) const;
  bool Put(const std::vector<KeywordCondition>& conditions, std::optional<size_t> position);
  bool AddWhatFits(std::vector<KeywordCondition> conditions);
  size_t CountTerms() const;

  const std::function<void()> changed_;
  int min_word_length_ = kNoMinimum;
  int condition_label_ = -1, entry_label_ = -1;
};

}  // namespace console
