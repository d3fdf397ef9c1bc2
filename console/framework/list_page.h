// A page of settings with lists: their tables, adding and removing rows, import and export.
// console/admin/local_domains_page.cpp is an example.
#pragma once

#include <unordered_set>

#include "console/common/errand.h"
#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"
#include "console/framework/config_page.h"
#include "console/framework/list_table.h"
#include "platform/ui/host.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"

namespace console {

class ListPage : public ConfigPage {
 protected:
  using ConfigPage::ConfigPage;

  static constexpr int kDuplicate = 200;
  static constexpr size_t kMostFollowed = 5000;  // rows; to read many more would hold up the window at every change

  // For the constructor. The list is filled before Load; before Save its table is written anew, if it has changed. It
  // then follows what others, such as a second console, have added to the table and removed from it since it was read.
  // A list that has not been changed here follows at once, unless it is long.
  template <class Row>
  void BindList(ui::List<Row>& list, ListTable<Row> table);
  // For the constructor. The button, which is on while rows are selected, and the Delete key remove them after the
  // question.
  void BindRemove(int list, int button);
  // For the constructor. The button, which is on while one row is selected, a double click and F2 edit that row.
  void BindEdit(int list, int button, std::function<void(size_t position)> edit);
  // For the constructor. All of that for a list with an "Add…" and an "Edit…" beside it. `ask` gets the row that is to
  // be edited, or an empty one, and gives what the person has made of it: an optional row, or a vector of any number.
  struct RowControls {
    int list, add, edit, remove;
  };
  template <class Row, class Ask>
  void BindRows(ui::List<Row>& list, const RowControls& controls, Ask ask, int duplicate = kDuplicate) {
    OnClick(controls.add, [=, this, &list] {
      std::vector<Row> rows = ToRows<Row>(ask({}));
      if (rows.size() == 1) return void(AddRow(list, std::move(rows[0]), duplicate));
      if (!rows.empty()) Took(list.AddAll(std::move(rows)) > 0, duplicate);
    });
    BindEdit(controls.list, controls.edit, [=, this, &list](size_t position) {
      const Row before = list.row(position);
      std::vector<Row> rows = ToRows<Row>(ask(before));
      if (!rows.empty() && rows != std::vector{before}) ReplaceByRows(list, position, std::move(rows), duplicate);
    });
    BindRemove(controls.list, controls.remove);
  }

  // For the constructor. The button asks for an exported list, and imports the rows that `table` would read of it, or
  // for a text, and `rows_in` finds those of a line.
  template <class Row>
  void BindImport(ui::List<Row>& list, int button, const ListTable<Row>& table,
                  const std::function<std::type_identity_t<std::vector<Row>>(std::u16string_view line)>& rows_in,
                  ListOf kind = ListOf::kAddresses) {
    OnClick(button, [=, this, &list, read = table.read] {
      bool replace = false;
      const std::optional<std::string> path = PromptOpenFileName(ListFiles(), &replace);
      std::vector<std::u16string> left_out;
      const auto read_all = [&] { return ReadList<Row>(*path, read, rows_in, &left_out, kind); };
      if (path) Import(list, replace, read_all, left_out);
    });
  }

  // One row that a person has entered, or the message that it is there already.
  template <class Row>
  bool AddRow(ui::List<Row>& list, Row row, int duplicate = kDuplicate) {
    return Took(list.Add(std::move(row)), duplicate);
  }
  // The same for a list that keeps all stored rows, but takes no new one whose first column it shows in any case.
  template <class Row>
  bool AddRowUnlessShown(ui::List<Row>& list, std::u16string_view shown, Row row) {
    return Took(!SelectShown(list, shown) && list.Add(std::move(row)), kDuplicate);
  }
  template <class Row>
  bool ReplaceRow(ui::List<Row>& list, size_t position, Row row, int duplicate = kDuplicate) {
    return Took(list.Replace(position, std::move(row)), duplicate);
  }

  // The first that no other row repeats takes the place.
  template <class Row>
  bool ReplaceByRows(ui::List<Row>& list, size_t position, std::vector<Row> rows, int duplicate = kDuplicate) {
    const auto fits = std::ranges::find_if(rows, [&](const Row& row) { return list.Replace(position, row); });
    if (!Took(fits != rows.end(), duplicate)) return false;
    rows.erase(fits);
    if (!rows.empty()) list.AddAll(std::move(rows));
    return true;
  }

