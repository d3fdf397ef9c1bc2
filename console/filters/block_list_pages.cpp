// The zones of the DNS block lists, which name servers, and of the URL block lists, which name the domains of links.
#include <unordered_set>

#include "console/common/host_check.h"
#include "console/common/host_dialogs.h"
#include "console/common/remove_question.h"
#include "console/common/validation.h"
#include "console/filters/perimeter_notice.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr LogTexts kOpenRelayLog = {
    .load_failed = u"CPageOpenRelay::OnInitDialog() - Error LoadSettings (0x%X)",
    .save_failed = u"Error setting CHECKOPENRELAY (0x%X)",
    .loading = u"CPageopenRelay::LoadSettings() >>",
    .loaded = u"CPageopenRelay::LoadSettings() <<",
    .saving = u"CPageopenRelay::SaveSettings() >>",
};
constexpr LogTexts kSurblLog = {.load_failed = u"CPageSURBL::LoadSettings() failed (0x%X)",
                                .save_failed = u"CPageSURBL::SaveSettings() failed (0x%X)"};

struct Zone {
  enum { kOn = 571, kOff = 572 };

  std::u16string Cell(int column) const { return column == 0 ? name : ui::Text(enabled ? kOn : kOff); }
  std::u16string Key() const { return text::FoldCase(name); }
  bool operator==(const Zone&) const = default;

  static std::optional<Zone> Read(_Recordset& row) {
    Zone zone{row.Field(u"id").Number(0), row.Field(u"entry").Text(), row.Field(u"enabled").Number(0) != 0};
    return zone.name.empty() ? std::nullopt : std::optional(std::move(zone));
  }
  Values Write() const { return {com::Variant(id), com::Variant(name), com::Variant(LONG(enabled))}; }

  LONG id;
  std::u16string name;
  bool enabled;
};

class ZonesPage : public ListPage {
 protected:
  enum { kEnable = 1015, kZones = 1185, kList = 1186, kAdd = 1188, kEdit = 1189, kRemove = 1190 };

  ZonesPage(int dialog_id, const LogTexts& log_texts, const char16_t* table, int test_button, hostcheck::Kind kind)
      : ListPage(dialog_id, log_texts), test_button_(test_button) {
    BindList(zones_,
             {.rows = {.table = table, .columns = {u"id", u"entry", u"enabled"}, .position_column = u"priority"},
              .read = Zone::Read,
              .write = &Zone::Write,
              .complete = [this] { AllotIds(); },
              .number_columns = 1});
    OnClick(kAdd, [this] { OnAddDNS(); });
    BindEdit(kList, kEdit, [this](size_t position) { OnEditDNS(position); });
    OnClick(kRemove, [this] { OnDeleteDNS(); });
    OnKey(kList, ui::KeyCode::kDelete, [this] { OnDeleteDNS(); });
    On(ui::Event::kTickChanged, {kList}, [this](const ui::Report& report) { FollowTick(report.index); });
    OnClick(test_button, [=, this] { RunHostCheck(kind, Button(test_button)); });
  }

  void UpdateControls() override {
    Item(kZones).Enable(Button(kEnable).checked());
    Enable({kEdit, kRemove}, zones_.selected_count() > 0);
    Button(test_button_).Enable(!modified() && IsAnyZoneAsked());  // the test reads what is stored
  }

  bool Validate() override {
    return !Button(kEnable).checked() || IsAnyZoneAsked() || Refuse(zones_.size() ? kNoneTicked : kNoZone, kList);
  }

  ui::List<Zone> zones_{
      *this,
      kList,
      {.text = &Zone::Cell, .key = &Zone::Key, .rules = {.sorting = ui::Sorting::kNoColumn}, .ticked = &Zone::enabled}};

 private:
  enum { kNoZone = 533, kNoneTicked = 534, kEntryTitle = 22620, kEntryHint = 22621 };

  // A zone that was written by hand may lack its id, and a second console may have given the same one.
  void AllotIds() {
    zones_.ForEach([this](const Zone& zone) { highest_id_ = std::max(highest_id_, zone.id); });
    std::unordered_set<LONG> taken = {0};
    for (size_t position = 0; position < zones_.size(); ++position) {
      Zone zone = zones_.row(position);
      if (taken.insert(zone.id).second) continue;
      zone.id = ++highest_id_;
      zones_.Replace(position, std::move(zone));
    }
  }

