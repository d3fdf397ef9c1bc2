// Tests of how the tables of a logging database are created, checked and deleted.
#include "datalog/schema/schema_test.h"

#include <fstream>
#include <latch>
#include <thread>

#include "datalog/backend_file.h"
#include "datalog/schema/manage_backend_database.h"

namespace datalog {
namespace {

using testing::HasSubstr;
using testing::Not;

using Schema = BothKinds;
// Bool() yields false and then true, so each TEST_P here runs twice, as "File" and as "Server".
INSTANTIATE_TEST_SUITE_P(, Schema, testing::Bool(), NameOfKind);

TEST_P(Schema, EveryGroupIsCreatedCheckedAndDeleted) {
  // Stops at no failure, so that one run names every group that gave another answer than yes.
  const auto ask_all = [&](Operation operation) {
    for (const Group& group : Groups()) {
      EXPECT_EQ(Ask(operation, group.instance, group.database_id), "yes") << group.instance << "/" << group.database_id;
    }
  };
  // Every count opens a connection of its own, so it sees what has been committed and not what one
  // session holds.
  const auto count = [&](ado::Schema schema) { return Database()->OpenSchema(schema)->RecordCount(); };
  ask_all(kCreateTables);
  ask_all(kCheckSchema);
  ask_all(kCheckVersion);
  // The totals span all groups, so a table or procedure added to the catalogue for one kind
  // changes that kind's number alone.
  EXPECT_EQ(count(ado::Schema::kTables), is_server() ? 28 : 26);
  EXPECT_EQ(count(ado::Schema::kProcedures), is_server() ? 21 : 15);

  // The row shows that a second creation leaves existing tables alone: had they been dropped and
  // made again, the 7 would be gone.
  Database()->Execute(u"INSERT INTO log_in_att (id, attid) VALUES (7, 1)");
  EXPECT_EQ(Ask(kCreateTables, kMailInstance), "yes");
  EXPECT_EQ(Column(u"SELECT id AS x FROM log_in_att"), "7;");

  ask_all(kDeleteTables);
  // The table that is left holds the versions. Its rows outlive the deletion too: only the archive
  // is created again below, yet seven rows are read.
  EXPECT_EQ(count(ado::Schema::kTables), 1);
  EXPECT_EQ(count(ado::Schema::kProcedures), 0);
  EXPECT_EQ(Ask(kCreateTables, kArchiveInstance), "yes");
  EXPECT_EQ(Column(u"SELECT version AS x FROM orvel_datalog_db_version ORDER BY 1"), "0;0;0;0;0;0;8;");
  EXPECT_THAT(Logs(), Not(HasSubstr("failed")));
}

// Extra columns don't matter to the check, but the case of a name and the type behind it do.
TEST_P(Schema, TheCheckMindsNamesAndTypesOnly) {
  ASSERT_EQ(Ask(kCreateTables, kSmsInstance), "yes");
  // Each change builds on what the one before has left, so their order counts. The third gives the
  // name id to the INTEGER column note, so that the name is right and only the type is wrong. The
  // fourth brings the first column back under its own name, and the answer is yes again.
  const std::pair<const char*, const char*> changes[] = {
      {"ALTER TABLE tl_smsout ADD note INTEGER", "yes"},
      {"ALTER TABLE tl_smsout RENAME id TO \"Id\"", "no"},
      {"ALTER TABLE tl_smsout RENAME \"Id\" TO old; ALTER TABLE tl_smsout RENAME note TO id", "no"},
      {"ALTER TABLE tl_smsout DROP id; ALTER TABLE tl_smsout RENAME old TO id", "yes"},
      {"DROP TABLE tl_smsin", "no"},
  };
  for (const auto& [change, answer] : changes) {
    Database()->ExecuteNative(change);
    EXPECT_EQ(Ask(kCheckSchema, kSmsInstance), answer) << change;
  }
  EXPECT_THAT(Logs(), testing::AllOf(HasSubstr("Failed to find [id]"), HasSubstr("CheckT_SMSOUT function failed.")));
  // With tl_smsin gone, creation still answers yes but makes nothing, so it can't be used to
  // repair a group.
  EXPECT_EQ(Ask(kCreateTables, kSmsInstance), "yes");
  EXPECT_EQ(Ask(kCheckSchema, kSmsInstance), "no") << "one table stands for its group";

  ASSERT_EQ(Ask(kCreateTables, kArchiveInstance), "yes");
  // The archive's check covers more than tables: a missing view on the server or a missing
  // procedure in the file is enough for a no.
  Database()->Execute(is_server() ? u"DROP VIEW \"MessagesView\"" : u"DROP PROCEDURE [MessagesSelectAll]");
  EXPECT_EQ(Ask(kCheckSchema, kArchiveInstance), "no");
}

TEST_P(Schema, ACreationThatIsCutOffLeavesNothingBehind) {
  ASSERT_EQ(Ask(kCreateTables, kSmsInstance), "yes");
  // Tables and indexes share one set of names, so the later CREATE TABLE for log_as_neutral must
  // fail. The index needs a table to stand on, which is why the SMS group is made first.
  Database()->ExecuteNative("CREATE INDEX log_as_neutral ON tl_smsin (id)");  // takes the last table's name
  EXPECT_EQ(Ask(kCreateTables, kMailInstance), "failed");
  EXPECT_THAT(Logs(), HasSubstr("CreateT_LOG_AS_NEUTRAL function failed."));
  // log_in belongs to the same group and is gone as well, so the failure has undone the whole
  // change and not just its last statement.
  EXPECT_TRUE(Database()->OpenSchema(ado::Schema::kTables, u"log_in")->Eof());

  Database()->ExecuteNative("DROP INDEX log_as_neutral");
  // Had some tables stayed behind, the group could be taken for present and the check would miss
  // the others.
  EXPECT_EQ(Ask(kCreateTables, kMailInstance), "yes");
  EXPECT_EQ(Ask(kCheckSchema, kMailInstance), "yes");
}

TEST_P(Schema, InstallationsThatStartAtOneMomentCreateEachGroupOnce) {
  constexpr LONG kInstances[] = {kMailInstance, kArchiveInstance, kMailInstance, kArchiveInstance, kMailInstance};
  if (is_server()) {
    // This holds for sessions that are opened from now on. At this level a transaction goes on
    // seeing the database as its first query found it, so a look-up made before the wait for
    // another installation would miss the tables which that one has just made.
    Database()->ExecuteNative("ALTER DATABASE records SET default_transaction_isolation = 'repeatable read'");
  } else {
    // The file is made beforehand, so the threads compete for the schema and not for the file.
    ASSERT_TRUE(CreateBackendFile(CDatalogLogContext(), backend_.path));
  }
  std::latch start(std::size(kInstances));
  std::atomic<int> creations = 0;
  std::vector<std::jthread> installations;
  for (const LONG instance : kInstances) {
    installations.emplace_back([&, instance] {
      CDatalogLogContext log;
      // An ASSERT would return from the lambda before the latch is reached, and the other threads
      // would wait for this one forever.
      EXPECT_TRUE(log.ReadSettings(ini_.c_str(), u"datalogmanage", instance, 1));
      const CManageBackendDatabase schema(log, ReadTimeouts(log));
      // Settings are read and the object is built before this point, so that only the creations
      // run against each other.
      start.arrive_and_wait();
      const Creation creation = schema.CreateTables(1, backend_);
      EXPECT_NE(creation, Creation::kFailed);
      creations += creation == Creation::kCreated;
      EXPECT_TRUE(schema.CheckSchema(1, backend_));
    });
  }
  // Joins all threads, which must have ended before their count is read.
  installations.clear();
  // Five threads share two groups: one thread for each creates it, and the other three must find
  // it there without failing.
  EXPECT_EQ(creations, 2) << Logs();
  EXPECT_EQ(Column(u"SELECT version AS x FROM orvel_datalog_db_version ORDER BY 1"), "0;8;");
}

TEST_P(Schema, WhatCannotBeReadIsNeitherOldNorEmpty) {
  ASSERT_EQ(Ask(kCreateTables, kArchiveInstance), "yes");
  // The version table is still there but can't be read, which must not pass for version 0.
  Database()->ExecuteNative("ALTER TABLE orvel_datalog_db_version RENAME version TO other");
  EXPECT_EQ(Ask(kCheckVersion, kArchiveInstance), "failed");
  EXPECT_EQ(Ask(kUpgradeDatabase, kArchiveInstance), "failed");
  EXPECT_THAT(Logs(), Not(HasSubstr("Upgrade_")));

  if (is_server()) {
    backend_.password = u"a wrong secret";
  } else {
    // Opening the stream empties the file first, so that nothing of the database is left.
    std::ofstream(text::ToUtf8(backend_.path)) << std::string(8192, 'x');
  }
  for (const Operation operation : {kCheckVersion, kCreateTables, kDeleteTables, kUpgradeDatabase}) {
    EXPECT_EQ(Ask(operation, kMailInstance), "failed");
  }
  // Here the check has no third answer: it succeeds as a call and says no.
  EXPECT_EQ(Ask(kCheckSchema, kMailInstance), "no");
  EXPECT_THAT(Logs(), testing::AllOf(HasSubstr("General exception in CreateTables."), Not(HasSubstr("secret"))));
}

TEST_F(LoggingDatabase, OnlyCreateTablesMakesAMissingFile) {
  for (const Operation operation : {kCheckVersion, kCheckSchema, kUpgradeDatabase}) {
    EXPECT_EQ(Ask(operation, kMailInstance), "failed");
  }
  // Nothing to delete counts as success, and it must not make the file either.
  EXPECT_EQ(Ask(kDeleteTables, kMailInstance), "yes");
  EXPECT_FALSE(sys::FileExists(text::ToUtf8(backend_.path)));

  ASSERT_TRUE(CreateBackendFile(CDatalogLogContext(), backend_.path));
  // A file without tables reads as version 0. That is current for the mail group, but not for the
  // archive, which is at 8.
  EXPECT_EQ(Ask(kCheckVersion, kMailInstance), "yes");
  EXPECT_EQ(Ask(kCheckVersion, kArchiveInstance), "no");
  EXPECT_EQ(Ask(kUpgradeDatabase, kArchiveInstance), "failed");
  EXPECT_THAT(Logs(), HasSubstr("T_VERSION_INFO table not found."));
}

// All cases go to one object, so their order counts: a refused Initialize leaves it open for the
// next, the first that succeeds closes it, and the same arguments are then refused.
TEST_F(LoggingDatabase, TheSchemaClassRefusesBadArguments) {
  const struct {
    const char16_t* ini;
    LONG instance, database_id, kind;
    const char16_t* user;
    HRESULT result;
    const char* text;
  } cases[] = {
      {nullptr, 1, 1, 0, u"", E_POINTER, "RegistryKey pointer is null"},
      {ini_.c_str(), 1, 4, 0, u"", E_FAIL, ""},
      {ini_.c_str(), 5, 1, 0, u"", E_INVALIDARG, "Datalog Instance value not valid."},
      {ini_.c_str(), 1, 1, 2, u"", E_FAIL, ""},
      {ini_.c_str(), 1, 1, 0, nullptr, E_POINTER, "User pointer is null"},
      {u"/no.ini", 1, 1, 0, u"", E_FAIL, "Cannot access settings from registry. [/no.ini]"},
      {ini_.c_str(), 61, 1, 1, u"", S_OK, ""},
      {ini_.c_str(), 61, 1, 1, u"", E_FAIL, "Initialize method already called on this instance of the object."},
  };
  const auto manager = NewDatalogManageDB().As<IDatalogManageDB>();
  LONG answer = 0;
  EXPECT_EQ(manager->CreateTables(&answer), E_FAIL);
  EXPECT_THAT(ErrorText(), HasSubstr("not yet initialized"));
  for (const auto& c : cases) {
    EXPECT_EQ(manager->Initialize(c.ini, c.instance, c.database_id, c.kind, u"", u"", u"", c.user, u"", &answer),
              c.result);
    // Reading the text also clears it, so no case sees what an earlier one left. An empty text
    // means that the method set no description.
    EXPECT_EQ(ErrorText(), c.text);
  }
  // The object is initialized by now, so it is the null pointer that is refused.
  EXPECT_EQ(manager->CheckSchema(nullptr), E_POINTER);
}

}  // namespace
}  // namespace datalog
