#include "console/antispam/address_list_page.h"

#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"
#include "console/common/text_file.h"
#include "console/common/validation.h"
#include "modules/keywordcheck/condition_line.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace console {
namespace {

enum { kFirstTypeName = 22300, kUnknownType = 22306, kLearnt = 22307, kNoListFile = 22308, kNoEntries = 22309 };
enum { kAllFiles = 141, kListFiles = 22902 };

const std::vector<std::u16string> kColumns = {u"entry", u"type", u"description"};
constexpr size_t kLongestText = 255;  // of those columns

std::u16string DescriptionOf(_Recordset& record) {
  try {
    return record.Field(u"description").Text();
  } catch (const _com_error&) {  // a file need not have the column
    return {};
  }
}

// One sender or domain a line, with or without quotes. Lines of several words are no entries, though they may hold an
// at sign.
std::vector<AddressEntry> ReadLines(std::u16string text, std::vector<std::u16string>* others) {
  std::vector<AddressEntry> entries;
  for (LineReader reader(std::move(text)); !reader.at_end();) {
    const std::u16string line(TrimBlanks(reader.ReadLine()));
    const keywords::KeywordCondition words = keywords::ReadConditionLine(line).condition;
    const std::u16string_view word = words.size() == 1 ? words[0].word : std::u16string_view();
    const bool is_domain = word.starts_with(u'@') || !HasSingleAtSignW(word);
    const std::u16string entry = is_domain ? ListEntryFor(word) : std::u16string(word);
    if (!entry.empty() && std::ranges::none_of(entry, IsBlank))
      entries.push_back({text::ToLower(PlainEntry(entry))});
    else if (!line.empty())
      others->push_back(line);
  }
  return entries;
}

// `others` gets the lines that are no entries.
std::vector<AddressEntry> ReadXmlOrLines(const std::string& path, std::vector<std::u16string>* others) {
  try {
    return ReadXmlList<AddressEntry>(path, AddressEntry::Read);
  } catch (const _com_error& error) {
    if (error.Error() != ado::kNotASavedRecordset) throw;
  }
  std::optional<std::u16string> text = ReadTextFile(path);
  if (!text) RaiseLastError();
  // The rows of a cut-off export would pass for lines.
  if (!IsWholeText(*text) || TrimBlanks(*text).starts_with(u'<'))
    throw _com_error(ado::kNotASavedRecordset, ui::Text(kNoListFile));
  return ReadLines(std::move(*text), others);
}

// One text that the table refuses would keep the whole list from being saved.
std::vector<AddressEntry> ThoseThatFit(std::vector<AddressEntry> entries) {
  std::erase_if(entries, [](const AddressEntry& row) { return row.entry.size() > kLongestText; });
  for (AddressEntry& row : entries) row.description.resize(std::min(row.description.size(), kLongestText));
  return entries;
}

bool IsKnown(LONG type) {
  return type >= 0 && type < lists::kListTypes;
}

FileKind ListFiles() {
  return {{{ui::Text(kListFiles), u"*.xml *.txt"}, {ui::Text(kAllFiles), u"*"}}, "xml"};
}

std::vector<AddressEntry> RowsOf(const CListEntryDlg& dialog) {
  std::vector<AddressEntry> rows;
  for (const std::u16string& entry : dialog.entries)
    rows.push_back({text::ToLower(entry), dialog.type, dialog.description});
  return rows;
}

// The filters also take patterns that the page does not show, such as *.example.net. A row without a type stops them.
bool HasType(_Recordset& record) {
  return !FailureOf([&] { record.Field(u"type").Number(); });
}

}  // namespace

std::optional<AddressEntry> AddressEntry::Read(_Recordset& record) {
  const std::u16string entry = record.Field(u"entry").Text();
  if (!HasSingleAtSignW(entry)) return std::nullopt;
  return AddressEntry{text::ToLowerAscii(entry), record.Field(u"type").Number(), DescriptionOf(record)};
}

Values AddressEntry::Write() const {
  return {com::Variant(entry), com::Variant(type), com::Variant(description)};
}

std::u16string AddressEntry::Cell(int column) const {
  if (column == 0) return entry;
  if (column == 2) return description;
  return ui::Text(is_learnt ? kLearnt : IsKnown(type) ? kFirstTypeName + type : kUnknownType);
}

std::u16string AddressEntry::Key() const {
  return std::u16string{char16_t(is_learnt), char16_t(type)} + entry;
}

