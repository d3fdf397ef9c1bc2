/*
 * Decides whether a user may be stored, and asks the person only if that entry would make the
 * recipient check start to refuse mail.
 */
#include "console/common/first_user.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/neighbours.h"
#include "platform/system/installation.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kFirstUser = 23802, kNotRead = 20003;

bool HasRows(const com::Ptr<_Connection>& connection, std::u16string_view query) {
  return !connection->Execute(query)->Eof();
}

}  // namespace

bool AgreesToFirstUser() {
  bool begins_refusals = false;
  const bool is_known = Attempt(u"Error reading whether the recipient check is on (0x%X)", kNotRead, [&] {
    // All four must hold, and they are tested in turn: once one fails, the later sources are not
    // opened. With the check off, for example, the user list is never touched.
    begins_refusals = HasRows(ConfigConnection(), u"SELECT * FROM recipcheck WHERE id = 1 AND enabled = 1") &&
                      !HasRows(ConfigConnection(), u"SELECT * FROM ldap_settings WHERE id = 1 AND enabled <> 0") &&
                      smtp::ReadMailServer(g_consoleSettings.m_productKey).empty() &&
                      !HasRows(ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "userlist.mdb")),
                               u"SELECT TOP 1 mail FROM usertable WHERE mail > ''");
  });
  // A failed read counts as a no, after Attempt has shown the reason.
  return is_known && (!begins_refusals || ui::Ask(kFirstUser));
}

}  // namespace console
