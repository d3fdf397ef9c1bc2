#include "console/common/text_dialogs.h"

#include "console/common/validation.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Field { kEntry = 1015, kTag = 1098, kKeyword = 1322, kTagPlace = 1477, kFolder = 4005 };
enum Message {
  kTooShort = 160,
  kNoEntry = 163,
  kHasOperator = 165,
  kNoTag = 374,
  kNoFolderName = 375,
  kNoKeyword = 595,
};
enum TagPlace { kBeforeSubject, kAfterSubject, kInHeader };

}  // namespace

bool HasOperatorWord(std::u16string_view phrase) {
  std::u16string words = u' ' + text::ToLowerAscii(phrase) + u' ';
  std::ranges::replace(words, u'\t', u' ');
  return std::ranges::any_of(std::array{u" and ", u" or ", u" not "},
                             [&](const char16_t* word) { return words.find(word) != words.npos; });
}

CEntryEditDlg::CEntryEditDlg(int caption, int label) : EntryDialog(4032), label_(label) {
  Bind(kEntry, text);
  if (caption != 0) SetTitle(ui::Text(caption));
}

void CEntryEditDlg::Prepare() {
  if (label_ != -1) Item(kEntry).SetCaption(ui::Text(label_));
}

void CEntryEditDlg::OnOK() {
  if (IsModified() || TrimBlanks(Edit(kEntry).text()).empty()) return EntryDialog::OnOK();
  EndDialog(ui::kCancel);
}

bool CEntryEditDlg::Accept() {
  const std::u16string& entry = Trim(kEntry);
  if (entry.empty()) return Refuse(kNoEntry, kEntry);
  if (std::ssize(entry) < min_length_) return Refuse(kTooShort, kEntry, min_length_);
  if (!HasOperatorWord(entry) || ui::Ask(kHasOperator)) return true;
  Edit(kEntry).Focus();
  Edit(kEntry).SelectAll();
  return false;
}

CPhishcheckKeywordDlg::CPhishcheckKeywordDlg() : EntryDialog(1144) {
  Bind(kKeyword, keyword);
}

bool CPhishcheckKeywordDlg::Accept() {
  return !Trim(kKeyword).empty() || Refuse(kNoKeyword, kKeyword);
}

CFolderNameDlg::CFolderNameDlg() : EntryDialog(1219) {
  Bind(kFolder, name);
}

bool CFolderNameDlg::Accept() {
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
  if (place != kInHeader) m_tagPosFlag = place == kAfterSubject;
  return true;
}

}  // namespace console
