// The page with the address to which the suite sends its notices.
#include "console/common/address_dialogs.h"
#include "console/common/small_controls.h"
#include "console/common/user_picker.h"
#include "console/common/validation.h"
#include "console/framework/config_page.h"
#include "console/framework/page_conditions.h"
#include "platform/text/address.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadAdminSettings (0x%X)",
                                .save_failed = u"Error SaveAdminSettings (0x%X)"};

class CPageGeneral final : public ConfigPage {
 public:
  CPageGeneral() : ConfigPage(6765, kLogTexts) {
    Bind(u"SELECT * FROM administrator", {column::Trimmed(kAddress, u"object_id")});
    choose_.SetMenu(kMenu);
  }

 private:
  enum { kAddress = 1046, kChoose = 1061, kMenu = 1035, kPick = 32785 };
  enum { kNoAddress = 128, kNoNextHop = 1036 };

  void LookAround() override {
    // A failed read is swallowed here, so the page still opens. domains_ then keeps what it had,
    // empty at first, and UpdateControls takes every address with a domain for one outside the
    // local ones.
    FailureOf([this] { domains_ = ReadLocalDomains(); });  // the page can do without
  }
  void UpdateControls() override {
    const text::Domain domain = text::Address(Edit(kAddress).text()).domain();
    // Text without a domain counts as local, so an empty or half-typed field brings up no warning.
    // The warning appears only for a domain missing from domains_ while CanMailLeave() is false.
    const bool is_local = domain.empty() || std::ranges::count(domains_, domain.text()) > 0;
    Item(kNoNextHop).Show(!is_local && !CanMailLeave());
  }

  bool Validate() override {
    const std::u16string_view address = TrimBlanks(Edit(kAddress).text());
    // The order matters: an unmodified page passes even if its stored address would not, and an
    // empty address is allowed. Only then is the text checked, and Refuse is reached only for a
    // bad one.
    return !modified() || address.empty() || IsValidEmailAddressW(address) || Refuse(kNoAddress, kAddress);
  }

  void OnPick() {
    // If no user is picked, the field keeps its text.
    if (const auto user = PickUser(COrvelAddrBook::kUsers, u"Error failed to initialize address book"))
      Edit(kAddress).SetText(user->shown);
  }

  void OnType() {
    CEmailEntryDlg dialog;
    if (dialog.DoModal() == ui::kOk) Edit(kAddress).SetText(dialog.address);
  }

  std::vector<std::u16string> domains_;
  CMenuButton choose_{*this, kChoose, [this](int item) { item == kPick ? OnPick() : OnType(); }};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 1, MakePage<CPageGeneral>);

}  // namespace
}  // namespace console