  // Both end in one message. `read` and `write` run on a worker while the window waits, and fail by an exception.
  // The list is touched only when the file has given rows. `left_out` is what `read` has found no row in.
  template <class Row>
  bool Import(ui::List<Row>& list, bool replace, const std::function<std::type_identity_t<std::vector<Row>>()>& read,
              const std::vector<std::u16string>& left_out = {});
  // `write` gets the name of a file beside `path`, which takes its place when it is complete.
  bool Export(const std::string& path, size_t count, const std::function<void(const std::string& file)>& write);

  // Also those that the search hides.
  template <class Row>
  static std::vector<Row> AllRows(const ui::List<Row>& list) {
    std::vector<Row> rows;
    rows.reserve(list.total());
    list.ForEach([&](const Row& row) { rows.push_back(row); });
    return rows;
  }

 private:
  template <class Row>
  class BoundList;

  template <class Row>
  static std::vector<Row> ToRows(std::optional<Row> row) {
    return row ? std::vector{std::move(*row)} : std::vector<Row>();
  }
  template <class Row>
  static std::vector<Row> ToRows(std::vector<Row> rows) {
    return rows;
  }
  bool Took(bool taken, int duplicate);
  static bool SelectShown(ui::ListControl& list, std::u16string_view shown);
  static bool ReadImport(const std::function<size_t()>& read);
  void EndImport(size_t read, size_t added, bool replaced, const std::vector<std::u16string>& left_out);
};

template <class Row>
class ListPage::BoundList {
 public:
  BoundList(ui::List<Row>& list, ListTable<Row> table) : list_(list), table_(std::move(table)) {}

  void Load() {
    std::vector<Row> rows = ReadTable();
    const size_t count = rows.size();
    seen_ = rows;
    LookUp(rows);
    list_.Clear();
    if (list_.AddAll(std::move(rows)) < count && table_.duplicate_log)
      g_consoleSettings.Log(kError, table_.duplicate_log);
    stored_ = OwnRows();
    table_.complete();
  }

  void Save() {
    written_.reset();
    std::vector<Row> rows = OwnRows();
    if (rows == stored_) return;
    std::optional<ado::Transaction> transaction;
    if (const com::Ptr<_Connection> database = table_.rows.database(); database.get() != ConfigConnection().get())
      transaction.emplace(database);
    std::vector<Values> unread;
    if (FollowOthers(ReadTable(&unread))) rows = OwnRows();
    table_.rows.is_unordered ? WriteChanges(rows) : WriteAnew(rows, unread);
    if (transaction) transaction->Commit();
    written_ = std::move(rows);
  }

  void Follow() {
    Errand<std::vector<Row>> look_up = std::exchange(look_up_, {});
    if (list_.total() > kMostFollowed) return;
    FollowTable(std::move(look_up));
  }
  bool is_looking_up() const { return look_up_.is_out(); }

  void Committed() {
    if (!written_) return;
    stored_ = *std::exchange(written_, std::nullopt);
    seen_ = stored_;
    if (table_.last_first) std::ranges::reverse(seen_);
    if (!from_others_.empty()) NameRowsOfOthers();
    if (std::exchange(has_inserted_, false)) FollowTable();  // the table may have filled in values
  }

 private:
  void FollowTable(Errand<std::vector<Row>> look_up = {}) {
    const std::vector<Row> rows = OwnRows();
    const bool is_sorted_anew = rows != stored_;
    if (is_sorted_anew && SignaturesOf(rows) != SignaturesOf(stored_)) return;
    std::vector<Row> present = ReadTable();
    if (table_.look_up && !LookUpNew(present, std::move(look_up))) return;
    if (!FollowOthers(std::move(present))) return;
    from_others_.clear();
    stored_ = is_sorted_anew ? seen_ : OwnRows();
  }

  std::vector<Row> OwnRows() const {
    std::vector<Row> rows = AllRows(list_);
    if (table_.belongs) std::erase_if(rows, std::not_fn(table_.belongs));
    return rows;
  }

  void WriteAnew(const std::vector<Row>& rows, const std::vector<Values>& unread) const {
    table_.rows.DeleteAll();
    const auto insert = table_.rows.Inserter();
    for (size_t i = 0; i < rows.size(); ++i) insert(table_.write(rows[table_.last_first ? rows.size() - 1 - i : i]));
    for (const Values& values : unread) insert(values);
  }

  void WriteChanges(const std::vector<Row>& rows) {
    const std::unordered_set<std::u16string> own = SignaturesOf(rows), stored = SignaturesOf(seen_);
    const auto remove = table_.rows.Remover();
    for (const Row& row : seen_)
      if (!own.contains(ContentOf(row))) remove(table_.write(row));
    const auto insert = table_.rows.Inserter();
    for (const Row& row : rows)
      if (!stored.contains(ContentOf(row))) insert(table_.write(row)), has_inserted_ = true;
  }

