// Picking users and groups, from the own list and from a real directory.
#include "console/addrbook/address_book.h"

#include <gmock/gmock.h>

#include "outside/linkspec/linkspec.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "platform/ui/testing/resource_flaws.h"
#include "platform/ui/testing/scripted_host.h"
#include "platform/ui/user.h"

namespace {

namespace user = ui::user;
using Book = COrvelAddrBook;
using testing_support::DirectoryServer;

// Runs the real pickers against an installation made for the test, with a scripted host in place
// of a person. Dialogs and boxes are announced to the host before the call that opens them, and
// the script given with a dialog acts on its controls.
class AddressBookTest : public testing::Test {
 protected:
  com::Ptr<_Connection> Connect(const std::string& file) const {
    const com::Ptr<_Connection> connection = ado::OpenFile(installation_.folder() + "/" + file);
    return connection;
  }

  // As a filter finds it.
  std::u16string PropertyById(const char16_t* mode, const std::u16string& id, const char16_t* property) const {
    // Opens the user database anew instead of asking the picker, so that an identifier is checked
    // against what has really been stored.
    char16_t connection[1000];
    ULGetConStr(text::FromUtf8(installation_.folder()).c_str(), connection, std::size(connection));
    com::Ptr<IORVELDB> database;
    com::Check(ORVELULGetObject(mode, IORVELDB::kId, database.OutVoid()));
    com::Check(database->Open(0, connection));
    com::Ptr<IUserEntry> entry;
    com::Check(database.As<IUserLookups>()->FindUser(kUserById, id.c_str(), entry.Out()));
    com::Variant value;
    if (entry) entry->GetProperty(property, value.Out());
    return value.Text();
  }

  void ExpectNewUser(const std::u16string& address) {
    // The address is captured by value, since the script runs when the dialog opens and this
    // method has returned by then.
    host_.ExpectDialog(10022, [=](ui::Dialog& dialog) {
      user::Type(dialog.Edit(216), address);
      user::Key(dialog, ui::KeyCode::kEnter);
    });
  }

