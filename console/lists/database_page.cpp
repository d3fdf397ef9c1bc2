// The page that says in which table of which database a list's subscribers are. It makes a table that is to be the
// list's own, and never replaces one.
#include "console/common/database_fields.h"
#include "console/lists/list_server_node.h"
#include "console/lists/list_wizard.h"
#include "console/lists/table_page.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSDatabaseDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSDatabaseDlg::SaveSettings Error saving settings (0x%X)"};
constexpr size_t kLongestNameOnServer = 63;  // bytes; it would cut a longer one without a word

class CLSDatabaseDlg final : public ConfigPage {
 public:
  explicit CLSDatabaseDlg(NewList& list) : CLSDatabaseDlg(list.kind, u"", &list) {}
  explicit CLSDatabaseDlg(const CLSItem& list) : CLSDatabaseDlg(list.kind(), list.list_id(), nullptr) {}

 private:
  enum { kKinds = 1026, kTable = 1042, kOwnTableNote = 1043, kMappedTableNote = 1044 };
  enum { kSaveOwn = 430, kSaveMapped = 435 };
  enum { kNoName = 23610, kLongName, kUnusable, kNoSuchTable, kOtherTable, kUseIt, kNotCreated };

  CLSDatabaseDlg(const ListKind& kind, std::u16string list_id, NewList* new_list)
      : ConfigPage(10059, kLogTexts), kind_(kind), list_id_(std::move(list_id)), new_list_(new_list) {
    On(ui::Event::kDropDown, {kTable}, [this] { OfferTables(); });
  }

  void Load() override {
    if (!new_list_) Show(stored_ = LoadSubscriberTable(list_id_));
  }

  // What another console has chosen, unless something else is being entered here.
  void LookAround() override {
    if (new_list_ || Shown() != stored_) return;
    const SubscriberTable table = LoadSubscriberTable(list_id_);
    if (table != stored_) Show(stored_ = table);
  }

  void Show(const SubscriberTable& table) {
    fields_.Show(table.database);
    Combo(kTable).SetText(table.name);
    Item(kOwnTableNote).Show(!kind_.is_mapped());
    Item(kMappedTableNote).Show(kind_.is_mapped());
  }

  SubscriberTable Shown() const { return {fields_.Read(), std::u16string(text::Trim(Combo(kTable).text()))}; }

  void OnSetActive() override {
    if (!new_list_) return;
    sheet()->SetWizardButtons({.back = true, .next = kind_.is_mapped(), .finish = !kind_.is_mapped()});
    Item(kKinds).Show(!kind_.is_newsletter());  // else the step before has asked
    LoadWizardSettings();
  }

  // What was typed stays, unless it was for another kind of table, or was proposed for another name.
  void LoadWizardSettings() {
    SubscriberTable table = proposed_type_ == kind_.type ? Shown() : SubscriberTable();
    if (kind_.is_newsletter()) table.database.backend = new_list_->subscribers.database.backend;
    g_consoleSettings.Log(kInfo, table.database.is_server() ? u"Type V_LSS_SQL" : u"Type V_LSS_ACCESS");
    if (!kind_.is_mapped() && (proposed_type_ != kind_.type || proposed_name_ != new_list_->name)) {
      table.name = new_list_->name + u"_subscribers";
      table.database.path =
          text::FromUtf8(sys::JoinPath(sys::InstallationFolder(), "Data/")) + new_list_->name + u".mdb";
    }
    proposed_type_ = kind_.type;
    proposed_name_ = new_list_->name;
    Show(table);
  }

  bool AskDatabase(int failure_text, const std::function<void()>& work) const {
    return Attempt(u"CLSDatabaseDlg: the database has failed (0x%X)", failure_text, [&] { ui::Loop::Await(work); });
  }

  void OfferTables() {
    const SubscriberTable table = Shown();
    std::vector<std::u16string> names;
    if (fields_.CheckFields()) AskDatabase(kUnusable, [&] { names = table.TablesOfDatabase(); });
    Combo(kTable).SetItems(names);
    Combo(kTable).SetText(table.name);
  }

  bool ValidateDatabase() {
    if (!fields_.CheckPassword() || !fields_.CheckFields()) return false;
    const SubscriberTable table = Shown();
    if (table.name.empty()) return Refuse(kNoName, kTable);
    if (table.database.is_server() && text::ToUtf8(table.name).size() > kLongestNameOnServer)
      return Refuse(kLongName, kTable);
    std::vector<std::u16string> columns;
    if (!AskDatabase(kUnusable, [&] { columns = table.Columns(); })) return false;
    if (kind_.is_mapped()) return !columns.empty() || Refuse(kNoSuchTable, kTable, table.name);
    if (columns.empty()) return AskDatabase(kNotCreated, [&] { table.Create(); });
    if (!SubscriberTable::AreOwnColumns(columns)) return Refuse(kOtherTable, kTable, table.name);
    return !new_list_ || ui::Ask(kUseIt, table.name);
  }

  // The other pages show what is stored, so a change is stored or dropped before they are.
  bool Validate() override {
    if (new_list_) {
      if (!ValidateDatabase()) return false;
      new_list_->subscribers = Shown();
      return true;
    }
    if (Shown() == stored_) return true;
    if (ui::Ask(kind_.is_mapped() ? kSaveMapped : kSaveOwn)) return ValidateDatabase() && SaveNow();
    Reload();
    return true;
  }

  void Save() override {
    if (Shown() != stored_) SaveSubscriberTable(list_id_, Shown());
  }

  void AfterSave() override {
    if (std::exchange(stored_, Shown()) == Shown()) return;
    for (ui::Page* page : sheet()->pages())
      if (auto* table_page = dynamic_cast<TablePage*>(page)) table_page->ReloadWhenShown();
  }

  const ListKind& kind_;
  const std::u16string list_id_;
  SubscriberTable stored_;
  NewList* const new_list_;  // in the wizard, with the two below
  std::optional<LONG> proposed_type_;
  std::u16string proposed_name_;
  DatabaseFields fields_{*this, u"CLSDatabaseDlg", [this] { Changed(); }};
};

const PagePlace kPlace(SheetId::kMailingList, 2, MakeListPage<CLSDatabaseDlg>());

}  // namespace

std::unique_ptr<ui::Page> NewDatabaseStep(NewList& list) {
  return std::make_unique<CLSDatabaseDlg>(list);
}

}  // namespace console
