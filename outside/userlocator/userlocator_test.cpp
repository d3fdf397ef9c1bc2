// Look-ups in the suite's own list of users.
#include "outside/userlocator/userlocator.h"

#include <gtest/gtest.h>

#include "outside/linkspec/linkspec.h"
#include "platform/system/file.h"
#include "platform/system/sqlite.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

// Each test gets an installation of its own, with its own folder for the list.
class UserLookupTest : public testing::Test {
 protected:
  // Puts two known users into the list, replacing the table if there is one. The doubled quote is
  // SQL's way of writing the single one in o'neil. A test that doesn't call this works with the
  // list as the installation has it.
  void MakeUserList() {
    sqlite3* database = nullptr;
    sqlite3_open((installation_.folder() + "/userlist.mdb").c_str(), &database);
    sqlite::Execute(database,
                    "DROP TABLE IF EXISTS usertable; CREATE TABLE usertable (ID TEXT(40), mail TEXT(255));"
                    "INSERT INTO usertable VALUES ('1d', 'Ann@example.com'), ('2d', 'o''neil@example.com')");
    sqlite3_close(database);
  }

  // The database is not opened yet, so that tests can also try what happens before Open.
  com::Ptr<IORVELDB> Database(const char16_t* mode) {
    com::Ptr<IORVELDB> database;
    EXPECT_EQ(ORVELULGetObject(mode, IORVELDB::kId, database.OutVoid()), S_OK);
    return database;
  }
  std::u16string Connection() const {
    char16_t text[4096];
    EXPECT_TRUE(ULGetConStr(text::FromUtf8(installation_.folder()).c_str(), text, 4096));
    return text;
  }

  const testing_support::TestInstallation installation_;
};

TEST_F(UserLookupTest, FindsAddressesOfTheOwnList) {
  MakeUserList();
  const com::Ptr<IORVELDB> database = Database(u"ADO");
  const com::Ptr<IUserLookups> lookups = database.As<IUserLookups>();
  com::Ptr<IUserEntry> user;
  // Before Open the list has no path, which must be a failure and not "nobody".
  EXPECT_TRUE(FAILED(lookups->FindUser(kUserByAddress, u"ann@example.com", user.Out())));
  ASSERT_EQ(database->Open(0, Connection().c_str()), S_OK);

  // The cases show that upper and lower case don't matter for addresses and IDs, that quotes are
  // plain text, and that a null name finds nobody. Bob is a clean "nobody" even as a recipient,
  // because the list holds other addresses.
  const struct {
    LONG kind;
    const char16_t* name;
    const char16_t* id;  // null for nobody
  } cases[] = {
      {kUserByAddress, u"ann@EXAMPLE.com", u"1d"},
      {kUserByRecipient, u"o'neil@example.com", u"2d"},
      {kUserByRecipient, u"bob@example.com", nullptr},
      {kUserByAddress, u"' OR ''='", nullptr},
      {kUserByAddress, nullptr, nullptr},
      {kUserById, u"2D", u"2d"},
  };
  for (const auto& c : cases) {
    // The result is S_OK for nobody too. The same pointer serves all cases, since the call sets it
    // to null before it searches.
    EXPECT_EQ(lookups->FindUser(c.kind, c.name, user.Out()), S_OK);
    com::Bstr id;
    if (user) user->GetId(id.Out());
    // Gives the ID as it is stored: "2D" finds "2d". For nobody both sides are empty.
    EXPECT_EQ(id.view(), text::View(c.id));
    EXPECT_EQ(bool(user), c.id != nullptr);
  }
  // 5 is kUserByDistinguishedName, which the own list refuses as an invalid argument.
  EXPECT_TRUE(FAILED(lookups->FindUser(5, u"ann@example.com", user.Out())));
  EXPECT_EQ(database->Close(), S_OK);
  // Close has emptied the path, so the look-up fails as it did before Open.
  EXPECT_TRUE(FAILED(lookups->FindUser(kUserByAddress, u"ann@example.com", user.Out())));
}

TEST_F(UserLookupTest, OpensALockedListWhenTheLockHasEnded) {
  MakeUserList();
  sqlite3* holder = nullptr;
  sqlite3_open((installation_.folder() + "/userlist.mdb").c_str(), &holder);
  // Has to come before Open, which then meets a locked file, keeps the path and still returns
  // S_OK.
  sqlite::Execute(holder, "BEGIN EXCLUSIVE");
  const com::Ptr<IORVELDB> database = Database(u"ADO");
  EXPECT_EQ(database->Open(0, Connection().c_str()), S_OK);
  // The lock must be gone before the look-up, which is the call that really opens the file.
  sqlite::Execute(holder, "ROLLBACK");
  sqlite3_close(holder);
  com::Ptr<IUserEntry> user;
  EXPECT_EQ(database.As<IUserLookups>()->FindUser(kUserByAddress, u"ann@example.com", user.Out()), S_OK);
  EXPECT_TRUE(user);
}

