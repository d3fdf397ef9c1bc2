#include "console/common/text_dialogs.h"

#include "console/common/validation.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"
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
  kHasStar = 20510,
};
constexpr size_t kLongestEntry = 249;
enum TagPlace { kBeforeSubject, kAfterSubject, kInHeader };

// Where the entry in quotes ends with which the text begins, or 0. A quote within it is doubled.
size_t ReadQuoted(std::u16string_view typed, std::u16string* entry) {
  if (!typed.starts_with(u'"')) return 0;
  for (size_t i = 1; i < typed.size(); ++i) {
    if (typed[i] == u'"' && !typed.substr(++i).starts_with(u'"')) return i;
    *entry += typed[i];
  }
  return 0;
}

// What stands between commas; one that has commas itself stands in quotes: casino, "dear friend, hello"
std::vector<std::u16string> EntriesIn(std::u16string_view typed) {
  std::vector<std::u16string> entries;
  while (!(typed = TrimBlanks(typed)).empty()) {
    std::u16string quoted;
    const size_t end = ReadQuoted(typed, &quoted), comma = std::min(typed.find(u',', end), typed.size());
    const bool is_quoted = end > 0 && TrimBlanks(typed.substr(end, comma - end)).empty();
    const std::u16string_view entry = TrimBlanks(is_quoted ? quoted : typed.substr(0, comma));
    if (!entry.empty()) entries.emplace_back(entry);
    typed.remove_prefix(std::min(comma + 1, typed.size()));
  }
  return entries;
}

std::u16string AsTyped(const std::u16string& entry) {
  return EntriesIn(entry) == std::vector{entry} ? entry : u'"' + text::Doubled(entry, u"\"") + u'"';
}

}  // namespace

bool HasOperatorWord(std::u16string_view phrase) {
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
  const size_t longest = std::max(kLongestEntry, text.size());  // one from elsewhere may be longer, and stays so
  if (std::ranges::any_of(entries, [=](const std::u16string& entry) { return entry.size() > longest; }))
    return Refuse(kTooLong, kEntry, DWORD(longest));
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
