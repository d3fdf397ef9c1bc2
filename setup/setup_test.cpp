// Tests of making an installation and bringing it up to date.
#include "setup/setup.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/ado/collation.h"
#include "platform/com/activation.h"
#include "platform/com/interfaces.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using setup::Seed;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Runs setup against real folders, databases and a registry, and looks at what it leaves behind.
// Every test gets a TestInstallation of its own and a folder_ inside it, whose name has a space
// and an apostrophe, so paths have to survive both. A test of an update installs once, changes
// something through Key, Sql or sys::ReplaceFile as a user would, installs again and compares.
// Failure serves the tests in which the installation has to be refused.
class SetupTest : public testing::Test {
 protected:
  // All seeds of a version are given at once, as the program does.
  void Install(const std::vector<Seed>& seeds) { setup::Install(folder_, seeds); }

  // Returns an empty text when the installation succeeds, so a seed that is wrongly accepted fails
  // the HasSubstr of its test.
  std::string Failure(const std::vector<Seed>& seeds) {
    try {
      Install(seeds);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  }

  // Each row as "a|b".
  std::vector<std::string> Sql(const std::string& sql) {
    sqlite3* database = nullptr;
    // Without SQLITE_OPEN_CREATE, a database that setup failed to make is not made by looking for
    // it.
    sqlite3_open_v2(Database().c_str(), &database, SQLITE_OPEN_READWRITE, nullptr);
    ado::AddTextRules(database);
    std::vector<std::string> lines;
    {
      // The inner block ends the statement and its rows before sqlite3_close, which refuses to
      // close a connection that still has a statement.
      const sqlite::Statement statement(database, sql);
      sqlite::Rows rows(statement);
      while (rows.Next()) {
        // A NULL comes out as an empty text, so a row with 1 and NULL behind its name reads
        // dnsbl|1| in the expectations.
        std::string line(rows.Text(0));
        for (int i = 1; i < sqlite3_column_count(statement.handle()); ++i) line.append("|").append(rows.Text(i));
        lines.push_back(line);
      }
    }
    sqlite3_close(database);
    return lines;
  }

  sys::RegKey Key(std::u16string_view path) {
    sys::RegKey key;
    // EXPECT lets the test go on, so a key that is missing is reported here and returned closed.
    EXPECT_EQ(key.Open(sys::RegRoot::kLocalMachine, path), ERROR_SUCCESS);
    return key;
  }

  std::string Database() const { return sys::JoinPath(folder_, sys::kConfigDatabase); }

  // It has to stand before folder_, which is built from its path: members are initialized in the
  // order of their declaration.
  const testing_support::TestInstallation around_;
  const std::string folder_ = sys::JoinPath(around_.folder(), "it's new");
};

// Rules are replaced as long as the copies in core and updates are the same. That holds for sc1;
// sc2 is changed in core only and stays, and sc3 is missing and so is added.
TEST_F(SetupTest, BringsNewerScoringRulesAndLeavesWhatTheAdministratorOrAnUpdateChanged) {
  const auto path = [&](const std::string& name) { return sys::JoinPath(folder_, "spamscore/" + name); };
  const auto in_use = [&](const std::string& name) { return sys::ReadWholeFile(path("core/" + name)); };
  Install({{"spamscore/sc1.rules", "first"}, {"spamscore/sc2.rules", "first"}});
  sys::ReplaceFile(path("core/sc2.rules"), "changed");
  sys::ReplaceFile(path("own.rules"), "own");

  const std::string_view kNewer = "second";
  Install({{"spamscore/sc1.rules", kNewer}, {"spamscore/sc2.rules", kNewer}, {"spamscore/sc3.rules", kNewer}});
  EXPECT_EQ(in_use("sc1.rules"), kNewer);
  EXPECT_EQ(in_use("sc2.rules"), "changed");
  EXPECT_EQ(in_use("sc3.rules"), kNewer);
  EXPECT_EQ(sys::ReadWholeFile(path("own.rules")), "own");

  // The mere presence of this file means that rules were fetched. From then on sc1 keeps its
  // second text although its two copies are equal, while sc4, which is missing, still comes.
  sys::ReplaceFile(path("updates/.vanecontext"), "");
  Install({{"spamscore/sc1.rules", "third"}, {"spamscore/sc4.rules", "third"}});
  EXPECT_EQ(in_use("sc1.rules"), kNewer);
  EXPECT_EQ(in_use("sc4.rules"), "third");
}

TEST_F(SetupTest, MakesAnInstallationReadyToRun) {
  std::filesystem::create_directory(folder_);
  // Gives RegisterClasses a library to load. The Create at the end of the test shows that its
  // class was registered.
  std::filesystem::create_symlink(TEST_LIBRARY, sys::JoinPath(folder_, "activation_test_classes.so"));
  // These are the seeds of the build and not made-up ones, so one that Install refuses fails this
  // test.
  setup::Install(folder_, setup::AllSeeds());

  // Install has moved the process into folder_, so the folders asked for below are those of the
  // new installation.
  EXPECT_EQ(sys::InstallationFolder(), folder_);
  const std::string for_lists = sys::JoinPath(folder_, "listsvc/Incoming");
  for (const std::string& part : {sys::LogFolder(), sys::TempFolder(), sys::RunFolder(), for_lists}) {
    EXPECT_TRUE(sys::FolderExists(part)) << part;
  }
  EXPECT_THAT(sys::ReadWholeFile(sys::JoinPath(folder_, "registrykey.ini")).value_or(""),
              HasSubstr("usekey=SOFTWARE\\Orvel\\QL15"));
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15").Text(u"Path"), text::FromUtf8(folder_));
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15\\Config").Text(u"LogDir"), text::FromUtf8(sys::LogFolder()));
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15\\Config").Number(u"Debug"), 0u);
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15\\Config").Text(u"TEMPPATH"), text::FromUtf8(sys::TempFolder()));
  EXPECT_EQ(sys::RegKey().Open(sys::RegRoot::kClassesRoot, u".doc"), ERROR_SUCCESS);
  EXPECT_THAT(Sql("SELECT entry FROM DOMAIN_LIST"), ElementsAre("localhost"));
  EXPECT_TRUE(com::Create<IPersist>(sys::Guid("{11111111-0000-4000-8000-000000000001}")));
}

// Install is not called here: what is checked is the installation that every test starts with.
TEST_F(SetupTest, GivesEachTestAnInstallationWithItsOwnPaths) {
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15").Text(u"Path"), text::FromUtf8(around_.folder()));
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15\\Config").Text(u"LogDir"), text::FromUtf8(around_.folder() + "/log"));
}

// A sink is bound when the key of its engine holds a module. In has one, Out has an empty key and
// Data has no key at all, so at first only inboundsink is set.
TEST_F(SetupTest, BindsASinkOnceItsEngineHasAModule) {
  std::filesystem::create_directory(folder_);
  for (const auto& entry : std::filesystem::directory_iterator(around_.folder())) {
    if (entry.path().extension() == ".so") std::filesystem::create_symlink(entry, folder_ / entry.path().filename());
  }
  const std::string engines =
      "[SOFTWARE\\Orvel\\QL15\\Engines]\n1 = \"In\"\n2 = \"Out\"\n5 = \"Data\"\n"
      "[SOFTWARE\\Orvel\\QL15\\Engines\\Out]\n[SOFTWARE\\Orvel\\QL15\\Engines\\In]\na = \"20;a.dll\"\n";
  Install({{"engines.registry", engines}});
  const sys::RegKey events = Key(u"SOFTWARE\\Orvel\\QL15\\Smtp\\Events");
  EXPECT_EQ(events.Text(u"inboundsink"), u"{49A9D70A-885B-49BD-9A45-F04235B5B681}");
  EXPECT_EQ(events.Text(u"outsink"), std::nullopt);
  EXPECT_EQ(events.Text(u"smtpinbounddata"), std::nullopt);

  events.SetText(u"inboundsink", u"the user's");
  Key(u"SOFTWARE\\Orvel\\QL15\\Engines\\Out").SetText(u"a", u"20;a.dll");
  // No seeds are needed, as the sinks follow from what the registry holds by now. Out has got its
  // module and is bound, while the sink that the user set is kept.
  Install({});
  EXPECT_EQ(events.Text(u"inboundsink"), u"the user's");
  EXPECT_EQ(events.Text(u"outsink"), u"{71A661E5-CF45-4E4A-BA09-40351374D0C3}");
  EXPECT_EQ(events.Text(u"smtpinbounddata"), std::nullopt);
}

TEST_F(SetupTest, JoinsWhatFeaturesSayAboutOneTable) {
  Install({
      {"config.mdb/a.sql",
       "CREATE TABLE actions (name TEXT(20) COLLATE NOCASE PRIMARY KEY, action LONG);"
       "INSERT INTO actions VALUES ('spf', 32), ('dnsbl', 1);"
       "CREATE TABLE list (entry TEXT(9) COLLATE NOCASE); INSERT INTO list VALUES ('b'), ('a');"},
      {"config.mdb/b.sql",
       "CREATE TABLE Actions (Name TEXT(20) COLLATE NOCASE PRIMARY KEY, folder TEXT(99) COLLATE NOCASE, action LONG);"
       "INSERT INTO Actions (Name, folder) VALUES ('SPF', '{folder}/spf'), ('surbl', 'x');"
       "CREATE TABLE list (entry TEXT(9) COLLATE NOCASE); INSERT INTO list VALUES ('c');"},
      {"userlist.mdb/users.sql", "CREATE TABLE usertable (ID INTEGER PRIMARY KEY AUTOINCREMENT, x LONG);"},
  });
  // As folder_ has an apostrophe, this row also shows that {folder} can stand inside an SQL text
  // without ending it.
  EXPECT_THAT(Sql("SELECT name, action, folder FROM actions ORDER BY rowid"),
              ElementsAre("spf|32|" + folder_ + "/spf", "dnsbl|1|", "surbl||x"));
  EXPECT_THAT(Sql("SELECT entry FROM list ORDER BY rowid"), ElementsAre("b", "a", "c"));
  EXPECT_TRUE(sys::FileExists(sys::JoinPath(folder_, "userlist.mdb")));
}

TEST_F(SetupTest, AddsWhatIsMissingAndKeepsWhatTheUserChanged) {
  const Seed keys = {"a.registry", "[Product]\nName = \"first\"\nLevel = 1\n[Product\\Deleted]\n"};
  const Seed tables = {"config.mdb/a.sql",
                       "CREATE TABLE settings (id LONG PRIMARY KEY, level LONG);"
                       "INSERT INTO settings VALUES (1, 10), (2, 20);"
                       "CREATE TABLE list (ID INTEGER PRIMARY KEY AUTOINCREMENT, entry TEXT(9) COLLATE NOCASE);"
                       "INSERT INTO list (entry) VALUES ('a'), ('b');"};
  Install({keys, tables});
  // The seed calls the value Name: names in the registry are found whatever their case.
  Key(u"Product").SetText(u"name", u"the user's");
  Key(u"Product").SetNumber(u"Own", 5);
  Key(u"Product").DeleteValue(u"Level");
  sys::DeleteRegKey(sys::RegRoot::kLocalMachine, u"Product\\Deleted");
  // A NULL that the user set is not a missing value: the level of row 1 stays empty and does not
  // go back to 10.
  Sql("UPDATE settings SET level = NULL WHERE id = 1");
  Sql("DELETE FROM settings WHERE id = 2");
  Sql("DELETE FROM list WHERE entry = 'a'");
  Sql("ALTER TABLE list ADD COLUMN own LONG DEFAULT 7");

  const Seed newer = {
      "config.mdb/b.sql",
      "CREATE TABLE settings (id LONG PRIMARY KEY, added LONG NOT NULL DEFAULT 0);"
      "INSERT INTO settings VALUES (1, 100), (2, 200);"
      "CREATE TABLE list (entry TEXT(9) COLLATE NOCASE, note TEXT(9) COLLATE NOCASE);"
      "INSERT INTO list (entry) VALUES ('c');"
      "CREATE INDEX by_entry ON list (entry);"
      "CREATE TRIGGER noted AFTER INSERT ON list BEGIN UPDATE list SET note = 'new' WHERE ID = new.ID; END;"
      "CREATE TABLE other (x LONG); INSERT INTO other VALUES (1);"};
  // The second run finds everything in place and must add nothing; the table other, for one, would
  // otherwise have two rows.
  for (int run = 0; run < 2; ++run) {
    Install({keys, tables, newer});
    EXPECT_EQ(Key(u"Product").Text(u"Name"), u"the user's");
    EXPECT_EQ(Key(u"Product").Number(u"Own"), 5u);
    EXPECT_EQ(Key(u"Product").Number(u"Level"), 1u);
    EXPECT_TRUE(Key(u"Product\\Deleted").is_open());
    // Row 1 keeps its NULL and gets only the new column. Row 2 was deleted, so it returns with the
    // values of both files.
    EXPECT_THAT(Sql("SELECT id, level, added FROM settings ORDER BY id"), ElementsAre("1||100", "2|20|200"));
    // The rows of list are given without a key, so they come only together with a new table:
    // neither the deleted a nor the newer c appears. The user's own column stays.
    EXPECT_THAT(Sql("SELECT ID, entry, own, note FROM list"), ElementsAre("2|b|7|"));
    EXPECT_THAT(Sql("SELECT x FROM other"), ElementsAre("1"));
  }
  // The trigger came with the newer seed to a table that was there already, and it works for rows
  // added from now on.
  Sql("INSERT INTO list (entry) VALUES ('d')");
  EXPECT_THAT(Sql("SELECT entry, note FROM list"), ElementsAre("b|", "d|new"));
}

TEST_F(SetupTest, ChangesSettingsAllOrNone) {
  Install({{"a.registry", "[SOFTWARE\\Test]\nHost = \"old\"\nPort = 1\nOther = 2\n"}});
  const auto change = [](std::string_view settings) { return setup::ChangeSettings({"my.registry", settings}); };
  // The last line is no value, so the good line before it must not take effect either.
  EXPECT_THROW(change("[software\\test]\nhost = \"new\"\nport = many\n"), std::runtime_error);
  EXPECT_EQ(Key(u"SOFTWARE\\Test").Text(u"Host"), u"old");
  // Doubts do not stop a change: all three values are written, and the calls below build on that.
  EXPECT_THAT(change("[software\\test]\r\nhost = 1\r\nport = \"3\"\r\nHostt = 1\r\n"),
              ElementsAre(StartsWith("software\\test\\host was a text"),
                          StartsWith("software\\test\\port was a number"), StartsWith("software\\test\\Hostt is new")));
  constexpr std::string_view kMended = "[software\\test]\r\nhost = \"new\"\r\nport = 3\r\nHostt = 1\r\n";
  // This call turns both types back, which raises doubts once more, so its result is not looked
  // at. The next one finds every type as it should be and must have none.
  change(kMended);
  EXPECT_THAT(change(kMended), IsEmpty());
  EXPECT_EQ(Key(u"SOFTWARE\\Test").Text(u"Host"), u"new");
  EXPECT_EQ(Key(u"SOFTWARE\\Test").Number(u"Port"), 3u);
  EXPECT_EQ(Key(u"SOFTWARE\\Test").Number(u"Other"), 2u);
}

// Each case joins a good MailServer to one value that cannot be used, such as a NextHop without
// the colon of its scheme. The check comes after the values are written, so the empty MailServer
// at the end shows that they were taken back.
TEST_F(SetupTest, RefusesWhatTheMailServerCouldNotStartWith) {
  Install({{"a.registry", "[SOFTWARE\\Orvel\\QL15\\Smtp]\nMailServer = \"\"\n"}});
  for (const char* value : {"NextHop = \"smtp//mail.example.com\"", "Listen = \"25\"", "Connections = 0"}) {
    const std::string settings =
        "[SOFTWARE\\Orvel\\QL15\\Smtp]\nMailServer = \"smtp://mail.example.com\"\n" + std::string(value);
    EXPECT_THROW(setup::ChangeSettings({"my.registry", settings}), std::runtime_error) << value;
  }
  EXPECT_EQ(Key(u"SOFTWARE\\Orvel\\QL15\\Smtp").Text(u"MailServer"), u"");
}

// The neighbouring tests show the accepted forms: text columns with COLLATE NOCASE, and NOT NULL
// together with a DEFAULT. The value in e.registry is well formed and fails only because no key
// stands before it.
TEST_F(SetupTest, NamesTheSeedThatCannotBeUsed) {
  const struct {
    Seed seed;
    const char* failure;
  } cases[] = {
      {{"config.mdb/a.sql", "CREATE TABLE a (b LONG); CREATE TABEL c (d LONG);"}, "config.mdb/a.sql: near \"TABEL\""},
      {{"config.mdb/b.sql", "CREATE TABLE a (b TEXT(9));"}, "config.mdb/b.sql: a.b is text"},
      {{"config.mdb/c.sql", "CREATE TABLE a (b LONG NOT NULL);"}, "config.mdb/c.sql: a.b is NOT NULL"},
      {{"d.registry", "[Product]\nLevel = one\n"}, "d.registry: not a value: Level = one"},
      {{"e.registry", "Level = 1\n"}, "e.registry: not a value: Level = 1"},
  };
  for (const auto& c : cases) EXPECT_THAT(Failure({c.seed}), HasSubstr(c.failure));
  // The first case fails in its second statement, after a good one, and even then no half-made
  // database may be left.
  EXPECT_FALSE(sys::FileExists(Database()));
}

TEST_F(SetupTest, LeavesTheDatabaseAsItIsWhenAnUpdateFails) {
  const Seed first = {"config.mdb/a.sql", "CREATE TABLE a (id LONG PRIMARY KEY); INSERT INTO a VALUES (1);"};
  Install({first});
  const auto before = sys::ReadWholeFile(Database());
  {
    // The limit is the size that the database has now, so the 100000 bytes of the large row cannot
    // be stored and the update breaks off midway.
    const testing_support::FullDisk full(*sys::FileSize(Database()));
    const Seed large = {"config.mdb/b.sql", "CREATE TABLE b (data LONGBINARY); INSERT INTO b VALUES (zeroblob(1e5));"};
    EXPECT_THAT(Failure({first, large}), HasSubstr(Database()));
  }
  EXPECT_EQ(sys::ReadWholeFile(Database()), before);

  // Opening the stream empties the file first, so nothing of the database is left under the text.
  std::ofstream(Database()) << "This is no database, but a text that someone has put in its place.";
  EXPECT_THAT(Failure({first}), HasSubstr(Database() + ": file is not a database"));
}

}  // namespace
