// The pages of the administrator's address, the users, the robot, the perimeter servers, log rotation and the bindings.
#include <filesystem>
#include <thread>

#include "common/passwords/passwords.h"
#include "console/common/run_program.h"
#include "console/content/content_testing.h"
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/distant_server.h"
#include "platform/testing/dns_server.h"
#include "platform/ui/loop.h"
#include "setup/sink_bindings.h"
#include "sinks/sinks.h"

namespace console {
namespace {

using namespace testing;
using namespace ui::user;
using net::DnsType;

// Drives the pages through their controls and compares the shown rows, databases and bindings with
// what is expected. Dialogs, menus and boxes must be announced to host_ before the click or Apply
// that raises them, so the order of lines matters. The helpers bundle such pairs of announcement
// and action. Users() opens a connection of its own to the user list, which lets a test act as
// another console while a page is open; config_ does the same for the configuration.
class ServerPagesTest : public ConsoleTest {
 protected:
  ui::Page& General(int page) { return OpenPage("General/General settings", page); }
  ui::Page& AntiSpam(int page) { return OpenPage("Anti-spam/Anti-spam settings", page); }
  // At least one box must have been shown, because back() needs an element.
  std::string LastBox() const { return text::ToUtf8(host_.boxes.back().text); }

  com::Ptr<_Connection> Users() const { return ado::OpenFile(folder() + "/userlist.mdb"); }
  std::map<std::string, std::string> StoredUsers() const {
    std::map<std::string, std::string> ids;
    // Ids are appended, so two rows with the same address show up as one joined id instead of
    // hiding each other. The map sorts by address and tells upper from lower case, which the
    // comparisons below rely on.
    for (const auto rows = Users()->Execute(u"SELECT * FROM usertable"); !rows->Eof(); rows->MoveNext())
      ids[text::ToUtf8(rows->Field(u"mail").Text())] += text::ToUtf8(rows->Field(u"ID").Text());
    return ids;
  }
  void AddUser(ui::Page& page, std::u16string address, int box = 0) {
    // The click raises the entry and perhaps a box, so both are announced first. A box of 0 means
    // that none is expected.
    host_.ExpectEntry(10022, 216, address);
    if (box) host_.ExpectBox(box);
    Click(page.Button(1120));
  }
  void RemoveRow(ui::Page& page, int list, std::u16string_view text) {
    // Typing selects the row by the start of its text, and Delete then acts on that selection.
    Type(page.Rows(list), text);
    host_.ExpectBox(127);
    Key(page.Rows(list), ui::KeyCode::kDelete);
  }
  void EnterServer(ui::Page& page, int button, std::u16string address, int box = 0) {
    // The address is captured by value because the lambda runs later, when the click opens the
    // dialog.
    host_.ExpectDialog(19286, [address](ui::Dialog& dialog) {
      Type(dialog.Edit(1013), address);
      Click(dialog.Button(ui::kOk));
    });
    if (box) host_.ExpectBox(box);
    Click(page.Button(button));
  }
  static void Unbind() { sys::DeleteRegTree(sys::RegRoot::kLocalMachine, sys::ProductKey() + kEventBindings); }
  static bool IsBound() { return setup::AreSinksBound(sys::ProductKey()); }
};

TEST_F(ServerPagesTest, TheAdministratorIsTypedOrPickedButNeverCut) {
  AddAnnAndBob(folder());
  // 91 letters and the 10 characters of @localhost make the 101 that are expected below.
  Users()->Execute(u"INSERT INTO usertable VALUES ('long', '" + std::u16string(91, u'x') + u"@localhost')");
  ui::Page& page = General(6765);
  Type(page.Edit(1046), u"no address");
  host_.ExpectBox(128);
  EXPECT_FALSE(page.sheet()->Apply());

  // Menu entry 32786 leads to typing an address and 32785 to picking a user.
  host_.ExpectMenu(32786);
  host_.ExpectEntry(10022, 216, u"eve@example.org");
  Click(page.Button(1061));
  host_.ExpectMenu(32785);
  ExpectPick(host_, u"xxx");
  Click(page.Button(1061));
  EXPECT_EQ(page.Edit(1046).text().size(), 101u);

  host_.ExpectMenu(32785);
  ExpectPick(host_, u"bob");
  Click(page.Button(1061));
  EXPECT_TRUE(page.sheet()->Apply());
  // The address of the picked user is stored here, not the id.
  EXPECT_THAT(Stored(u"administrator", {u"Object_ID"}), ElementsAre("bob@localhost"));
}

TEST_F(ServerPagesTest, UsersKeepTheirIdsAndThoseAddedElsewhereStay) {
  AddAnnAndBob(folder());
  // This is a second row for bob that differs only in case and id. The list below shows him once.
  Users()->Execute(u"INSERT INTO usertable VALUES ('twice', 'BOB@localhost')");
  ui::Page& page = General(10040);
  // Ann is already listed in lower case, so this spelling is refused with a box.
  AddUser(page, u"ANN@localhost", 252);
  AddUser(page, u"art@localhost");
  AddUser(page, u"cy@localhost");
  EXPECT_THAT(Shown(page.Rows(1059)),
              ElementsAre("cy@localhost", StrCaseEq("bob@localhost"), "art@localhost", "ann@localhost"));
  // The rows stood in descending order; the click on the header turns them round, which brings ann
  // to the top.
  ClickHeader(page.Rows(1059), 0);
  EXPECT_EQ(page.Rows(1059).text(0), u"ann@localhost");
  // Bob has two rows in the table, and the result below holds neither of them.
  RemoveRow(page, 1059, u"bob");

  // Somebody else stores cy while the same user is still unsaved on the page. Apply must take over
  // id-cy rather than make a second id, and must leave di alone, whom the page has not seen.
  Users()->Execute(u"INSERT INTO usertable VALUES ('id-cy', 'cy@localhost'), ('id-di', 'di@localhost')");
  EXPECT_TRUE(page.sheet()->Apply());
  // The id for art is made during the save, so only its form can be checked.
  const auto is_new_id = MatchesRegex("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}");
  EXPECT_THAT(StoredUsers(), ElementsAre(Pair("ann@localhost", "id-ann"), Pair("art@localhost", is_new_id),
                                         Pair("cy@localhost", "id-cy"), Pair("di@localhost", "id-di")));

  // Ann is removed and entered again before a single Apply, which must leave her old id in place.
  RemoveRow(page, 1059, u"art");
  RemoveRow(page, 1059, u"ann");
  AddUser(page, u"ann@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(Pair("ann@localhost", "id-ann"), _, _));
}

TEST_F(ServerPagesTest, TheUsersFollowOtherConsoles) {
  AddAnnAndBob(folder());
  ui::Page& page = General(10040);
  Users()->Execute(u"DELETE FROM usertable WHERE ID = 'id-ann'");
  Users()->Execute(u"INSERT INTO usertable VALUES ('id-cy', 'cy@localhost'), ('twice', 'BOB@localhost')");
  // Ann is the last row of the descending list. The loop runs until the page has noticed by itself
  // that she is gone.
  ui::Loop::RunUntil([&] { return Shown(page.Rows(1059)).back() != "ann@localhost"; });
  // Changes that come from elsewhere do not count as edits on this page.
  EXPECT_FALSE(page.modified());
  EXPECT_THAT(Shown(page.Rows(1059)), testing::UnorderedElementsAre("bob@localhost", "cy@localhost"));

  // The removal of cy is still unsaved when di arrives and the page refreshes. Apply must carry
  // out the removal and keep di. The second row for bob is gone afterwards too.
  RemoveRow(page, 1059, u"cy");
  Users()->Execute(u"INSERT INTO usertable VALUES ('id-di', 'di@localhost')");
  page.OnRefresh();
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(Pair("bob@localhost", "id-bob"), Pair("di@localhost", "id-di")));
}

TEST_F(ServerPagesTest, UsersWhomAScriptHasEnteredAnewStayAndKeepTheirNewIds) {
  AddAnnAndBob(folder());
  ui::Page& page = General(10040);
  AddUser(page, u"cy@localhost");
  // The page still knows the ids id-ann and id-bob when the rows come back under new ones. The
  // save must neither delete these rows nor restore the old ids, and the unsaved cy must survive
  // the refresh.
  Users()->Execute(u"DELETE FROM usertable");
  Users()->Execute(u"INSERT INTO usertable VALUES ('new-ann', 'ann@localhost'), ('new-bob', 'bob@localhost')");
  page.OnRefresh();
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(),
              ElementsAre(Pair("ann@localhost", "new-ann"), Pair("bob@localhost", "new-bob"), Pair("cy@localhost", _)));
}

TEST_F(ServerPagesTest, WhoeverIsRemovedAndEnteredAgainIsTheSameToOtherSettings) {
  AddAnnAndBob(folder());
  ui::Page& page = General(10040);
  RemoveRow(page, 1059, u"ann");
  EXPECT_TRUE(page.sheet()->Apply());
  AddUser(page, u"ann@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
  // The removal had already been saved, so the id must be remembered beyond that Apply.
  EXPECT_EQ(StoredUsers()["ann@localhost"], "id-ann");

  // One who has taken another address along leaves the old one to somebody else.
  Type(page.Rows(1059), u"ann");
  host_.ExpectEntry(10022, 216, u"anna@localhost");
  Click(page.Button(1122));
  AddUser(page, u"ann@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
  // The id moves with the renamed user. Whoever then gets the address ann@localhost must have
  // another one, or two users would share an id.
  EXPECT_EQ(StoredUsers()["anna@localhost"], "id-ann");
  EXPECT_NE(StoredUsers()["ann@localhost"], "id-ann");
}

TEST_F(ServerPagesTest, WhoeverEntersTheFirstUserHearsThatOthersAreRefused) {
  // The question about the first user is tested with this check switched on.
  config_->Execute(u"UPDATE recipcheck SET enabled = 1");
  ui::Page& page = General(10040);
  AddUser(page, u"ann@localhost");
  // Answering no stops the save and leaves the table empty, but the user stays on the page for the
  // next Apply.
  host_.ExpectBox(23802, ui::kNo);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), testing::IsEmpty());
  host_.ExpectBox(23802);
  EXPECT_TRUE(page.sheet()->Apply());
  // The list is no longer empty, so no box is announced for the second user.
  AddUser(page, u"bob@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
}

TEST_F(ServerPagesTest, TheFirstUserBringsThoseWhoHaveMailboxesOnRequest) {
  config_->Execute(u"UPDATE recipcheck SET enabled = 1");
  // Both owners get a mailbox folder, but only one of them is entered by hand below.
  for (const char* owner : {"ann@localhost", "bob@localhost"})
    std::filesystem::create_directories(smtp::MailboxFolder(owner) + "/new");
  ui::Page& page = General(10040);
  AddUser(page, u"Ann@localhost");
  host_.ExpectBox(23803, 0);
  EXPECT_TRUE(page.sheet()->Apply());
  // The typed Ann and the mailbox of ann are one user, so there are two rows and not three, and
  // the typed spelling stays.
  EXPECT_THAT(Shown(page.Rows(1059)), testing::UnorderedElementsAre("Ann@localhost", "bob@localhost"));
  EXPECT_THAT(StoredUsers(), testing::SizeIs(2));
}

TEST_F(ServerPagesTest, AUserWithAnotherAddressKeepsHisId) {
  AddAnnAndBob(folder());
  ui::Page& page = General(10040);
  const auto rename = [&](const char16_t* user, const std::u16string& address) {
    Type(page.Rows(1059), user);
    host_.ExpectEntry(10022, 216, address);
    Click(page.Button(1122));
  };
  // The names form a chain: id-ann goes from ann to eve to bob, and id-bob goes from bob to ann to
  // cy. Addresses are reused on the way, so a save that matched rows by address would mix up the
  // ids.
  rename(u"ann", u"eve@localhost");
  rename(u"bob", u"ann@localhost");
  rename(u"ann", u"cy@localhost");
  rename(u"eve", u"bob@localhost");
  AddUser(page, u"di@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(Pair("bob@localhost", "id-ann"), Pair("cy@localhost", "id-bob"), _));
  // This id was made by the save just before. The page must know it by now, or the next rename
  // would give di a new one.
  const std::string id = StoredUsers()["di@localhost"];
  rename(u"di", u"dina@localhost");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(_, _, Pair("dina@localhost", id)));
}

TEST_F(ServerPagesTest, UsersAreSavedAllOrNone) {
  AddAnnAndBob(folder());
  ui::Page& page = General(10040);
  RemoveRow(page, 1059, u"ann");
  AddUser(page, u"cy@localhost");
  // The trigger makes each insert fail. The removal of ann belongs to the same save and must be
  // undone with it, so both old users are still there.
  Users()->ExecuteNative("CREATE TRIGGER full BEFORE INSERT ON usertable BEGIN SELECT RAISE(ABORT, 'no room'); END");
  host_.ExpectBox(20005);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(testing::Key("ann@localhost"), testing::Key("bob@localhost")));

  Users()->ExecuteNative("DROP TRIGGER full");
  // The page has kept its unsaved changes, so the same Apply succeeds once the trigger is gone.
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(StoredUsers(), ElementsAre(testing::Key("bob@localhost"), testing::Key("cy@localhost")));
}

TEST_F(ServerPagesTest, TheRobotsPasswordIsHashedAndNeverShown) {
  ui::Page* page = &AntiSpam(10047);
  // The refusals come one at a time: first the address without a domain, then the missing
  // password.
  Click(page->Button(1092));
  Type(page->Edit(1182), u"robot");
  host_.ExpectBox(314);
  EXPECT_FALSE(page->sheet()->Apply());
  Type(page->Edit(1182), u"robot@example.invalid");
  host_.ExpectBox(366);
  EXPECT_FALSE(page->sheet()->Apply());
  Type(page->Edit(1006), u"Xyzzy");
  EXPECT_TRUE(page->sheet()->Apply());
  EXPECT_FALSE(page->modified());
  EXPECT_TRUE(page->sheet()->Ok());

  // The page is opened anew, which is why page is a pointer that can be set again.
  page = &AntiSpam(10047);
  EXPECT_EQ(page->Edit(1006).text(), u"");
  // Another setting is changed so that Ok has something to save while the password edit is empty.
  // The stored password must still match afterwards, so it must not be hashed twice.
  Click(page->Button(1001));
  EXPECT_TRUE(page->sheet()->Ok());
  EXPECT_TRUE(passwords::IsPassword(u"Xyzzy", text::FromUtf8(Stored(u"dirrobot_config", {u"passwd"}).at(0))));
  // The whole file is searched and not just the column, since the plain text must not be left
  // anywhere in it.
  EXPECT_THAT(sys::ReadWholeFile(folder() + "/config.mdb").value(), Not(HasSubstr("Xyzzy")));
}

TEST_F(ServerPagesTest, RobotUsersThatLookAlikeBothStay) {
  AddAnnAndBob(folder());
  config_->Execute(u"UPDATE dirrobot_config SET enable = 1, pwdenabled = 0, securitylevel = 5");
  // One row holds an id and the other an address as its name, yet both are shown as ann apart from
  // the case. The zeros in the first row become ones when the page saves.
  config_->Execute(u"INSERT INTO dirrobot_users VALUES ('id-ann', 0, 0, 0, 1), ('ANN@localhost', 1, 1, 1, 1)");
  ui::Page& page = AntiSpam(10047);
  ExpectPick(host_, u"ann");
  // Picking ann gives id-ann, which is already in the list, so a box appears and no row is added.
  host_.ExpectBox(200);
  Click(page.Button(1120));
  ExpectPick(host_, u"bob");
  Click(page.Button(1120));
  EXPECT_THAT(Shown(page.Rows(1008)), ElementsAre("ann@localhost", "ANN@localhost", "bob@localhost"));
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(
      Stored(u"dirrobot_users", {u"username", u"blist_allowed", u"wlist_Allowed", u"keyword_allowed", u"spam_allowed"}),
      ElementsAre("id-ann|1|1|1|1", "ANN@localhost|1|1|1|1", "id-bob|1|1|1|1"));
}

TEST_F(ServerPagesTest, ADistantDirectoryLocksNobodyOut) {
  // A user's id here is the entryUUID without its hyphens, which leaves 32 digits.
  const std::u16string ann(32, u'a'), bob(32, u'b');
  const auto uuid = [](const char* digits) { return text::Format("entryUUID: %s\n", digits); };
  const testing_support::DirectoryServer directory(
      {.entries = testing_support::DirectoryServer::User(
                      "ann", "mail: ann@localhost\n" + uuid("aaaaaaaa-aaaa-aaaa-aaaa-aaaaaaaaaaaa")) +
                  testing_support::DirectoryServer::User(
                      "bob", "mail: bob@localhost\n" + uuid("bbbbbbbb-bbbb-bbbb-bbbb-bbbbbbbbbbbb"))});
  // This server stands in front of the directory and delays the traffic, so that a look-up takes
  // noticeable time.
  const testing_support::DistantServer distant(directory.port(), std::chrono::milliseconds(100));
  config_->Execute(directory.SettingsStatement());
  // This must follow the statement before it, which sets up the directory; the port is then turned
  // to the slow server.
  config_->Execute(text::Format(u"UPDATE ldap_settings SET port = %d", distant.port()));
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  key.SetText(u"usermode", u"AD");
  const auto add = [&](const std::u16string& id) {
    config_->Execute(u"INSERT INTO dirrobot_users VALUES ('" + id + u"', 1, 1, 1, 1)");
  };
  config_->Execute(u"UPDATE dirrobot_config SET enable = 1, pwdenabled = 0, securitylevel = 5");
  add(ann);
  // No directory entry has this id, so the list falls back to the stored name.
  add(u"gone");
  ui::Page& page = AntiSpam(10047);
  EXPECT_THAT(Shown(page.Rows(1008)), UnorderedElementsAre("ann@localhost", "gone"));
  add(bob);  // by somebody else
  RemoveRow(page, 1008, u"gone");

  // The thread waits for the first request that Apply sends to the directory and then writes to
  // the configuration without any patience for a lock. The write fails if the page keeps the
  // database locked during the look-up. Should no request come, the stop request from the jthread
  // destructor ends the wait.
  const int before = distant.requests();
  std::jthread somebody_else([&](const std::stop_token& stop) {
    while (distant.requests() == before && !stop.stop_requested()) std::this_thread::yield();
    const auto at_once = ado::OpenFile(folder() + "/config.mdb", {.command_timeout = {}});
    EXPECT_NO_THROW(at_once->Execute(u"UPDATE administrator SET Object_ID = 'root@localhost'"));
  });
  EXPECT_TRUE(page.sheet()->Apply());
  // Without a request during Apply, the check for the lock would have proved nothing.
  EXPECT_GT(distant.requests(), before);
  // Bob was added elsewhere after the page had loaded, and he appears once the save is done.
  EXPECT_THAT(Shown(page.Rows(1008)), UnorderedElementsAre("ann@localhost", "bob@localhost"));
  EXPECT_FALSE(page.modified());
  EXPECT_THAT(Stored(u"dirrobot_users", {u"username"}), SizeIs(2));
}

TEST_F(ServerPagesTest, PerimeterServersAreNeededAndTheSwitchGoesIntoTheFirstRow) {
  config_->Execute(u"UPDATE edt SET notperimetersmtp = NULL, greylist = 1");
  ui::Page& page = AntiSpam(1118);
  EXPECT_TRUE(page.Item(1517).visible());
  EXPECT_FALSE(page.Button(1195).enabled());
  host_.ExpectDialog(1256, [](ui::Dialog& advice) { Key(advice, ui::KeyCode::kEnter); });
  Click(page.Button(1053));
  // The switch is on but the list is empty, so Apply is refused.
  host_.ExpectBox(532);
  EXPECT_FALSE(page.sheet()->Apply());

  EnterServer(page, 1195, u"192.0.2.1");
  EnterServer(page, 1195, u"192.0.2.2");
  // The address is already listed, so the box appears and no row is added.
  EnterServer(page, 1195, u"192.0.2.1", 200);
  EnterServer(page, 1200, u"2001:db8::1");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"perimetersmtpservers", {u"ip", u"id"}), ElementsAre("2001:db8::1|2", "192.0.2.2|3"));
  EXPECT_THAT(Stored(u"edt", {u"notperimetersmtp"}), ElementsAre("1"));
}