  std::vector<Row> ReadTable(std::vector<Values>* unread = nullptr) const {
    std::vector<Row> rows;
    for (const com::Ptr<_Recordset> records = table_.rows.Read(); !records->Eof(); records->MoveNext()) {
      if (std::optional<Row> row = table_.read(*records))
        rows.push_back(std::move(*row));
      else if (std::optional<Values> kept; unread && table_.keep_unread && (kept = table_.keep_unread(*records)))
        unread->push_back(std::move(*kept));
    }
    return rows;
  }

  void LookUp(std::vector<Row>& rows) const {
    if (table_.look_up && !rows.empty()) ui::Loop::Await([&] { std::ranges::for_each(rows, table_.look_up); });
  }

  // The same for the rows that the last look has not seen, but on another thread: until that has done it, this is
  // false.
  bool LookUpNew(std::vector<Row>& present, Errand<std::vector<Row>> look_up) {
    const std::unordered_set<std::u16string> before = SignaturesOf(seen_);
    std::vector<Row*> places;
    std::vector<Row> rows;
    for (Row& row : present) {
      if (before.contains(ContentOf(row))) continue;
      places.push_back(&row);
      rows.push_back(row);
    }
    if (rows.empty()) return true;
    if (std::optional<std::vector<Row>> named = look_up.Take(); named == rows) {
      for (size_t i = 0; i < places.size(); ++i) *places[i] = std::move((*named)[i]);
      return true;
    }
    const auto name_all = [rows, name = table_.look_up]() mutable {
      std::ranges::for_each(rows, name);
      return rows;
    };
    if (!look_up.is_out()) look_up.Start(name_all);
    look_up_ = std::move(look_up);
    return false;
  }

  void NameRowsOfOthers() {
    std::vector<Row> rows = std::exchange(from_others_, {});
    LookUp(rows);
    list_.RemoveIf([&](const Row& row) { return std::ranges::count(rows, row) > 0; });
    list_.AddAll(std::move(rows));
    stored_ = OwnRows();
  }

  std::unordered_set<std::u16string> SignaturesOf(const std::vector<Row>& rows) const {
    std::unordered_set<std::u16string> signatures(rows.size());
    for (const Row& row : rows) signatures.insert(ContentOf(row));
    return signatures;
  }

  std::u16string ContentOf(const Row& row) const {
    Values values = table_.write(row);
    values.erase(values.begin(), values.begin() + table_.number_columns);
    return SignatureOf(values);
  }

  // Takes the rows that the table has now. True when the list has changed.
  bool FollowOthers(std::vector<Row> present) {
    if (present == seen_) return false;
    const std::unordered_set<std::u16string> before = SignaturesOf(seen_), now = SignaturesOf(present);
    const size_t removed = list_.RemoveIf([&](const Row& row) {
      if (table_.belongs && !table_.belongs(row)) return false;
      const std::u16string content = ContentOf(row);
      return before.contains(content) && !now.contains(content);
    });
    seen_ = present;
    std::erase_if(present, [&](const Row& row) { return before.contains(ContentOf(row)); });
    if (table_.look_up) from_others_ = present;
    if (present.empty() || list_.AddAll(std::move(present)) == 0) return removed > 0;
    table_.complete();
    return true;
  }

  ui::List<Row>& list_;
  const ListTable<Row> table_;
  std::vector<Row> stored_;                  // the list when it last agreed with the table
  std::vector<Row> seen_;                    // the table at the last look, in its order
  std::optional<std::vector<Row>> written_;  // within the transaction
  bool has_inserted_ = false;                // single rows, since the last commit
  std::vector<Row> from_others_;             // in the list, and not looked up yet
  Errand<std::vector<Row>> look_up_;         // of rows that are not in the list yet
};

template <class Row>
void ListPage::BindList(ui::List<Row>& list, ListTable<Row> table) {
  const auto bound = std::make_shared<BoundList<Row>>(list, std::move(table));
  AddBinding({.load = [bound] { bound->Load(); },
              .save = [bound] { bound->Save(); },
              .committed = [bound] { bound->Committed(); },
              .follow = [bound] { bound->Follow(); },
              .waits = [bound] { return bound->is_looking_up(); }});
}

template <class Row>
bool ListPage::Import(ui::List<Row>& list, bool replace,
                      const std::function<std::type_identity_t<std::vector<Row>>()>& read,
                      const std::vector<std::u16string>& left_out) {
  std::vector<Row> rows;
  if (!ReadImport([&] { return (rows = read()).size(); })) return false;
  const size_t count = rows.size();
  if (replace) list.Clear();
  EndImport(count, list.AddAll(std::move(rows)), replace, left_out);
  return true;
}

}  // namespace console
