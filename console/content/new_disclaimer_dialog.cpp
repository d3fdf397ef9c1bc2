// The dialog that asks whose mail a new disclaimer is for.
#include "console/common/entry_dialog.h"
#include "console/common/failure.h"
#include "console/content/disclaimer_senders.h"

namespace console {
namespace {

class CNewDisclaimerDlg final : public EntryDialog {
 public:
  CNewDisclaimerDlg() : EntryDialog(1036) {}

  std::optional<ChosenObject> chosen;

 private:
  enum { kDomainsFailed = 23812 };

  void Prepare() override {
    Attempt(u"Error opening domain_list (0x%X)", kDomainsFailed, [this] { senders_.Show({}); });
  }
  bool Accept() override { return (!senders_.lacks_user() || senders_.PickUser()) && (chosen = senders_.Take()); }

  DisclaimerSenders senders_{*this, [] {}};
};

const NewItemDialog kPlace(SheetId::kDisclaimer, [] {
  CNewDisclaimerDlg dialog;
  dialog.DoModal();
  return dialog.chosen;
});

}  // namespace
}  // namespace console
