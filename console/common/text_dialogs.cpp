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

// What stands between commas; one that has commas itself stands in quotes: casino, "dear friend, hello"
std::vector<std::u16string> EntriesIn(std::u16string_view typed) {
  std::vector<std::u16string> entries;
  while (!(typed = TrimBlanks(typed)).empty()) {
    const size_t quote = typed.front() == u'"' ? typed.find(u'"', 1) : typed.npos;
    const size_t comma = typed.find(u',', quote == typed.npos ? 0 : quote);
    std::u16string_view entry = TrimBlanks(typed.substr(0, comma));
    if (quote != typed.npos && quote + 1 == entry.size()) entry = TrimBlanks(entry.substr(1, quote - 1));
    if (!entry.empty()) entries.emplace_back(entry);
    typed.remove_prefix(std::min(comma, typed.size() - 1) + 1);
  }
  return entries;
}

std::u16string AsTyped(const std::u16string& entry) {
  return entry.find(u',') == entry.npos ? entry : u'"' + entry + u'"';
}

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
  Edit(kEntry).SetText(AsTyped(text));
  if (label_ != -1) Item(kEntry).SetCaption(ui::Text(label_));
}

void CEntryEditDlg::OnOK() {
  if (IsModified() || TrimBlanks(Edit(kEntry).text()).empty()) return EntryDialog::OnOK();
  EndDialog(ui::kCancel);
}

bool CEntryEditDlg::Accept() {
  entries = EntriesIn(Trim(kEntry));
  if (entries.empty()) return Refuse(kNoEntry, kEntry);
  const auto is_too_short = [this](const std::u16string& entry) { return std::ssize(entry) < min_length_; };
  if (std::ranges::any_of(entries, is_too_short)) return Refuse(kTooShort, kEntry, min_length_);
  if (std::ranges::none_of(entries, HasOperatorWord) || ui::Ask(kHasOperator)) return true;
  Edit(kEntry).Focus();
  Edit(kEntry).SelectAll();
  return false;
}

CPhishcheckKeywordDlg::CPhishcheckKeywordDlg() : EntryDialog(1144) {
  Bind(kKeyword, keyword);
}

void CPhishcheckKeywordDlg::Prepare() {
  Edit(kKeyword).SetText(AsTyped(keyword));
}

bool CPhishcheckKeywordDlg::Accept() {
  keywords = EntriesIn(Trim(kKeyword));
  return !keywords.empty() || Refuse(kNoKeyword, kKeyword);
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
