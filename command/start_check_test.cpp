// Tests of what the service tells about its filters when it starts.
#include "command/start_check.h"

#include <gmock/gmock.h>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/testing/installation.h"

namespace {

using namespace testing;

// The fixture is built anew for each test, and the installation with it, so a test may damage,
// delete or rename files there without a thought for the next one.
class StartCheckTest : public Test {
 protected:
  // The journal refers to the local list, which works because the checks call it only while they
  // run.
  std::vector<std::string> Told(void (*check)(const smtp::Journal&)) {
    std::vector<std::string> lines;
    check([&](std::string_view line) { lines.emplace_back(line); });
    return lines;
  }
  std::string Path(const std::string& name) const { return sys::JoinPath(installation_.folder(), name); }
  // ASSERT_EQ leaves only this function, not the test, and needs it to return void.
  static void Execute(const std::string& path, const std::string& sql) {
    sqlite3* database = nullptr;
    ASSERT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
    sqlite::Execute(database, sql);
    sqlite3_close(database);
  }

  const testing_support::TestInstallation installation_;
};

// The filter whose settings stand there would be off.
TEST_F(StartCheckTest, FindsOneTornPageOfTheConfiguration) {
  EXPECT_EQ(FindDamagedConfiguration(), "");
  const std::string file = Path("config.mdb");
  const std::string whole = sys::ReadWholeFile(file).value();
  // The header and all but the last 4096 bytes stay as they were, so it takes a look through the
  // whole file to notice.
  ASSERT_TRUE(sys::ReplaceFile(file, std::string(whole).replace(whole.size() - 4096, 4096, 4096, '\xFF')));
  EXPECT_THAT(FindDamagedConfiguration(), StartsWith(file + " is damaged."));
}

TEST_F(StartCheckTest, NamesFiltersThatCannotBeLoaded) {
  EXPECT_THAT(Told(TellOfMissingFilters), IsEmpty());
  // The call before has tried the libraries in a child process. Had it loaded them into this one,
  // hdrcheck.so might still be found after its deletion.
  ASSERT_TRUE(sys::DeleteFile(Path("hdrcheck.so")));
  EXPECT_THAT(Told(TellOfMissingFilters), ElementsAre(AllOf(HasSubstr("The filter hdrcheck does not work"),
                                                            HasSubstr("hdrcheck.so: cannot open shared object file"))));
}

TEST_F(StartCheckTest, SetsADamagedGreylistingDatabaseAside) {
  const std::string store = Path("Data/greylisting.db"), aside = store + ".damaged";
  const auto check = [&] { return Told(SetDamagedGreylistingAside); };
  EXPECT_THAT(check(), IsEmpty());
  // 9999 rows with 40 digits each make a file of several hundred kilobytes, far more than the
  // 12288 bytes that the damage below reaches.
  Execute(store,
          "CREATE TABLE a AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9999) "
          "SELECT i, hex(zeroblob(20)) FROM n");
  // A whole database must stay where it is.
  EXPECT_THAT(check(), IsEmpty());

  const std::string whole = sys::ReadWholeFile(store).value();
  // Three kinds of damage: bytes 8192 to 12287 are overwritten behind a good header; the first
  // byte is wrong, so that SQLite sees no database at all; and the file ends after 8192 bytes,
  // much shorter than its header says.
  for (const std::string& damaged :
       {std::string(whole).replace(8192, 4096, 4096, '\xFF'), "?" + whole.substr(1), whole.substr(0, 8192)}) {
    // The round before has renamed the store, so this also puts a file back in its place.
    ASSERT_TRUE(sys::ReplaceFile(store, damaged));
    EXPECT_THAT(check(), ElementsAre(AllOf(StartsWith(store + " is damaged."), EndsWith("greylisting begins anew."))));
    EXPECT_FALSE(sys::FileExists(store));
    // Holds the bytes of this round, which shows that the file set aside in the round before has
    // been replaced.
    EXPECT_EQ(sys::ReadWholeFile(aside), damaged);
  }

  // The setting now leads to a file that is no database. Its name is not greylisting.db, so it
  // must be neither reported nor renamed.
  Execute(Path("config.mdb"), "UPDATE GREYLISTING SET greylist_db = '" + Path("registrykey.ini") + "'");
  EXPECT_THAT(check(), IsEmpty());
  EXPECT_TRUE(sys::FileExists(Path("registrykey.ini")));
}

TEST_F(StartCheckTest, SaysWhatDoesNotWorkWithoutTheLearntAddresses) {
  EXPECT_THAT(Told(TellOfMissingLearntAddresses), IsEmpty());
  // SQLite itself takes an empty file for a new, empty database, so this case would slip through a
  // plain opening; it has to be told like the file with foreign text.
  for (const char* const damaged : {"no database", ""}) {
    ASSERT_TRUE(sys::ReplaceFile(Path("autoallow.mdb"), damaged));
    EXPECT_THAT(Told(TellOfMissingLearntAddresses), ElementsAre(HasSubstr("autoallow.mdb")));
  }
  ASSERT_TRUE(sys::DeleteFile(Path("autoallow.mdb")));
  EXPECT_THAT(Told(TellOfMissingLearntAddresses),
              ElementsAre(StartsWith("Greylisting and the learnt addresses do not work: ")));
}

TEST_F(StartCheckTest, NamesMistakesInTheAdministratorsScoringRules) {
  EXPECT_THAT(Told(TellOfScoringFaults), IsEmpty());
  // The bracket before "cheap" is never closed, and it stands in the second line, which is the
  // line that the message must name.
  ASSERT_TRUE(sys::ReplaceFile(Path("spamscore/own.rules"), "own-1\nWATCHES 90 text (cheap\n"));
  // A host name stands beside the address in blocked_ip_list; the refusal is to quote the value as
  // a whole.
  Execute(Path("config.mdb"),
          "REPLACE INTO antispam2_spamscore VALUES ('custom_rules_list', 'spamscore/own.rules'), "
          "('blocked_ip_list', '192.0.2.7, mail.example.com')");
  EXPECT_THAT(Told(TellOfScoringFaults),
              ElementsAre(HasSubstr("blocked_ip_list cannot have the value 192.0.2.7, mail.example.com"),
                          AllOf(StartsWith("No mail is scored"), HasSubstr("own.rules, line 2: missing )"))));
  // Both mistakes are still there, but with the filter off nobody needs to hear of them.
  Execute(Path("config.mdb"), "UPDATE edt SET spamscore = 0");
  EXPECT_THAT(Told(TellOfScoringFaults), IsEmpty());
}

TEST_F(StartCheckTest, NamesATypingErrorInTheUserMode) {
  EXPECT_THAT(Told(TellOfUnknownUserMode), IsEmpty());
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  config.SetText(u"UserMode", u"LDAP");
  EXPECT_THAT(Told(TellOfUnknownUserMode), ElementsAre(HasSubstr("UserMode is \"LDAP\"")));
}

TEST_F(StartCheckTest, NamesATypingErrorInTheTags) {
  EXPECT_THAT(Told(TellOfUnreadableTags), IsEmpty());
  const std::string path = Path("Data/tags.xml");
  ASSERT_TRUE(sys::ReplaceFile(path, "<TAGS>\n<a></TAGS>"));
  EXPECT_THAT(Told(TellOfUnreadableTags), ElementsAre(AllOf(StartsWith(path), HasSubstr("line 2: "))));
  // The registry still names the file, so a missing one is told as well; only an empty setting is
  // passed over.
  ASSERT_TRUE(sys::DeleteFile(path));
  EXPECT_THAT(Told(TellOfUnreadableTags), ElementsAre(StartsWith(path)));
}

}  // namespace