TEST_F(ServerPagesTest, TheLookUpAddsTheFirstAddressOfEachExchanger) {
  testing_support::DnsServer names;
  // The system's name server must be replaced before the first look-up, or the queries would leave
  // the test.
  net::SetSystemDnsServer(names.address());
  // Of the three exchangers, one has no address and one has an empty name, so only mx.test can
  // yield a server.
  for (const char* host : {"gone.test", "mx.test", ""}) names.Add("one.test", DnsType::kMx, {"10", host});
  names.Add("two.test", DnsType::kMx, {"10", "mx.test"});
  for (const char* address : {"192.0.2.1", "192.0.2.2"}) names.Add("mx.test", DnsType::kA, {address});
  config_->Execute(u"DELETE FROM domain_list");
  ui::Page& page = AntiSpam(1118);
  Click(page.Button(1053));
  const auto look_up = [&](std::initializer_list<int> boxes) {
    // Box 570 is answered with no, the others with yes.
    for (const int box : boxes) host_.ExpectBox(box, box == 570 ? ui::kNo : ui::kYes);
    Click(page.Button(1090));
  };
  // With no domains in the list there is nothing to look up.
  look_up({547});

  config_->Execute(u"INSERT INTO domain_list (entry) VALUES ('one.test'), ('two.test')");
  look_up({548});
  EXPECT_THAT(LastBox(), EndsWith(": 1"));
  // The same look-up finds nothing new the second time, which turns the message into a warning.
  look_up({548});
  EXPECT_EQ(host_.boxes.back().icon, ui::Icon::kWarning);

  names.Set("one.test", DnsType::kMx, {.code = 2});
  names.Add("two.test", DnsType::kMx, {"20", "here.test"});
  names.Add("here.test", DnsType::kA, {"127.0.0.1"});
  look_up({549, 570});
  EXPECT_TRUE(page.Button(1513).checked());
  EXPECT_THAT(Shown(page.Rows(1527)), ElementsAre("192.0.2.1", "127.0.0.1"));
}

