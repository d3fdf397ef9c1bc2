/*
 * Lets a person edit one table of addresses, whose name and texts a derived page supplies. Rows
 * come in through AddressEntry::Read, live in entries_ and go back through Write, while rows that
 * Read declines are carried along by UnshownPattern. The dialogs and the import first turn their
 * input into rows of the same type, and Key then decides which of them are already listed. Each
 * row also carries the time of its decision, and every handler that replaces rows has to choose
 * between keeping that time and taking the present one.
 */
#include "console/antispam/address_list_page.h"

#include <unordered_map>

#include "console/common/address_dialogs.h"
#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"
#include "console/common/validation.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"

namespace console {
namespace {

// The name of a type has the number kFirstTypeName + type, so type 5 has 22305. Type 6 would
// already run into kUnknownType.
enum { kFirstTypeName = 22300, kUnknownType = 22306, kLearnt = 22307 };

const std::vector<std::u16string> kExported = {u"entry", u"type", u"description"};
// The order is that of the values in Write. As decided comes last, the exported columns are simply
// the first three of them.
const std::vector<std::u16string> kStored = {u"entry", u"type", u"description", u"decided"};
constexpr size_t kLongestText = 255;  // of those columns

// A file need not have the column.
std::u16string TextOf(_Recordset& record, const char16_t* column) {
  try {
    return record.Field(column).Text();
  } catch (const _com_error&) {
    return {};
  }
}

std::vector<AddressEntry> RowsIn(std::u16string_view line) {
  std::vector<AddressEntry> rows;
  for (const std::u16string& entry : ListEntriesInLine(line)) rows.push_back({text::ToLower(entry)});
  return rows;
}

// One text that the table refuses would keep the whole list from being saved.
std::vector<AddressEntry> ThoseThatFit(std::vector<AddressEntry> entries) {
  // A long address is dropped and not cut, since its first 255 characters would be a different
  // address. A description may be cut without harm to its row.
  std::erase_if(entries, [](const AddressEntry& row) { return row.entry.size() > kLongestText; });
  for (AddressEntry& row : entries) row.description.resize(std::min(row.description.size(), kLongestText));
  return entries;
}

bool IsKnown(LONG type) {
  return type >= 0 && type < lists::kListTypes;
}

bool IsSender(LONG type) {
  return type == lists::kMimeFrom || type == lists::kSmtpFrom || type == lists::kAllFrom;
}

std::vector<AddressEntry> RowsOf(const CListEntryDlg& dialog) {
  std::vector<AddressEntry> rows;
  for (const std::u16string& entry : dialog.entries)
    rows.push_back({text::ToLower(entry), dialog.type, dialog.description});
  return rows;
}

// A missing or unusable entry or type throws here, and the callers decide what that means. The
// other two columns just become empty.
AddressEntry RowOf(_Recordset& record) {
  return {record.Field(u"entry").Text(), record.Field(u"type").Number(), TextOf(record, u"description"),
          TextOf(record, u"decided")};
}

// The filters also take patterns that the page does not show, such as *.example.net. A row without a type stops them.
std::optional<Values> UnshownPattern(_Recordset& record) {
  // If reading fails, values stays empty and the row is not kept. The entry is not lowered here,
  // so a pattern goes back as it was written.
  std::optional<Values> values;
  FailureOf([&] { values = RowOf(record).Write(); });
  return values;
}

}  // namespace

std::optional<AddressEntry> AddressEntry::Read(_Recordset& record) {
  // The entry is tested before the type is read, so a pattern without a type is passed over here
  // and does not throw.
  if (!HasSingleAtSignW(record.Field(u"entry").Text())) return std::nullopt;
  AddressEntry row = RowOf(record);
  row.entry = text::ToLowerAscii(row.entry);
  return row;
}

Values AddressEntry::Write() const {
  return {com::Variant(entry), com::Variant(type), com::Variant(description), com::Variant(decided)};
}

std::u16string AddressEntry::Cell(int column) const {
  if (column == 0) return entry;
  if (column == 2) return description;
  return ui::Text(is_learnt ? kLearnt : IsKnown(type) ? kFirstTypeName + type : kUnknownType);
}

// The two characters in front have a fixed width and need no separator. They let one address stand
// in the list once for each type, and once more as a learnt sender.
std::u16string AddressEntry::Key() const {
  return std::u16string{char16_t(is_learnt), char16_t(type)} + entry;
}

std::string AddressEntry::Icon() const {
  if (is_learnt) return "clock";
  return !IsKnown(type) ? "warning" : IsSender(type) ? "mail-from" : "mail-to";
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
  // The text is copied out of kind because the function is handed on and kind is only a reference.
  const auto read = [log = kind.bad_row_log](_Recordset& record) -> std::optional<AddressEntry> {
    try {
      return AddressEntry::Read(record);
    } catch (const _com_error& error) {  // it has no type, so the filter has no use for it either
      g_consoleSettings.Log(kError, log, error.Error());
      return std::nullopt;
    }
  };
  Bind(u"SELECT * FROM antispam2", {column::Tick(kOn, kind.switch_column)});
  BindList(entries_, {.rows = {.table = table_, .columns = kStored},
                      .read = read,
                      .write = &AddressEntry::Write,
                      .belongs = &AddressEntry::IsListed,
                      .keep_unread = UnshownPattern});
  BindRemove(kList, kRemove);
  BindEdit(kList, kEdit, [this](size_t position) { OnEdit(position); });
  NotStored({kSearch});
  On(ui::Event::kChanged, {kSearch}, [this] { entries_.Search(Edit(kSearch).text()); });
  OnClick(kAdd, [this] { OnAdd(); });
  OnClick(kImport, [this] { OnImport(); });
  OnClick(kExport, [this] { OnExport(); });
}

void AddressListPage::UpdateControls() {
  // The search box is left out, so it can still be used while the list is switched off.
  Enable({kListAndButtons, kAdd, kImport, kExport}, Button(kOn).checked());
}

void AddressListPage::OnAdd() {
  CListEntryDlg dialog;
  if (dialog.DoModal() != ui::kOk) return;
  std::vector<AddressEntry> rows = RowsOf(dialog);
  ShowAll(rows);
  // Whoever is entered again is decided anew, for the other list may have got him since.
  std::unordered_map<std::u16string, AddressEntry*> entered;
  // The map points into rows, so rows must not grow or move until RemoveIf is done. If a key was
  // entered twice, the later row counts.
  for (AddressEntry& row : rows) entered[row.Key()] = &row;
  entries_.RemoveIf([&](const AddressEntry& old) {
    const auto again = entered.find(old.Key());
    if (again == entered.end()) return false;
    if (again->second->description.empty()) again->second->description = old.description;
    return true;
  });
  if (rows.size() == 1) return void(AddRow(entries_, std::move(rows[0])));
  entries_.AddAll(std::move(rows));
  Changed();
}

// A learnt sender becomes an entry, and more than one address adds further ones.
void AddressListPage::OnEdit(size_t position) {
  const AddressEntry before = entries_.row(position);
  CListEntryDlg dialog;
  dialog.entry = before.entry;
  dialog.description = before.description;
  dialog.type = before.is_learnt ? lists::kAllFrom : before.type;
  // An OK without a change ends here too, so merely looking at a learnt sender does not make him
  // an entry.
  if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
  std::vector<AddressEntry> rows = RowsOf(dialog);
  // Another description or comparison is no new decision about him.
  for (AddressEntry& row : rows)
    if (!before.is_learnt && row.entry == before.entry && IsSender(row.type) == IsSender(before.type))
      row.decided = before.decided;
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
  std::unordered_map<std::u16string, std::u16string> decided;
  // The times are noted before the import can replace the list, because the rows from a file bring
  // none that could be used.
  entries_.ForEach([&](const AddressEntry& row) { decided[row.Key()] = row.decided; });
  std::vector<std::u16string> left_out;
  const auto read = [&] {
    auto rows = ThoseThatFit(ReadList<AddressEntry>(path, AddressEntry::Read, RowsIn, &left_out));
    // A key that was listed keeps its time, and a new one gets the present. try_emplace also adds
    // the new key, so a repetition in the file gets the same time as its first row.
    for (AddressEntry& row : rows)
      row.decided = decided.try_emplace(row.Key(), lists::DecisionTimeOfNow()).first->second;
    return rows;
  };
  if (Import(entries_, replace, read, left_out)) Edit(kSearch).SetText({});
}

void AddressListPage::OnExport() {
  const std::optional<std::string> path = PromptSaveFileName(XmlFiles());
  if (!path) return;
  // These are the rows that the search hides as well.
  std::vector<AddressEntry> rows = AllRows(entries_);
  std::erase_if(rows, std::mem_fn(&AddressEntry::is_learnt));
  Export(*path, rows.size(), [&](const std::string& file) {
    WriteXmlList(file, u"SELECT entry, type, description FROM " + table_, kExported, rows, &AddressEntry::Write);
  });
}

}  // namespace console
