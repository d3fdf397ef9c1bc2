/*
 * Holds keyword conditions as rows and lets a person add, edit, delete, import and export them.
 * What is typed goes from a dialog to Put, which refuses the whole entry when room is short; what
 * is loaded, imported or followed goes to AddWhatFits, which keeps the part that fits. Both
 * measure room in terms, not rows, so a condition of three terms counts as three. The page hears
 * of a person's changes through changed_, but LoadEncoded and FollowOthers do not call it.
 */
#include "console/common/keyword_list.h"

#include "console/common/file_prompts.h"
#include "console/common/list_data.h"
#include "console/common/list_text.h"
#include "console/common/progress_dialog.h"
#include "console/common/remove_question.h"
#include "platform/system/error.h"
#include "platform/text/compare.h"

namespace console {
namespace {

enum Message {
  kImportTitle = 139,
  kShortWordsDropped = 142,
  kImported = 146,
  kNothingImported = 147,
  kExportTitle = 153,
  kExported = 154,
  kEditTitle = 157,
  kDuplicate = 200,
  kNothingSelected = 397,
  kExporting = 670,
  kAddingRows = 690,
  kFull = 20502,
  kFullOnImport = 20503,
  kCannotWrite = 20504,
};
// The values count on from kSelectAll: kAddWord is 32772 and kDelete 32775. They are the ids in
// the menu, so a new command must not shift them.
enum Command { kMenu = 4035, kSelectAll = 32771, kAddWord, kAddCondition, kEdit, kDelete };

constexpr size_t kMostTerms = keywords::StoredList::kMostTerms;

KeywordRow RowOf(KeywordCondition condition) {
  // Made before the condition is moved away, which would leave nothing to format.
  std::u16string text = FormatKeywordCondition(condition);
  return {std::move(condition), std::move(text)};
}

// Entries are the same when their words are, in any case, and are joined alike.
std::u16string IdentityOf(const KeywordCondition& condition) {
  std::u16string key;
  for (const KeywordTerm& term : condition) {
    // The first term's operator is left out, as nothing stands before it. The zero character keeps
    // a phrase apart from a condition: the single word "rock AND roll" has none in its key, while
    // rock and roll as two terms have one between them.
    if (!key.empty()) key.append({u'\0', char16_t(u'0' + term.joiner), char16_t(u'0' + term.negated)});
    key += text::FoldCase(term.word);
  }
  return key;
}

// The key makes "zebra" and "ZEBRA" the same row, while sorting and typing still tell capitals
// from small letters.
ui::ListSwitches<KeywordRow> Switches() {
  return {.text = [](const KeywordRow& row, int) { return row.text; },
          .key = [](const KeywordRow& row) { return IdentityOf(row.condition); },
          .rules = {.order = ui::Order::kCodeUnits,
                    .first_click = ui::Direction::kDescending,
                    .new_row = ui::Place::kLast,
                    .typing = ui::Typing::kExactCase},
          .icon = [](const KeywordRow&) { return std::string("keyword"); }};
}

}  // namespace

CSortListCtrl::CSortListCtrl(ui::Dialog& page, int id, std::function<void()> changed)
    : List(page, id, Switches()), changed_(std::move(changed)) {
  page.On(ui::Event::kDoubleClicked, {id}, [this](const ui::Report& report) { EditRow(report.index); });
  page.On(ui::Event::kKey, {id}, [this](const ui::Report& report) { OnKey(report.key); });
}

void CSortListCtrl::SetDialogLabels(int condition_label, int entry_label) {
  condition_label_ = condition_label;
  entry_label_ = entry_label;
}

void CSortListCtrl::LoadEncoded(const keywords::StoredList& stored) {
  Clear();
  AddWhatFits(stored.Conditions());
}

keywords::StoredList CSortListCtrl::SaveEncoded() const {
  keywords::StoredList stored;
  ForEach([&](const KeywordRow& row) { stored.Append(row.condition); });
  return stored;
}

// Merges by comparing the two stored states, so that the person's own changes survive. With
// `before` a, b and `now` b, c, a list showing a, b, d loses a, keeps b and d, and gains c. An
// entry in both states that the person has deleted here does not come back.
bool CSortListCtrl::FollowOthers(const keywords::StoredList& now, const keywords::StoredList& before) {
  const auto keys_of = [](const keywords::StoredList& stored) {
    std::unordered_set<std::u16string> keys;
    for (const KeywordCondition& condition : stored.Conditions()) keys.insert(IdentityOf(condition));
    return keys;
  };
  const std::unordered_set<std::u16string> old = keys_of(before), present = keys_of(now);
  RemoveIf([&](const KeywordRow& row) {
    const std::u16string key = IdentityOf(row.condition);
    return old.contains(key) && !present.contains(key);
  });
  std::vector<KeywordCondition> added = now.Conditions();
  std::erase_if(added, [&](const KeywordCondition& each) { return old.contains(IdentityOf(each)); });
  return AddWhatFits(std::move(added));
}

bool CSortListCtrl::AddWord() {
  // One term with an empty word stands for a new entry; AskForWords takes its title from that.
  return Put(AskForWords({KeywordTerm()}), std::nullopt);
}

bool CSortListCtrl::AddCondition() {
  return Put(AskForCondition({}), std::nullopt);
}

bool CSortListCtrl::EditRow(size_t position) {
  const KeywordCondition& old = row(position).condition;
  // A single term is edited as a word, more than one as a condition. The dialogs return copies, so
  // `old` is no longer needed when Put replaces the row it refers to.
  return Put(old.size() == 1 ? AskForWords(old) : AskForCondition(old), position);
}

bool CSortListCtrl::DeleteSelected() {
  if (selected_count() == 0) {
    ui::Inform(kNothingSelected);
    return false;
  }
  if (!AskToRemove(*this)) return false;
  RemoveSelected();
  changed_();
  return true;
}

bool CSortListCtrl::ImportFromFile() {
  bool replace = false;
  const std::optional<std::string> path = PromptOpenFileName(TextFiles(), &replace, kImportTitle);
  if (!path) return false;
  // Optional, so that it can be closed before the messages below while the function goes on.
  std::optional<RowProgress> progress(std::in_place, kImportTitle);
  CListData file = {.min_word_length = keywords::kShortestWord};
  if (!file.ImportTextFile(*path, &*progress)) return false;

  const size_t read = file.rows.size();
  progress->Begin(kAddingRows, read);
  // A file without entries must not empty the list, even when replacing was chosen.
  replace &= read > 0;
  if (replace) Clear();
  SelectNone();
  // Taken after Clear, so that `added` counts the new rows alone. If "old" is listed and the file
  // gives OLD, cheap pills, cde and cde, `read` is 4 and `added` is 2.
  const size_t before = total();
  const bool fits = AddWhatFits(std::move(file.rows));
  const size_t added = total() - before;
  progress.reset();
  if (replace || added > 0) changed_();

  if (!file.cut.empty()) ui::Warn(kShortWordsDropped, keywords::kShortestWord, FirstOf(file.cut));
  if (!fits) {
    ui::Warn(kFullOnImport, read, added);
  } else {
    ui::Inform(read > 0 ? kImported : kNothingImported, read, added);
  }
  return replace || added > 0;
}

bool CSortListCtrl::ExportToFile() {
  const std::optional<std::string> path = PromptSaveFileName(TextFiles(), kExportTitle);
  if (!path) return false;
  TextFileWriter writer;
  {
    // The block closes the progress before the file is saved and the outcome is shown.
    RowProgress progress(kExportTitle);
    progress.Begin(kExporting, total());
    size_t written = 0;
    ForEach([&](const KeywordRow& row) {
      ExportRow(row.condition, &writer);
      progress.Reach(++written);
    });
  }
  if (writer.Save(*path)) {
    ui::Inform(kExported, *path);
  } else {
    ui::ShowError(kCannotWrite, *path, sys::ErrorText(sys::LastError()));
  }
  return true;
}

void CSortListCtrl::OnKey(ui::KeyCode key) {
  // The key does nothing without a selection, whereas DeleteSelected called by a button would show
  // a message.
  if (key == ui::KeyCode::kDelete && selected_count() > 0) DeleteSelected();
  if (key == ui::KeyCode::kF2 && selected_count() == 1) EditRow(*first_selected());
  if (key == ui::KeyCode::kMenu) OnMenu();
}

void CSortListCtrl::OnMenu() {
  std::vector<int> disabled;
  // This also protects the kEdit case below, which takes first_selected() without asking whether
  // there is one.
  if (selected_count() != 1) disabled.push_back(kEdit);
  if (selected_count() == 0) disabled.push_back(kDelete);
  switch (ui::PopUp(kMenu, *this, disabled)) {
    case kSelectAll:
      SelectAll();
      break;
    case kAddWord:
      AddWord();
      break;
    case kAddCondition:
      AddCondition();
      break;
    case kEdit:
      EditRow(*first_selected());
      break;
    case kDelete:
      DeleteSelected();
      break;
  }
}

std::vector<KeywordCondition> CSortListCtrl::AskForWords(const KeywordCondition& condition) const {
  const std::u16string& word = condition.front().word;
  CEntryEditDlg dialog(word.empty() ? 0 : kEditTitle, entry_label_);
  dialog.SetMinLength(min_word_length_);
  dialog.text = word;
  if (dialog.DoModal() != ui::kOk) return {};
  // One copy of the condition for each entry typed: "zoo, fig" gives two, which differ only in
  // their first word. The empty result above means that the person gave up.
  std::vector<KeywordCondition> conditions(dialog.entries.size(), condition);
  for (size_t i = 0; i < conditions.size(); ++i) conditions[i].front().word = dialog.entries[i];
  return conditions;
}

std::vector<KeywordCondition> CSortListCtrl::AskForCondition(KeywordCondition condition) const {
  CKeywordConditionDlg dialog(condition_label_);
  dialog.SetMinWordLength(min_word_length_);
  dialog.condition = std::move(condition);
  // An untouched condition counts as no answer. Put would find it in the list, see nothing new and
  // report a duplicate.
  if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return {};
  return {dialog.condition};
}

// As new rows, but for the first one where it takes the place of another.
bool CSortListCtrl::Put(const std::vector<KeywordCondition>& conditions, std::optional<size_t> position) {
  if (conditions.empty()) return false;
  const KeywordCondition replaced = position ? row(*position).condition : KeywordCondition();
  std::vector<KeywordRow> entered;
  // The row to be replaced gives its room back first, so a full list can still be edited. For a
  // new entry `replaced` is empty and takes off nothing.
  size_t terms = CountTerms() - replaced.size();
  bool is_new = false;
  for (const KeywordCondition& condition : conditions) {
    KeywordRow row = RowOf(condition);
    const bool is_listed = Contains(row);
    is_new |= !is_listed;
    // Listed entries are skipped, except the edited row itself. Typing "zoo, lion" over zoo keeps
    // zoo in its place and adds lion. Typing only "Zebra" over zebra brings nothing new, so it
    // ends as a duplicate below.
    if (is_listed && IdentityOf(condition) != IdentityOf(replaced)) continue;
    terms += condition.size();
    entered.push_back(std::move(row));
  }
  // Checked before any row is touched, so a refused entry leaves the list as it was.
  if (!is_new || terms > kMostTerms) {
    ui::ShowError(is_new ? kFull : kDuplicate);
    return false;
  }
  for (KeywordRow& row : entered) {
    // The exchange empties `position`, so only the first remaining row replaces and the others are
    // added.
    if (const std::optional<size_t> place = std::exchange(position, std::nullopt))
      Replace(*place, std::move(row));
    else
      Add(std::move(row));
  }
  changed_();
  return true;
}

// Leaves out duplicates, and all from the first one on for which there is no room; it is false then.
bool CSortListCtrl::AddWhatFits(std::vector<KeywordCondition> conditions) {
  std::vector<KeywordRow> rows;
  rows.reserve(conditions.size());
  for (KeywordCondition& condition : conditions) rows.push_back(RowOf(std::move(condition)));
  // Added before counting, because duplicates drop out here and must not use up room.
  AddAll(std::move(rows));
  if (CountTerms() <= kMostTerms) return true;

  std::vector<Range> too_many;
  // The total is known to exceed kMostTerms, so a row is found before the rows run out. If one
  // place is left and the next row has two terms, that row goes with all after it, even a single
  // word that would fit.
  for (size_t position = 0, terms = 0; too_many.empty(); ++position) {
    terms += row(position).condition.size();
    if (terms > kMostTerms) too_many.push_back({position, size() - 1});
  }
  // Removal works on the selection, so any selection from before is lost here.
  Select(too_many);
  RemoveSelected();
  return false;
}

size_t CSortListCtrl::CountTerms() const {
  size_t terms = 0;
  ForEach([&](const KeywordRow& row) { terms += row.condition.size(); });
  return terms;
}

}  // namespace console
