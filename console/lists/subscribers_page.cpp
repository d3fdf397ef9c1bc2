// The page with a list's subscribers. They are not in config.mdb, and a list server changes them too.
#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/lists/list_server_node.h"
#include "console/lists/table_page.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSSubscribersDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSSubscribersDlg::SaveSettings Error saving settings (0x%X)"};
constexpr int kSaveFailed = 20005, kSubscribed = 23630, kUnsubscribed = 23631;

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
    table_ = LoadSubscriberTable(list_id_);
    std::vector<Subscriber> rows;
    ui::Loop::Await([&] { rows = table_.Read(); });
    subscribers_.AddAll(std::move(rows));
    stored_ = AllRows(subscribers_);
  }

  void OnAdd() {
    CSubscriberEntryDlg dialog;
    if (dialog.DoModal() == ui::kOk)
      AddRow(subscribers_, {dialog.address, dialog.first_name, dialog.last_name, dialog.company});
  }

  void OnEdit(size_t position) {
    const Subscriber row = subscribers_.row(position);
    CSubscriberEntryDlg dialog;
    std::tie(dialog.address, dialog.first_name, dialog.last_name, dialog.company) =
        std::tie(row.address, row.first_name, row.last_name, row.company);
    dialog.is_address_read_only = true;
    if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
    ReplaceRow(subscribers_, position,
               {row.address, dialog.first_name, dialog.last_name, dialog.company, row.unsubscribed});
  }

  // A server may take its time, which nothing may within the transaction of config.mdb.
  bool BeforeSave() override {
    std::vector<Subscriber> rows = AllRows(subscribers_);
    if (rows == stored_) return true;
    const auto write = [&] { ui::Loop::Await([&] { table_.Write(stored_, rows); }); };
    if (!Attempt(kLogTexts.save_failed, kSaveFailed, write)) return false;
    stored_ = std::move(rows);
    return true;
  }

  const std::u16string list_id_;
  SubscriberTable table_;
  std::vector<Subscriber> stored_;  // the list when it last agreed with the table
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