TEST_F(ServerPagesTest, LogRotationStoresOnlyTheChosenCriterion) {
  ui::Page& page = AntiSpam(1263);
  Click(page.Button(1517));
  Click(page.Button(1023));
  // A size of 0 is refused while the size is the chosen criterion.
  Type(page.Edit(1381), u"0");
  host_.ExpectBox(20006);
  EXPECT_FALSE(page.sheet()->Apply());
  // Once the time is chosen, the bad size no longer matters. It is not stored either:
  // LogRotSizeAmount stays at 10.
  Click(page.Button(1518));
  Choose(page.Combo(1519), 2);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"Log_Settings", {u"EnableLogRot", u"LogRotCriteria", u"LogRotTimePeriod", u"LogRotSizeAmount"}),
              ElementsAre("1|0|2|10"));
}

TEST_F(ServerPagesTest, TheBinderRemovesAndAddsAndRefusesWhatItDoesNotKnow) {
  const auto run = [&](const char* option) { return RunProgram({folder() + "/sinkbinder", option}).exit_code; };
  // An option is the letter A or R followed by the name of a sink. These two names are accepted
  // but leave the bindings as they are.
  for (const char* idle : {"Rsmtpinboundrcpt", "Asmtpinboundbdat"}) EXPECT_EQ(run(idle), 0);
  for (const char* unknown : {"", "A", "Xinboundsink", "Rsink"}) EXPECT_NE(run(unknown), 0);
  EXPECT_TRUE(IsBound());
  // Removing a binding that is already gone also counts as success.
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(run("Rinboundsink"), 0);
  EXPECT_FALSE(IsBound());

  // With this value in the file the binder refuses to add; without the file it succeeds again.
  sys::WriteIniValue(setup::BinderFile(), "inboundsink", "Instance", "2");
  EXPECT_NE(run("Ainboundsink"), 0);
  EXPECT_FALSE(IsBound());
  sys::DeleteFile(setup::BinderFile());
  EXPECT_EQ(run("Ainboundsink"), 0);
  EXPECT_TRUE(IsBound());
}

