// Several installations that keep their records in one database on a server.
#include <gmock/gmock.h>

#include "platform/testing/child.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace suite_testing {
namespace {

using testing_support::DatabaseServer;

// Starts two installations at once on one empty database and checks that they agree on its tables
// and that no mail is recorded twice or lost. Each runs in a child process, delivers its mails to
// a recipient of its own and waits until their rows have arrived. The parent then counts tables
// and rows over a connection of its own.
constexpr LONG kMails = 60;  // more than one batch of a transfer

// `rows` is whatever may follow FROM: a table, a table with a WHERE clause, or a subquery in
// parentheses with its alias.
LONG Count(const DatabaseServer& server, const std::u16string& rows) {
  const com::Ptr<_Connection> database = ado::NewConnection({.command_timeout = std::chrono::minutes(1)});
  database->Open(server.ConnectionString());
  return database->Execute(u"SELECT COUNT(*) AS n FROM " + rows)->Field(u"n").Number();
}

// In a process of its own, as a process has one installation.
bool ServeMailFor(const std::string& recipient, const DatabaseServer& server) {
  ServedSuite suite;
  suite.KeepRecordsOn(server);
  ServedSuite::Key(u"Datalog\\1").SetNumber(u"Interval", 1);
  suite.Start();
  for (LONG mail = 0; mail < kMails; ++mail) suite.Deliver({.to = recipient, .subject = std::to_string(mail)});

  EXPECT_TRUE(ServedSuite::Within([&] {
    // Asked first, because a query on log_in fails while the table does not exist yet; && skips
    // the second count until then.
    return Count(server, u"pg_tables WHERE tablename = 'log_in'") == 1 &&
           Count(server, text::Format(u"log_in WHERE mto = '%S'", recipient)) >= kMails;
  }));
  suite.Stop();
  EXPECT_THAT(testing_support::FilesIn(sys::LogFolder(), "datalogmanage*"),
              testing::Each(testing::Not(testing::HasSubstr("failed"))));
  // Failures noted in a child stay in its own memory, so the result has to go to the parent as the
  // return value.
  return !testing::Test::HasFailure();
}

TEST(SharedDatabaseTest, TwoInstallationsStartAtOneMomentOnAnEmptyOne) {
  const DatabaseServer server;
  testing_support::Child first([&] { return ServeMailFor("ann@localhost", server); });
  testing_support::Child second([&] { return ServeMailFor("bob@localhost", server); });
  EXPECT_TRUE(first.Succeeds());
  EXPECT_TRUE(second.Succeeds());

  EXPECT_EQ(Count(server, u"pg_tables WHERE schemaname = 'public'"), 13);
  EXPECT_EQ(Count(server, u"orvel_datalog_db_version"), 3);
  EXPECT_EQ(Count(server, u"log_in"), 2 * kMails);
  // Both counts have to be 120. One row written twice and another lost would still give 120 rows,
  // but only 119 different pairs.
  EXPECT_EQ(Count(server, u"(SELECT DISTINCT mto, full_subject FROM log_in) AS mails"), 2 * kMails);
}

}  // namespace
}  // namespace suite_testing