  // Declared first and therefore destroyed last: the book and its open database go before the
  // installation they belong to.
  testing_support::TestInstallation installation_;
  ui::ScriptedHost host_;
  Book book_;
};

// Two users are expected at the end although bob is added twice, by the double click and again
// with OK, and o'neil is entered in two spellings.
TEST_F(AddressBookTest, ANewUserIsStoredOnceAndCanBePickedBesideEarlierOnes) {
  Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('b', 'bob@localhost')");
  ASSERT_TRUE(book_.Initialize(Book::kUsers | Book::kSeveral, u"ado"));
  host_.ExpectDialog(2000, [&](ui::Dialog& picker) {
    user::DoubleClick(picker.Rows(2000), 0);
    // With bob chosen but nothing selected in the upper list, OK has to leave the picker open,
    // because it goes by that selection.
    user::Select(picker.Rows(2000), {});
    user::Click(picker.Button(ui::kOk));
    ASSERT_TRUE(picker.is_open());
    ExpectNewUser(u"  o'neil@localhost ");
    user::Click(picker.Button(2004));
    ExpectNewUser(u"O'Neil@localhost");
    // The second spelling is found in the list by its key, so the box with text 1 appears and no
    // row is added.
    host_.ExpectBox(1);
    user::Click(picker.Button(2004));
    user::Key(picker.Rows(2000), ui::KeyCode::kSelectAll);
    user::Click(picker.Button(ui::kOk));
  });
  ASSERT_TRUE(book_.Launch());
  // For the own list this leaves the picked entries alone, and the getters below rely on that.
  book_.Uninitialize();
  ASSERT_EQ(book_.GetNumEntries(), 2u);
  EXPECT_EQ(book_.GetID(0), u"b");
  EXPECT_EQ(book_.GetDisplay(1), u"o'neil@localhost");
  // The white space is gone and the quote has come through the database unharmed.
  EXPECT_EQ(PropertyById(u"ADO", *book_.GetID(1), u"mail"), u"o'neil@localhost");
  EXPECT_FALSE(book_.GetSecurityUser(0));
}

TEST_F(AddressBookTest, NobodyIsStoredByACancelledPickerOrWithoutConsent) {
  ASSERT_TRUE(book_.Initialize(Book::kUsers, u"ADO"));
  bool agrees = false;
  book_.AskBeforeNewUsers([&](const auto&) { return agrees; });
  for (const int button : {int(ui::kCancel), int(ui::kOk)}) {
    host_.ExpectDialog(2000, [&, button](ui::Dialog& picker) {
      ExpectNewUser(u"ann@bücher.example");
      user::Click(picker.Button(2004));
      user::Click(picker.Button(button));
      // A refused question leaves the picker open after OK. It is cancelled then, so Launch gives
      // false in both rounds.
      if (picker.is_open()) picker.EndDialog(ui::kCancel);
    });
    EXPECT_FALSE(book_.Launch());
  }
  EXPECT_TRUE(Connect("userlist.mdb")->Execute(u"SELECT * FROM usertable")->Eof());
}

TEST_F(AddressBookTest, OnlyAnAddressIsTaken) {
  // The quoted cases test the limits of the local part: three quotes are one quote within quotes
  // and pass, two quotes have nothing between them and fail. A star may only begin the local part,
  // and "a@b@c" fails because the domain after the first "@" holds another.
  const std::pair<const char16_t*, bool> kCases[] = {
      {u"a b@host", true},  {u"\"a b\"@x.org", true}, {u"*a@x.org", true}, {u"\"\"\"@x", true},
      {u"a*@x.org", false}, {u"\"a@x.org", false},    {u"\"\"@x", false},  {u"a@x y", false},
      {u"a@x.", false},     {u"a@.x", false},         {u"a@x..y", false},  {u"a@*.org", false},
      {u"ä@x.org", false},  {u"a@b@c", false},        {u"@x", false},      {u" ", false},
  };
  ASSERT_TRUE(book_.Initialize(Book::kUsers, u"ADO"));
  host_.ExpectDialog(2000, [&](ui::Dialog& picker) {
    for (const auto& [address, valid] : kCases) {
      host_.ExpectDialog(10022, [&](ui::Dialog& dialog) {
        // Only a refused address brings up the warning, and its dialog stays open until the script
        // cancels it below.
        if (!valid) host_.ExpectBox(2);
        user::Type(dialog.Edit(216), address);
        user::Click(dialog.Button(ui::kOk));
        EXPECT_EQ(dialog.is_open(), !valid) << text::ToUtf8(address);
        dialog.EndDialog(ui::kCancel);
      });
      user::Click(picker.Button(2004));
    }
    // Asks for two rows, but the picker was opened without kSeveral, so one entry is expected.
    user::Select(picker.Rows(2000), {0, 1});
    user::Click(picker.Button(ui::kOk));
  });
  EXPECT_TRUE(book_.Launch());
  EXPECT_EQ(book_.GetNumEntries(), 1u);
}

TEST_F(AddressBookTest, UsersAndGroupsOfTheDirectoryHaveTheIdentifiersThatTheFiltersKnow) {
  DirectoryServer directory({.entries = DirectoryServer::User("ann", "mail: ann@example.org\n") +
                                        DirectoryServer::User("bob") + DirectoryServer::Group("staff", {"ann"})});
  // Points the suite at the test directory; this has to happen before Initialize opens it.
  Connect("config.mdb")->Execute(directory.SettingsStatement());
  const auto pick = [&](Book& book, const char16_t* pattern) {
    host_.ExpectDialog(20001, [=](ui::Dialog& picker) {
      // The picker searches as soon as it opens, so ann, bob and staff are there before a pattern
      // is typed.
      EXPECT_GE(picker.Rows(12).size(), 3u);
      user::Type(picker.Edit(10), pattern);
      user::Key(picker, ui::KeyCode::kEnter);
      // A search with a single hit selects it, which enables OK. Without a hit the click fails and
      // Escape closes the picker with nothing picked.
      if (!user::Click(picker.Button(ui::kOk))) user::Key(picker, ui::KeyCode::kEscape);
    });
    EXPECT_TRUE(book.Launch());
    return book.GetNumEntries();
  };
  ASSERT_TRUE(book_.Initialize(Book::kUsers | Book::kGroups, u"AD"));
  ASSERT_EQ(pick(book_, u"ann"), 1u);
  EXPECT_EQ(book_.GetDisplay(0), u"ann@example.org");
  EXPECT_EQ(book_.GetSAMAccount(0), u"ann");
  EXPECT_EQ(PropertyById(u"AD", *book_.GetID(0), u"mail"), u"ann@example.org");
  ASSERT_EQ(pick(book_, u"staff"), 1u);
  // The group has no mail address, so its name is shown instead.
  EXPECT_EQ(book_.GetDisplay(0), u"staff");
  EXPECT_EQ(PropertyById(u"AD", *book_.GetID(0), u"cn"), u"staff");
  // Brackets in a pattern have to be taken as plain characters; read as part of a directory filter
  // they would find entries. The zero also shows that staff from the launch before is forgotten.
  EXPECT_EQ(pick(book_, u"*)(cn=*"), 0u);

  Book quarantine;
  ASSERT_TRUE(quarantine.Initialize(0, u"QUARANTINE"));
  ASSERT_EQ(pick(quarantine, u"bob"), 1u);
  // For the quarantine a user is known by the path and class below, and the identifier is left
  // out.
  EXPECT_FALSE(quarantine.GetID(0));
  EXPECT_EQ(quarantine.GetSecurityUser(0)->path, u"LDAP://uid=bob,dc=example,dc=org");
  EXPECT_EQ(quarantine.GetSecurityUser(0)->object_class, u"user");
}

TEST_F(AddressBookTest, WithoutADirectoryThePersonIsTold) {
  // "LDAP" is no source that Initialize knows. No picker is made, so Launch fails as well.
  EXPECT_FALSE(book_.Initialize(Book::kUsers, u"LDAP") || book_.Launch());
  // Succeeds without a directory, since the server is first missed by the search when the dialog
  // opens.
  ASSERT_TRUE(book_.Initialize(Book::kUsers, u"AD"));
  host_.ExpectDialog(20001, [](ui::Dialog& picker) {
    EXPECT_TRUE(picker.Label(13).visible());
    EXPECT_THAT(text::ToUtf8(picker.Label(13).text()), testing::HasSubstr("cannot be searched"));
    user::Key(picker, ui::KeyCode::kEscape);
  });
  EXPECT_TRUE(book_.Launch());
  EXPECT_EQ(book_.GetNumEntries(), 0u);
  EXPECT_THAT(ui::FindFlaws(ui::Resources::Of("addrbookres.dll")), testing::IsEmpty());
}

}  // namespace
