/*
 * Keeps a copy of the whitelist switches in the configuration database and notices when the last
 * one goes off. The table kStored ties each column to a member of Switches, so Refresh is one
 * loop. FollowChange has to run after a change was stored, since it compares the copy of the last
 * refresh with what it reads now.
 */
#include "console/common/whitelists_status.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/feature_switch.h"
#include "console/common/settings.h"
#include "platform/com/error.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kNewSendersOff = 20203, kNewSendersStillOn = 20204;

using Switches = CWhitelistsStatusChecker::Switches;
struct StoredSwitch {
  const char16_t *table, *column;
  bool Switches::*state;
};
// Stands by itself because SwitchNewSendersOff writes the same column that Refresh reads.
constexpr StoredSwitch kNewSenders = {u"edt", u"firstsender", &Switches::new_senders};
constexpr StoredSwitch kStored[] = {
    {u"antispam2", u"checkwhitelist", &Switches::addresses},
    {u"autoallowplugin", u"enable_autoallowfiltering", &Switches::learnt},
    {u"keywordallow", u"chkbody", &Switches::body_keywords},
    {u"keywordallow", u"chksubject", &Switches::subject_keywords},
    {u"edt", u"ipallow", &Switches::ip_addresses},
    kNewSenders,
};

void SwitchNewSendersOff() {
  CFeatureEDWrapper features;
  features.Init(g_spConfigConnection);
  ChangeConfig([&] { com::Check(features.SetStatus(kNewSenders.table, kNewSenders.column, false)); });
}

}  // namespace

CWhitelistsStatusChecker::CWhitelistsStatusChecker() {
  g_consoleSettings.Log(kInfo, u"CWhitelistsStatusChecker::CWhitelistsStatusChecker() - created");
}

CWhitelistsStatusChecker::~CWhitelistsStatusChecker() {
  g_consoleSettings.Log(kInfo, u"CWhitelistsStatusChecker::~CWhitelistsStatusChecker() - destroyed");
}

void CWhitelistsStatusChecker::Refresh(const com::Ptr<_Connection>& connection) {
  g_consoleSettings.Log(kInfo, u"CWhitelistsStatusChecker::Refresh(spConn 0x%X) >>",
                        static_cast<const void*>(connection.get()));
  CFeatureEDWrapper features;
  features.Init(connection);
  for (const StoredSwitch& stored : kStored)
    features.GetStatus(stored.table, stored.column, &(switches_.*stored.state));
  g_consoleSettings.Log(kInfo, u"CWhitelistsStatusChecker::Refresh() <<");
}

void CWhitelistsStatusChecker::FollowChange() {
  // Taken before Refresh overwrites the copy; afterwards the old state is gone.
  const bool had_whitelist = switches_.AnyWhitelist();
  Refresh(g_spConfigConnection);
  // With addresses alone on before, no whitelist on now and new senders on, the code goes on. If
  // no whitelist was on before either, new senders is left as it is.
  if (!had_whitelist || switches_.AnyWhitelist() || !switches_.new_senders) return;
  if (!Attempt(u"Failed to switch off new senders (0x%X)", kNewSendersStillOn, SwitchNewSendersOff)) return;
  // The copy follows only once the stored switch is off.
  switches_.new_senders = false;
  ui::Inform(kNewSendersOff);
}

}  // namespace console
