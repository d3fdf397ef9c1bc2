#include "datalog/schema/archive/upgrades.h"

#include <algorithm>

#include "datalog/schema/archive/queries.h"
#include "datalog/schema/archive/threads.h"
#include "datalog/schema/tables.h"

namespace datalog::archive {
namespace {

constexpr LONG kOldestVersion = -1;

bool RenewQueries(const SchemaConnection& database, const Group&) {
  return database.Expect(DeleteArchiverQueries(database), u"DeleteArchiverQueries failed.") &&
         database.Expect(CreateArchiverQueries(database), u"CreateArchiverQueries failed.");
}

// The messages that are there get what the trigger gives new ones.
bool IntroduceThreads(const SchemaConnection& database, const Group& group) {
  const Table& queue = *std::ranges::find(group.tables, kThreadQueue, &Table::name);
  const auto execute = [&](const char* statement, int number) {
    return database.Expect(database.ExecuteNative(text::Format(statement, ThreadIdOf("thread_index"))),
                           u"DATALOG_ARCHIVER_UPGRADE_V5_SQL_%d failed.", number);
  };
  return (database.TableFound(queue.name) || CreateTable(database, queue)) && CreateThreadTrigger(database) &&
         RenewQueries(database, group) &&
         execute("INSERT INTO maintenance_threads SELECT DISTINCT %s FROM arc WHERE thread_id IS NULL", 1) &&
         execute("UPDATE arc SET thread_id = %s WHERE thread_id IS NULL", 2);
}

// Its messages stay one thread: the number is drawn once.
bool RenumberThreadZero(const SchemaConnection& database, const Group&) {
  constexpr char kStatement[] =
      "UPDATE arc SET thread_id = (SELECT 1 + floor(random() * 2147483646)) WHERE thread_id = 0";
  return database.Expect(database.ExecuteNative(kStatement), u"DATALOG_ARCHIVER_UPGRADE_V6_SQL_2 failed.");
}

struct Step {
  LONG version;
  bool (*change)(const SchemaConnection& database, const Group& group);
  bool changes_files;
};
constexpr Step kSteps[] = {
    {4, RenewQueries, true},  {5, IntroduceThreads, false}, {6, RenumberThreadZero, false},
    {7, RenewQueries, false}, {8, RenewQueries, true},
};

bool Take(const Step& step, const SchemaConnection& database, const Group& group) {
  try {
    const std::unique_ptr<ado::Transaction> change = database.BeginChange();
    if (!database.Expect(database.TableFound(VersionTable().name), u"T_VERSION_INFO table not found.")) return false;
    if (database.ReadVersion(group.identity) >= step.version) return true;  // another installation was faster
    if ((database.is_server() || step.changes_files) && !step.change(database, group)) return false;
    if (!database.Expect(database.WriteVersion(group.identity, step.version),
                         u"Failed to write version information.")) {
      return false;
    }
    change->Commit();
    return true;
  } catch (const _com_error& error) {
    database.log().LogComError(error);
    return false;
  }
}

}  // namespace

bool Upgrade(const SchemaConnection& database, const Group& group, LONG stored_version) {
  for (const Step& step : kSteps) {
    if (stored_version < kOldestVersion || stored_version >= step.version) continue;
    const std::u16string name = text::Format(u"Upgrade_ORVEL_DATALOG_DB_ID_ARCHIVER_V%d", step.version);
    database.log().Info(u"%s called...", name);
    if (!database.Expect(Take(step, database, group), u"%s failed.", name)) return false;
    database.log().Info(u"%s ok.", name);
  }
  return true;
}

}  // namespace datalog::archive
