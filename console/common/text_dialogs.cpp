/*
 * Small dialogs that take a text from the person: entries for a list, keywords, a folder name, and
 * a tag with its place. Each binds its edit field to a member in the constructor, and its Accept
 * checks what was typed and either refuses it or lets it through. In the two that can take several
 * entries, Prepare and Accept both judge by the text from before the edit whether the input is to
 * be split.
 */
#include "console/common/text_dialogs.h"

#include "console/common/list_text.h"
#include "console/common/validation.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Field { kSeveral = 10, kEntry = 1015, kTag = 1098, kKeyword = 1322, kTagPlace = 1477, kFolder = 4005 };
enum Message {
  kTooShort = 160,
  kNoEntry = 163,
  kHasOperator = 165,
  kNoTag = 374,
  kNoFolderName = 375,
  kNoKeyword = 595,
  kHasStar = 20510,
};
constexpr size_t kLongestEntry = 249;
enum TagPlace { kBeforeSubject, kAfterSubject, kInHeader };

// Several go in at once, but for one that has a comma itself: it is edited as it stands in the list.
bool TakesSeveral(const std::u16string& before) {
  return before.empty() || EntriesIn(before) == std::vector{before};
}

std::vector<std::u16string> EntriesOf(const std::u16string& typed, const std::u16string& before) {
  // Empty input goes through EntriesIn in any case, since a vector with one empty text would pass
  // the callers' check for no entries.
  return typed.empty() || TakesSeveral(before) ? EntriesIn(typed) : std::vector{typed};
}

}  // namespace

bool HasOperatorWord(std::u16string_view phrase) {
  // The added blanks let a word at either end match too: "or else" becomes " or else ", while
  // "order" still holds no " or ".
  std::u16string words = u' ' + text::ToLowerAscii(phrase) + u' ';
  std::ranges::replace(words, u'\t', u' ');
  return std::ranges::any_of(std::array{u" and ", u" or ", u" not "},
                             [&](const char16_t* word) { return words.find(word) != words.npos; });
}

bool AgreesToStar(std::u16string_view word) {
  return word.size() < 2 || word.find(u'*') == word.npos || ui::Ask(kHasStar, word);
}

CEntryEditDlg::CEntryEditDlg(int caption, int label) : EntryDialog(4032), label_(label) {
  Bind(kEntry, text);
  if (caption != 0) SetTitle(ui::Text(caption));
}

void CEntryEditDlg::Prepare() {
  Item(kSeveral).Show(TakesSeveral(text));
  if (label_ != -1) Item(kEntry).SetCaption(ui::Text(label_));
}

void CEntryEditDlg::OnOK() {
  if (IsModified() || TrimBlanks(Edit(kEntry).text()).empty()) return EntryDialog::OnOK();
  // An entry left as it was ends the dialog as Cancel would, so the caller has nothing to replace.
  EndDialog(ui::kCancel);
}

bool CEntryEditDlg::Accept() {
  entries = EntriesOf(Trim(kEntry), text);
  if (entries.empty()) return Refuse(kNoEntry, kEntry);
  const auto is_too_short = [this](const std::u16string& entry) { return std::ssize(entry) < min_length_; };
  if (std::ranges::any_of(entries, is_too_short)) return Refuse(kTooShort, kEntry, min_length_);
  const size_t longest = std::max(kLongestEntry, text.size());  // one from elsewhere may be longer, and stays so
  if (std::ranges::any_of(entries, [=](const std::u16string& entry) { return entry.size() > longest; }))
    return Refuse(kTooLong, kEntry, DWORD(longest));
  // The refusals come before the questions. The operator question is asked once for all entries,
  // the one about the star for each that needs it, until a no.
  if ((std::ranges::none_of(entries, HasOperatorWord) || ui::Ask(kHasOperator)) &&
      std::ranges::all_of(entries, AgreesToStar))
    return true;
  Edit(kEntry).Focus();
  Edit(kEntry).SelectAll();
  return false;
}

CPhishcheckKeywordDlg::CPhishcheckKeywordDlg() : EntryDialog(1144) {
  Bind(kKeyword, keyword);
}

void CPhishcheckKeywordDlg::Prepare() {
  Item(kSeveral).Show(TakesSeveral(keyword));
}

bool CPhishcheckKeywordDlg::Accept() {
  keywords = EntriesOf(Trim(kKeyword), keyword);
  return !keywords.empty() || Refuse(kNoKeyword, kKeyword);
}

CFolderNameDlg::CFolderNameDlg() : EntryDialog(1219) {
  Bind(kFolder, name);
}

bool CFolderNameDlg::Accept() {
  // A name left unchanged is not checked again.
  return !IsModified() || IsValidMailboxFolder(Edit(kFolder).text()) || Refuse(kNoFolderName, kFolder);
}

CTextInputDlg::CTextInputDlg() : EntryDialog(1220) {
  Bind(kTag, m_tagText);
}

void CTextInputDlg::Prepare() {
  Combo(kTagPlace).Select(m_xHeaderFlag ? kInHeader : m_tagPosFlag ? kAfterSubject : kBeforeSubject);
}

bool CTextInputDlg::Accept() {
  if (!IsModified()) return true;
  if (Edit(kTag).text().empty()) return Refuse(kNoTag, kTag);
  const int place = Combo(kTagPlace).selected();
  m_xHeaderFlag = place == kInHeader;
  // For the header m_tagPosFlag keeps its value, so the former place before or after the subject
  // is not lost.
  if (place != kInHeader) m_tagPosFlag = place == kAfterSubject;
  return true;
}

}  // namespace console