TEST_F(ServerPagesTest, ABindingThatFailsRefusesTheApply) {
  // The bindings must be gone before the page opens, since it shows their state as a tick.
  Unbind();
  ui::Page& page = General(10042);
  EXPECT_FALSE(page.Rows(1070).ticked(0));
  ClickTick(page.Rows(1070), 0);
  EXPECT_TRUE(page.modified());

  const std::string binder = folder() + "/sinkbinder";
  // With the program out of the way no launch can succeed, and this one Apply logs ten failures.
  sys::MoveFile(binder, binder + ".away", false);
  host_.ExpectBox(23211);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_THAT(ErrorLines(), Contains(HasSubstr("Failed to launch")).Times(10));
  // The script ends with 1 for Aoutsink and with 0 for any other option, so the box must name just
  // that one. It binds nothing, so the warning item stays visible.
  sys::ReplaceFile(binder, "#!/bin/sh\n[ $1 != Aoutsink ]\n", 0700);
  host_.ExpectBox(23211);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_THAT(LastBox(), EndsWith("\nAoutsink: It ended with the code 1."));
  EXPECT_TRUE(page.Item(1071).visible());

  // The real program takes the place of the script, and the tick that is still set is now carried
  // out.
  sys::MoveFile(binder + ".away", binder, true);
  host_.ExpectBox(20200);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_TRUE(IsBound());
  EXPECT_FALSE(page.Item(1071).visible());
  // A click on an existing binding has no effect: the tick stays and the page is not modified.
  ClickTick(page.Rows(1070), 0);
  EXPECT_TRUE(page.Rows(1070).ticked(0));
  EXPECT_FALSE(page.modified());
}

}  // namespace
}  // namespace console
