// The page with the senders and recipients whose mail is spam.
#include "console/antispam/address_list_page.h"
#include "console/framework/console_app.h"
#include "modules/teaching/learnt_addresses.h"
#include "platform/ado/open_file.h"

namespace console {
namespace {

class CPageBlacklist final : public AddressListPage {
 public:
  CPageBlacklist()
      : AddressListPage({.dialog_id = 222,
                         .table = u"antispam2_blacklist",
                         .switch_column = u"checkblacklist",
                         .log_texts = {.load_failed = u"Error LoadList (blacklist) (0x%X)",
                                       .save_failed = u"Error SaveList (blacklist) (0x%X)"},
                         .bad_row_log = u"Error getting a blacklist entry (0x%X)"}) {}

 private:
  void Load() override { g_consoleSettings.Log(kInfo, u"Blacklist records: %d", entries_.total()); }
  // Uses the configuration connection as part of the save itself, while the forgetting of learnt
  // addresses is left to AfterSave.
  void Save() override { teaching::DisallowBlocked(ConfigConnection()); }
  void AfterSave() override {
    // This has to come after the save: ForgetBlocked reads the blocked senders back from the
    // database file through a connection of its own, and would miss entries not yet written.
    CConsoleApp::Get()->DoInTime(u"Error forgetting the learnt addresses of blocked senders (0x%X)", ForgetBlocked);
  }

  // It waits for nobody: the next try is soon enough.
  static void ForgetBlocked() {
    const ado::Options at_once = {.command_timeout = {}};
    const auto configuration = ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase), at_once);
    teaching::Forget(teaching::BlockedSenders(configuration), at_once);
  }
};

const PagePlace kPlace(SheetId::kBlacklist, 1, MakePage<CPageBlacklist>);

}  // namespace
}  // namespace console
