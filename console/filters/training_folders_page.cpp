// The page on the shared folders through which users train the filters: whether, how often and by which way they are
// read.
#include "console/filters/access_dialogs.h"
#include "console/framework/config_page.h"
#include "console/framework/page_conditions.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CPagePRFC2::LoadSettings failed to load settings (1) (0x%X)",
                                .save_failed = u"CPagePFRC2::SaveSettings - Error saving settings (1) (0x%X)",
                                .loading = u"CPagePRFC2::LoadSettings (1)",
                                .saving = u"CPagePFRC2::SaveSettings (1)"};

// The column has minutes, which stay while their whole hours do.
Column Hours(int edit, const char16_t* name, column::Limits limits) {
  // Starts as an ordinary number column, which brings the limits and their refusal, and then
  // replaces how the value is shown and stored.
  Column column = column::Number(edit, name, limits);
  column.show = [=](ui::Dialog& page, ado::Field& field) { page.Edit(edit).SetNumber(field.Number(0) / 60); };
  column.value = [=](ui::Dialog& page, ado::Field& stored) {
    const LONG hours = LONG(page.Edit(edit).number().value_or(0));
    // A stored 90 is shown as 1. If the 1 stays, 90 is kept, so saving the page for another reason
    // does not round it to 60; entering 2 stores 120.
    return hours == stored.Number(0) / 60 ? stored.Value() : com::Variant(hours * 60);
  };
  return column;
}

class CPagePRFC2 final : public ConfigPage {
 public:
  CPagePRFC2() : ConfigPage(1149, kLogTexts) {
    // This column is written by hand because showing it also has to fit the choices to the server
    // and bring up the matching dialog.
    const Column method = {u"select_pf", [this](ui::Dialog&, ado::Field& field) { ShowMethods(field.Number(0)); },
                           [this](ui::Dialog&, ado::Field&) { return com::Variant(ChosenMethod()); }};
    Bind(u"SELECT * FROM pf_config",
         {column::TickAtOne(kEnabled, u"enabled"), Hours(kInterval, u"timeout", {1, 24, kBadInterval}), method});
    // After a save the dialog in use reads its settings again. There may be none, hence the test.
    // Following goes to all the dialogs, shown or not.
    AddBinding(
        {.committed = [this] { current_ ? current_->LoadSettings() : void(); }, .follow = [this] { FollowAccess(); }});
    On(ui::Event::kSelectionChanged, {kMethod}, [this] { ShowAccessDialog(ChosenMethod()); });
    // current_ needs no test here, because UpdateControls enables the button only while there is a
    // dialog and nothing is unsaved.
    OnClick(kProcessNow, [this] { current_->ScanNow(); });
  }

 private:
  enum { kProcessNow = 1090, kEnabled = 1335, kBelow = 1336, kInterval = 1338, kMethod = 1354 };
  enum { kBadInterval = 458 };
  // The numbers are stored in the database, so existing ones must keep their meaning.
  enum Method : LONG { kStore = 1, kImap, kWebDav, kWebServices };  // select_pf, and the ids of the combo box's items

  // Gives 0 where nothing is selected, which is no method and has no dialog.
  LONG ChosenMethod() const { return Combo(kMethod).value().value_or(0); }

  void ShowMethods(LONG stored) {
    // In these two cases the store is not offered. The items are changed before the selection is
    // made, so that the stored value is selected in the final list.
    if (g_consoleSettings.m_exchangeMode == 0 || RunsInTransport()) {
      std::vector<ui::ComboControl::Item> items = Combo(kMethod).items();
      std::erase_if(items, [](const auto& item) { return item.value == kStore; });
      Combo(kMethod).SetItems(std::move(items));
    }
    Combo(kMethod).SelectValue(stored);
    ShowAccessDialog(stored);
  }

  void ShowAccessDialog(LONG method) {
    // An unknown number, or 0, leaves current_ null. The loop then hides every dialog, since none
    // equals null.
    current_ = dialogs_.contains(method) ? dialogs_.at(method) : nullptr;
    for (const auto& [its_method, dialog] : dialogs_) dialog->controls().Show(dialog == current_);
  }

  void FollowAccess() {
    for (const auto& [method, dialog] : dialogs_) dialog->Follow();
  }

  void Load() override {
    // The hidden dialogs are loaded too, so choosing another method shows its stored settings at
    // once.
    for (const auto& [method, dialog] : dialogs_) dialog->LoadSettings();
    store_.ShowFolder();
  }

  void UpdateControls() override {
    Item(kBelow).Enable(Button(kEnabled).checked());
    Button(kProcessNow).Enable(current_ && !modified());
  }

  // The settings of the method are checked only if the reading of the folders is on and a method
  // is chosen.
  bool Validate() override { return !Button(kEnabled).checked() || !current_ || current_->ValidateSettings(); }

  void Save() override {
    // Only the chosen method's settings are written; what was typed into another dialog before
    // switching away is not stored.
    if (current_) current_->SaveSettings();
  }

  CPFMAPIDlg store_{*this};
  CPFIMAPDlg imap_{*this};
  CPFWebDlg web_dav_{*this, 1152, u"webdav_settings", 1421};
  CPFWebDlg web_services_{*this, 1246, u"webservices_settings", 1431};
  // The map points to the members above and owns nothing, so the dialogs live exactly as long as
  // the page. A new method needs an entry here, or choosing it shows no dialog.
  const std::map<LONG, CPFBaseDlg*> dialogs_ = {
      {kStore, &store_}, {kImap, &imap_}, {kWebDav, &web_dav_}, {kWebServices, &web_services_}};
  CPFBaseDlg* current_ = nullptr;
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 2, MakePage<CPagePRFC2>);

}  // namespace
}  // namespace console