  bool IsAnyZoneAsked() const {
    return Button(kEnable).checked() && std::ranges::any_of(AllRows(zones_), &Zone::enabled);
  }

  void FollowTick(size_t position) {
    Zone zone = zones_.row(position);
    zone.enabled = zones_.ticked(position);
    zones_.Replace(position, std::move(zone));
  }

  static bool AskForName(Zone* zone) {
    CHostEntryDlg dialog;
    dialog.SetTitle(ui::Text(kEntryTitle));
    dialog.SetHint(ui::Text(kEntryHint));
    dialog.host = zone->name;
    if (dialog.DoModal() != ui::kOk) return false;
    zone->name = dialog.host;
    return true;
  }

  void OnAddDNS() {
    Zone zone{highest_id_ + 1, u"", true};
    if (AskForName(&zone) && AddRow(zones_, zone)) ++highest_id_;
  }

  void OnEditDNS(size_t position) {
    Zone zone = zones_.row(position);
    if (!AskForName(&zone) || zone.Key() == zones_.row(position).Key()) return;
    if (zones_.Contains(zone))
      AddRow(zones_, zone);  // which refuses it, and shows the other row
    else
      ReplaceRow(zones_, position, zone);
  }

  void OnDeleteDNS() {
    const std::optional<size_t> position = zones_.first_selected();
    if (!position || !AskToRemove(zones_)) return;
    zones_.Remove(*position);
    if (zones_.size() > 0) zones_.Select(std::min(*position, zones_.size() - 1));
    Changed();
  }

  const int test_button_;
  LONG highest_id_ = 1;
};

class CPageOpenRelay final : public ZonesPage {
 public:
  CPageOpenRelay() : ZonesPage(10035, kOpenRelayLog, u"antispam2_openrelay", 1192, hostcheck::kDnsBlockLists) {
    Bind(u"SELECT * FROM antispam2", {column::Tick(kEnable, u"checkopenrelay")});
    Bind(u"SELECT * FROM edt",
         {column::Tick(kDynamic, u"dynipcheck_enabled"), column::Trimmed(kDynamicZone, u"dynip_server")});
    OnClick(kUp, [this] { MoveZone(-1); });
    OnClick(kDown, [this] { MoveZone(1); });
  }

 private:
  enum { kUp = 1090, kDown = 1187, kDynamic = 1331, kDynamicZone = 1332 };
  enum { kNoDynamicZone = 22622 };

  void UpdateControls() override {
    ZonesPage::UpdateControls();
    const std::optional<size_t> position = zones_.first_selected();
    Button(kUp).Enable(position && *position > 0);
    Button(kDown).Enable(position && *position + 1 < zones_.size());
    Edit(kDynamicZone).Enable(Button(kDynamic).checked());
  }

  bool Validate() override {
    return ZonesPage::Validate() && (!Button(kDynamic).checked() || IsValidDomainW(Edit(kDynamicZone).text()) ||
                                     Refuse(kNoDynamicZone, kDynamicZone));
  }

  bool BeforeSave() override {
    if (Button(kDynamic).checked())
      ShowPerimeterNotice({.page = u"CPageOpenRelay", .behind_others = 597, .at_perimeter = 598});
    return true;
  }

  void MoveZone(int step) {
    const size_t position = zones_.first_selected().value();
    zones_.Move(position, position + step);
    Changed();
  }
};

class CPageSURBL final : public ZonesPage {
 public:
  CPageSURBL() : ZonesPage(22600, kSurblLog, u"surbl", 1214, hostcheck::kUrlBlockLists) {
    Bind(u"SELECT * FROM edt", {column::Tick(kEnable, u"surbl")});
  }
};

const PagePlace kOpenRelayPlace(SheetId::kDnsBlocklists, 1, MakePage<CPageOpenRelay>);
const PagePlace kSurblPlace(SheetId::kUrlBlocklists, 1, MakePage<CPageSURBL>);

}  // namespace
}  // namespace console