// Walks the list through the enumerator and checks on the way what an entry of the own list can
// answer.
TEST_F(UserLookupTest, ListsTheOwnUsersWithAnAddressAndNoGroups) {
  MakeUserList();
  const com::Ptr<IORVELDB> database = Database(u"ADO");
  ASSERT_EQ(database->Open(0, Connection().c_str()), S_OK);
  const auto addresses = [&](LONG options, const char16_t* pattern) {
    com::Ptr<IUserEntryEnum> users, groups;
    EXPECT_EQ(database.As<IUserLookups>()->FindUsers(options, pattern, users.Out()), S_OK);
    std::u16string all;
    // Asks for one entry at a time; the call that finds none left returns S_FALSE and ends the
    // loop.
    for (com::Ptr<IUserEntry> user, group; users->Next(1, user.Out(), nullptr) == S_OK;) {
      com::Variant value;
      EXPECT_EQ(user->Open(), S_OK);
      EXPECT_EQ(user->GetProperty(u"cn", &value), kUserPropertyMissing);
      EXPECT_EQ(user->GetProperty(u"mail", &value), S_OK);
      EXPECT_EQ(user->GetAssociatedUOs(kGroupsOfUser, groups.Out()), S_OK);
      // The list of groups exists but is empty: none of the one requested is delivered, hence
      // S_FALSE.
      EXPECT_EQ(groups->Next(1, group.Out(), nullptr), S_FALSE);
      all += value.Text() + u" ";
    }
    return all;
  };
  // The blank pattern is trimmed to an empty one and lists both users, ordered by address. "'NEIL"
  // matches inside the address in any case. Groups alone give an empty list, still with S_OK.
  EXPECT_EQ(addresses(kFindUsers, u" "), u"Ann@example.com o'neil@example.com ");
  EXPECT_EQ(addresses(kFindUsers, u"'NEIL"), u"o'neil@example.com ");
  EXPECT_EQ(addresses(kFindGroups, u" "), u"");
}

// A caller may reject mail for an unknown recipient, so whatever keeps the answer from being known
// has to be a failure.
TEST_F(UserLookupTest, NeverTakesAFailureForNobody) {
  {
    // MakeUserList isn't called, so no row has an address. The look-up by recipient then fails,
    // while the one by address says S_OK and nobody.
    const com::Ptr<IORVELDB> empty = Database(u"ADO");
    ASSERT_EQ(empty->Open(0, Connection().c_str()), S_OK);
    com::Ptr<IUserEntry> user;
    EXPECT_TRUE(FAILED(empty.As<IUserLookups>()->FindUser(kUserByRecipient, u"ann@example.com", user.Out())));
    EXPECT_EQ(empty.As<IUserLookups>()->FindUser(kUserByAddress, u"ann@example.com", user.Out()), S_OK);
  }
  // The block above has ended, so its database no longer holds the file. A missing file, unlike a
  // locked one, makes Open itself fail.
  sys::DeleteFile(installation_.folder() + "/userlist.mdb");
  EXPECT_TRUE(FAILED(Database(u"ADO")->Open(0, Connection().c_str())));
  // For both directory modes Open succeeds here and the trouble shows only in the look-up, which
  // must not pass for "nobody".
  for (const char16_t* mode : {u"AD", u"ORVELADCACHE"}) {
    const com::Ptr<IORVELDB> database = Database(mode);
    EXPECT_EQ(database->Open(0, u"directoryserver=ad"), S_OK);
    com::Ptr<IUserEntry> user;
    EXPECT_TRUE(FAILED(database.As<IUserLookups>()->FindUser(kUserByAddress, u"ann@example.com", user.Out())));
  }
  void* object = nullptr;
  // The directory has no mode of this name, so no object is made.
  EXPECT_TRUE(FAILED(ORVELULGetObject(u"LDAP", IORVELDB::kId, &object)));
}

TEST_F(UserLookupTest, WritesAConnectionTextThatFits) {
  char16_t text[64] = u"before";
  // The text has 56 characters and needs one more place for the final null. A buffer of 56 is
  // therefore too small and keeps its old content, while 57 is just enough.
  EXPECT_FALSE(ULGetConStr(u"/opt/quillon", text, 56));
  EXPECT_EQ(std::u16string_view(text), u"before");
  EXPECT_TRUE(ULGetConStr(u"/opt/quillon", text, 57));
  EXPECT_EQ(std::u16string_view(text), u"DBPATH=/opt/quillon/userlist.mdb;PRODUCTDIR=/opt/quillon");
}

}  // namespace