std::string AddressEntry::Icon() const {
  if (is_learnt) return "clock";
  const bool is_sender = type == lists::kMimeFrom || type == lists::kSmtpFrom || type == lists::kAllFrom;
  return !IsKnown(type) ? "warning" : is_sender ? "mail-from" : "mail-to";
}

AddressListPage::AddressListPage(const Kind& kind)
    : ListPage(kind.dialog_id, kind.log_texts),
      entries_(*this, kList,
               {.text = &AddressEntry::Cell,
                .key = &AddressEntry::Key,
                .rules = {.sorting = ui::Sorting::kFirstColumn,
                          .first_click = ui::Direction::kDescending,
                          .new_row = ui::Place::kInOrder},
                .icon = &AddressEntry::Icon}),
      table_(kind.table) {
  const auto read = [log = kind.bad_row_log](_Recordset& record) -> std::optional<AddressEntry> {
    try {
      return AddressEntry::Read(record);
    } catch (const _com_error& error) {  // it has no type, so the filter has no use for it either
      g_consoleSettings.Log(kError, log, error.Error());
      return std::nullopt;
    }
  };
  Bind(u"SELECT * FROM antispam2", {column::Tick(kOn, kind.switch_column)});
  BindList(entries_, {.rows = {.table = table_, .columns = kColumns, .kept_column = u"decided"},
                      .read = read,
                      .write = &AddressEntry::Write,
                      .belongs = &AddressEntry::IsListed,
                      .keep_unread = HasType});
  BindRemove(kList, kRemove);
  BindEdit(kList, kEdit, [this](size_t position) { OnEdit(position); });
  NotStored({kSearch});
  On(ui::Event::kChanged, {kSearch}, [this] { entries_.Search(Edit(kSearch).text()); });
  OnClick(kAdd, [this] { OnAdd(); });
  OnClick(kImport, [this] { OnImport(); });
  OnClick(kExport, [this] { OnExport(); });
}

void AddressListPage::UpdateControls() {
  Enable({kListAndButtons, kAdd, kImport, kExport}, Button(kOn).checked());
}

void AddressListPage::OnAdd() {
  CListEntryDlg dialog;
  if (dialog.DoModal() != ui::kOk) return;
  std::vector<AddressEntry> rows = RowsOf(dialog);
  ShowAll(rows);
  if (rows.size() == 1) return void(AddRow(entries_, std::move(rows[0])));
  entries_.AddAll(std::move(rows)) > 0 ? Changed() : ui::Inform(kDuplicate);
}

// A learnt sender becomes an entry, and more than one address adds further ones.
void AddressListPage::OnEdit(size_t position) {
  const AddressEntry before = entries_.row(position);
  CListEntryDlg dialog;
  dialog.entry = before.entry;
  dialog.description = before.description;
  dialog.type = before.is_learnt ? lists::kAllFrom : before.type;
  if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
  const std::vector<AddressEntry> rows = RowsOf(dialog);
  if (ReplaceByRows(entries_, position, rows)) ShowAll(rows);
}

// The search must not hide what has just been entered.
void AddressListPage::ShowAll(const std::vector<AddressEntry>& rows) {
  const std::u16string& search = Edit(kSearch).text();
  const auto is_found = [&](const AddressEntry& row) { return text::FindNoCase(row.entry, search) != search.npos; };
  if (!std::ranges::all_of(rows, is_found)) Edit(kSearch).SetText({});
}

void AddressListPage::OnImport() {
  bool replace = false;
  if (const std::optional<std::string> path = PromptOpenFileName(ListFiles(), &replace)) ImportFile(*path, replace);
}

void AddressListPage::ImportFile(const std::string& path, bool replace) {
  std::vector<std::u16string> others;
  if (!Import(entries_, replace, [&] { return ThoseThatFit(ReadXmlOrLines(path, &others)); })) return;
  Edit(kSearch).SetText({});
  if (!others.empty()) ui::Warn(kNoEntries, DWORD(others.size()), others.front());
}

void AddressListPage::OnExport() {
  const std::optional<std::string> path = PromptSaveFileName(XmlFiles());
  if (!path) return;
  std::vector<AddressEntry> rows = AllRows(entries_);
  std::erase_if(rows, std::mem_fn(&AddressEntry::is_learnt));
  Export(*path, rows.size(), [&](const std::string& file) {
    WriteXmlList(file, u"SELECT entry, type, description FROM " + table_, kColumns, rows, &AddressEntry::Write);
  });
}

}  // namespace console
