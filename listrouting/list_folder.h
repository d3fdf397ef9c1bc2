// What others know of the mailing lists: where list routing leaves mail for the list server, and which addresses are a
// list's.
#pragma once

namespace listroute {

constexpr char kIncomingFolder[] = "listsvc/Incoming";  // below the installation's folder

// For config.mdb. A list has its own address and one for each kind of command.
constexpr char16_t kAddressQuery[] =
    u"SELECT listname || suffix || '@' || domain AS address FROM ls_settings, "
    u"(SELECT '' AS suffix UNION SELECT mbxname FROM ls_mailbox)";

}  // namespace listroute
