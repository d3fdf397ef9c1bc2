/*
 * Gives the console's code one shared connection to the configuration database, for queries,
 * statements and changes. Whoever needs it gets it from ConfigConnection, which throws while none
 * is set. A change waits for other writers, runs in a transaction, and triggers the refresh only
 * after the commit.
 */
#include "console/common/config_database.h"

#include <algorithm>

#include "console/common/settings.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/text/address.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

// When somebody else is writing, a worker does the waiting, so that the windows are drawn meanwhile.
void AwaitOtherWriters() {
  if (IsConfigBusy()) ui::Loop::Await([] { const ado::Transaction in_time(ConfigConnection()); });
}

}  // namespace

com::Ptr<_Connection> g_spConfigConnection;

const com::Ptr<_Connection>& ConfigConnection() {
  if (!g_spConfigConnection) throw _com_error(ado::kInvalidConnection, u"The configuration database is not open.");
  return g_spConfigConnection;
}

bool IsConfigBusy() {
  try {
    const std::string path = sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase);
    // A trial on a connection of its own, dropped without a commit. Only a LockedError means busy;
    // other errors reach the caller.
    const ado::Transaction at_once(ado::OpenFile(path, {.command_timeout = {}}));
    return false;
  } catch (const ado::LockedError&) {
    return true;
  }
}

com::Ptr<_Recordset> OpenConfig(std::u16string_view query, ado::Lock lock) {
  com::Ptr<_Recordset> records = ado::NewRecordset();
  records->Open(query, ConfigConnection(), lock);
  return records;
}

com::Ptr<_Recordset> ExecuteConfig(std::u16string_view statement, const std::vector<com::Variant>& values) {
  return ado::NewCommand(ConfigConnection(), statement)->Execute(values);
}

// The real ones come first: what asks for a domain proposes the first.
std::vector<std::u16string> ReadLocalDomains() {
  std::vector<std::u16string> domains;
  for (const auto rows = OpenConfig(u"SELECT entry FROM domain_list"); !rows->Eof(); rows->MoveNext())
    if (const text::Domain domain(rows->Field(u"entry").Text()); !domain.empty()) domains.push_back(domain.text());
  // Stable, so the others keep their order: localhost, b, a becomes b, a, localhost.
  std::ranges::stable_partition(domains, [](const auto& domain) { return domain != u"localhost"; });
  return domains;
}

void ChangeConfig(const std::function<void()>& change) {
  AwaitOtherWriters();
  ado::Transaction transaction(ConfigConnection());
  // If this throws, neither the commit nor the refresh is reached.
  change();
  transaction.Commit();
  g_consoleSettings.m_refreshTrigger.triggerGlobalRefresh();
}

}  // namespace console
