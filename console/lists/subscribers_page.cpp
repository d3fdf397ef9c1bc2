// The page with a list's subscribers. They are not in config.mdb, and a list server changes them too: the page looks at
// their table each second, and follows.
#include <set>

#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/errand.h"
#include "console/lists/list_server_node.h"
#include "console/lists/table_page.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSSubscribersDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSSubscribersDlg::SaveSettings Error saving settings (0x%X)"};
constexpr int kSaveFailed = 20005, kSubscribed = 23630, kUnsubscribed = 23631;
constexpr DWORD kLookMilliseconds = 1000;

// Trimming drops the space that is left over when one of the two names is empty. The last column
// shows the state in words.
std::u16string Cell(const Subscriber& row, int column) {
  switch (column) {
    case 0:
      return row.address;
    case 1:
      return std::u16string(text::Trim(row.first_name + u" " + row.last_name));
    case 2:
      return row.company;
    default:
      return ui::Text(row.unsubscribed ? kUnsubscribed : kSubscribed);
  }
}

// Works with three copies of the rows: what is shown, what was shown when it last agreed with the
// table, and what the last look found. Looks run in the background, and Follow brings their
// results into the list; SaveElsewhere writes what a person has changed.
class CLSSubscribersDlg final : public TablePage {
 public:
  explicit CLSSubscribersDlg(const CLSItem& list) : TablePage(23603, kLogTexts), list_id_(list.list_id()) {
    BindRemove(kList, kRemove);
    OnClick(kAdd, [this] { OnAdd(); });
    BindEdit(kList, kEdit, [this](size_t position) { OnEdit(position); });
  }

 private:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };

  void Load() override {
    subscribers_.Clear();
    // A look that began before may belong to another table, and its result must not be followed.
    look_.Forget();
    table_ = LoadSubscriberTable(list_id_);
    ui::Loop::Await([this] { seen_ = table_.Read(); });
    subscribers_.AddAll(seen_);
    stored_ = AllRows(subscribers_);
    // Load can run again on the same page, and a second timer would double the looks.
    if (timers_) return;
    // A posted call can still be waiting when the page is destroyed. The weak pointer expires with
    // alive_, and is tested before `this` is used.
    const auto look = [this, alive = std::weak_ptr(alive_)] {
      if (!alive.expired()) Look();
    };
    // The timer itself only posts, so that Look runs in the loop, where the controls may be used.
    timers_.emplace().Add([look] { ui::Loop::Post(look); }, kLookMilliseconds, kLookMilliseconds);
  }

  // Another console may have given the list another table: what is entered here is for that one, too.
  void LookAround() override {
    const SubscriberTable table = LoadSubscriberTable(list_id_);
    if (table == table_) return;
    // The list and stored_ are kept, so a change made here is still written, now to the new table.
    table_ = table;
    BeginLook();
  }

  // Takes what the last look has found, and begins the next one. What a person has changed here is stored first.
  void Look() {
    // While something is modified the result stays where it is: following it would remove rows
    // that a person has just entered.
    if (!ready() || modified() || !sheet() || sheet()->busy()) return;
    const std::optional<Failure> failure = FailureOf([this] {
      std::optional<std::vector<Subscriber>> rows = look_.Take();
      if (!rows) return;
      Follow(std::move(*rows));
      has_failed_ = false;
    });
    // Only the first of several failures in a row is logged: a server that is down for a minute
    // gives one entry, not sixty. A result that arrives resets this.
    if (failure && !std::exchange(has_failed_, true))
      g_consoleSettings.Log(kError, kLogTexts.load_failed, failure->code);
    // One look at a time, and none by the timer for long lists. Those are still read after a save
    // or a change of table.
    if (!look_.is_out() && subscribers_.total() <= kMostFollowed) BeginLook();
  }

  void BeginLook() {
    // The copy of the table lets LookAround assign another to table_ while the look is running.
    look_.Start([table = table_] { return table.Read(); });
  }

  void Follow(std::vector<Subscriber> rows) {
    if (rows == seen_) return;
    // Whole rows are compared, so a subscriber with a new company is not in the set in the old
    // form: that row is removed, and the new one is added.
    const std::set<Subscriber> present(rows.begin(), rows.end());
    subscribers_.RemoveIf([&](const Subscriber& row) { return !present.contains(row); });
    subscribers_.AddAll(rows);
    seen_ = std::move(rows);
    // Taken from the list and not from `rows`, because SaveElsewhere compares it with the list's
    // rows in the list's own order.
    stored_ = AllRows(subscribers_);
  }

  void OnAdd() {
    CSubscriberEntryDlg dialog;
    // The flag is left out and so is false: who is added here is subscribed.
    if (dialog.DoModal() == ui::kOk)
      AddRow(subscribers_, {dialog.address, dialog.first_name, dialog.last_name, dialog.company});
  }

  void OnEdit(size_t position) {
    const Subscriber row = subscribers_.row(position);
    CSubscriberEntryDlg dialog;
    std::tie(dialog.address, dialog.first_name, dialog.last_name, dialog.company) =
        std::tie(row.address, row.first_name, row.last_name, row.company);
    // The address identifies the row in the table; with another one, Write would delete this
    // subscriber and enter a new one. The flag is carried over unchanged.
    dialog.is_address_read_only = true;
    if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
    ReplaceRow(subscribers_, position,
               {row.address, dialog.first_name, dialog.last_name, dialog.company, row.unsubscribed});
  }

  // The subscribers are not in the configuration database, so only the list itself is checked
  // here; SaveElsewhere writes the rows.
  void Save() override { CheckListExists(list_id_); }

  bool SaveElsewhere() override {
    std::vector<Subscriber> rows = AllRows(subscribers_);
    if (rows == stored_) return true;
    // Passing stored_ as the earlier state limits the writing to what was changed on this page. If
    // it fails, stored_ stays as it is, and the next attempt finds the same differences.
    const auto write = [&] { ui::Loop::Await([&] { table_.Write(stored_, rows); }); };
    if (!Attempt(kLogTexts.save_failed, kSaveFailed, write)) return false;
    stored_ = std::move(rows);
    g_consoleSettings.m_refreshTrigger.triggerGlobalRefresh();  // a list server may look only then
    BeginLook();                                                // also at a long list
    return true;
  }

  const std::u16string list_id_;
  SubscriberTable table_;
  std::vector<Subscriber> stored_;  // the list when it last agreed with the table
  std::vector<Subscriber> seen_;    // the table at the last look
  Errand<std::vector<Subscriber>> look_;
  bool has_failed_ = false;
  const std::shared_ptr<int> alive_ = std::make_shared<int>();
  std::optional<sys::TimerQueue> timers_;
  ui::List<Subscriber> subscribers_{*this,
                                    kList,
                                    {.text = Cell,
                                     .key = [](const Subscriber& row) { return EntryKey(row.address); },
                                     .rules = {.order = ui::Order::kNoCase, .new_row = ui::Place::kLastUntilSorted}}};
};

const PagePlace kPlace(SheetId::kMailingList, 6,
                       MakeListPage<CLSSubscribersDlg>([](const ListKind& kind) { return !kind.is_mapped(); }));

}  // namespace
}  // namespace console
