// The page that says which columns of an existing table hold a subscriber's fields.
#include "console/lists/list_server_node.h"
#include "console/lists/list_wizard.h"
#include "console/lists/table_page.h"
#include "platform/com/error.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSMappingDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSMappingDlg::SaveSettings Error saving settings (0x%X)"};

struct Field {
  int combo;
  const char16_t* column;               // of ls_mappings
  const char16_t* needed_as = nullptr;  // the placeholder of one that must be mapped
};
// The order matters: Mappings and LookAround build their vectors from this table, and LookAround
// matches them to each other and to the combo boxes by index.
constexpr Field kFields[] = {{1001, u"firstname"},
                             {1002, u"lastname"},
                             {1003, u"email", u"[Email_To]"},
                             {1004, u"company"},
                             {1005, u"unsubscribed", u"[Unsubscribe]"}};

// Serves both the wizard and the sheet of an existing list. In the wizard new_list_ is set and
// receives the choices at the end; otherwise list_id_ says which rows to read and write.
class CLSMappingDlg final : public TablePage {
 public:
  explicit CLSMappingDlg(NewList& list) : TablePage(10057, kLogTexts), new_list_(&list) {}
  explicit CLSMappingDlg(const CLSItem& list) : TablePage(10057, kLogTexts), list_id_(list.list_id()) {}

 private:
  enum { kNotMapped = 431, kNoSuchTable = 23613, kNoColumn = 23620 };

  void Load() override {
    table_ = new_list_ ? new_list_->subscribers : LoadSubscriberTable(list_id_);
    std::vector<std::u16string> entries;
    ui::Loop::Await([&] { entries = table_.Columns(); });
    // No columns means that the table or its file is missing. This has to be tested before the
    // entry for "no column" is put in, as the vector is not empty after that.
    if (entries.empty()) throw _com_error(E_FAIL, ui::Text(kNoSuchTable, table_.name));
    // Being the first entry, it makes index 0 mean "not mapped", which IsMapped and Choose rely
    // on.
    entries.insert(entries.begin(), ui::Text(kNoColumn));
    for (const Field& field : kFields) {
      Combo(field.combo).SetItems(entries);
      Combo(field.combo).Select(0);
    }
    // An empty stored_ tells LookAround that nothing has been compared yet, so it takes over all
    // stored values.
    stored_.clear();
  }

  // Shows what is stored, but for what has been chosen here. Another console may have given the list another table,
  // whose columns are read when the page is shown again.
  void LookAround() override {
    if (!new_list_ && !modified() && LoadSubscriberTable(list_id_) != table_) return ReloadWhenShown();
    const com::Ptr<_Recordset> row = Open(RowsOfList(u"ls_mappings", list_id_));
    if (row->Eof()) return;
    std::vector<WIZMAP> now;
    for (const Field& field : kFields) now.emplace_back(field.column, row->Field(field.column).Text());
    const std::vector<WIZMAP> shown = Mappings();
    // A box follows the database only while it still shows what was stored before. If Mail was
    // stored and another console has made it Address, a box with Mail changes to Address, but one
    // where Phone was chosen keeps Phone.
    for (size_t i = 0; i < now.size(); ++i)
      if (stored_.empty() || shown[i] == stored_[i]) Choose(Combo(kFields[i].combo), now[i].second);
    stored_ = std::move(now);
  }

  static void Choose(ui::ComboControl& combo, const std::u16string& column) {
    const auto& items = combo.items();
    const auto chosen = std::ranges::find(items, column, &ui::ComboControl::Item::text);
    // A stored column that the table does not have falls back to entry 0.
    combo.Select(chosen == items.end() ? 0 : int(chosen - items.begin()));
  }

  void OnSetActive() override {
    // The table may have been changed in another step of the wizard since the columns were read.
    if (new_list_ && new_list_->subscribers != table_) ReloadWhenShown();
    TablePage::OnSetActive();
  }

  bool IsMapped(const Field& field) const { return Combo(field.combo).selected() > 0; }

  std::vector<WIZMAP> Mappings() const {
    std::vector<WIZMAP> mappings;
    // A field without a column is listed with an empty text rather than left out, so that Save can
    // clear a mapping that was stored earlier.
    for (const Field& field : kFields)
      mappings.emplace_back(field.column, IsMapped(field) ? Combo(field.combo).text() : u"");
    return mappings;
  }

  bool Validate() override {
    // Fields without a placeholder may stay unmapped. The search ends at the first field that is
    // refused, so one message is enough for a person to act on.
    return std::ranges::all_of(kFields, [this](const Field& field) {
      return !field.needed_as || IsMapped(field) || Refuse(kNotMapped, field.combo, field.needed_as);
    });
  }

  void Save() override {
    // This must come first: SaveMappings adds a row where it finds none, and would do so even for
    // a deleted list.
    CheckListExists(list_id_);
    SaveMappings(list_id_, Mappings(), stored_);
  }

  bool OnWizardFinish() override {
    new_list_->mappings = Mappings();
    return ready();
  }

  const std::u16string list_id_;
  NewList* const new_list_ = nullptr;  // in the wizard
  SubscriberTable table_;
  std::vector<WIZMAP> stored_;
};

// The condition is the opposite of that of the subscribers' page, so a list has one of the two
// pages, not both.
const PagePlace kPlace(SheetId::kMailingList, 4,
                       MakeListPage<CLSMappingDlg>([](const ListKind& kind) { return kind.is_mapped(); }));

}  // namespace

std::unique_ptr<ui::Page> NewMappingStep(NewList& list) {
  return std::make_unique<CLSMappingDlg>(list);
}

}  // namespace console
