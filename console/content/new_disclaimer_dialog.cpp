// The dialog that asks whose mail a new disclaimer is for.
#include "console/common/config_database.h"
#include "console/common/entry_dialog.h"
#include "console/common/failure.h"
#include "console/content/party.h"
#include "console/framework/item_folders.h"
#include "console/framework/page_conditions.h"

namespace console {
namespace {

// The address book opens last, for whoever is entered there is stored.
class CNewDisclaimerDlg final : public EntryDialog {
 public:
  CNewDisclaimerDlg() : EntryDialog(1036) {
    On(ui::Event::kClicked, {kOfDomain, kOfUser}, [this] { UpdateControls(); });
  }

  std::optional<ChosenObject> chosen;

 private:
  enum { kOfDomain = 1001, kDomain, kOfUser, kNoNextHop = 1012 };
  enum { kNoDomain = 23810, kDomainsFailed = 23812 };

  void Prepare() override {
    Attempt(u"Error opening domain_list (0x%X)", kDomainsFailed, [this] {
      Combo(kDomain).SetItems(ReadLocalDomains());
      Combo(kDomain).Select(0);
    });
    Button(kOfDomain).Choose();
    Item(kNoNextHop).Show(!CanMailLeave());
    UpdateControls();
  }

  void UpdateControls() { Combo(kDomain).Enable(Button(kOfDomain).checked()); }

  bool Accept() override {
    const bool is_user = Button(kOfUser).checked();
    if (!is_user && Combo(kDomain).text().empty()) return Refuse(kNoDomain, kDomain);
    const std::optional<Party> senders = is_user ? Party::Pick() : Party::Typed(Combo(kDomain).text());
    if (senders) chosen = {senders->id, senders->type};
    return senders.has_value();
  }
};

const NewItemDialog kPlace(SheetId::kDisclaimer, [] {
  CNewDisclaimerDlg dialog;
  dialog.DoModal();
  return dialog.chosen;
});

}  // namespace
}  // namespace console
