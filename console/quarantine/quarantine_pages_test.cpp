// The rules of the quarantine's four pages. outside/scanfw tests the move itself.
#include <filesystem>

#include "console/common/services.h"
#include "console/framework/config_page.h"
#include "console/testing/console_test.h"
#include "outside/scanfw/quarantine.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/clock.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/roomy_disk.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::DirectoryServer;
using namespace ui::user;

class QuarantinePagesTest : public ConsoleTest {
 protected:
  ui::Page& Open(int id) { return OpenPage("Anti-spam/Quarantine/Quarantine settings", id); }
  // Reads the first row; at() throws if the table has none, so a lost row fails the test at once.
  std::string Setting(const std::u16string& column) { return Stored(u"SELECT * FROM Quarantine", {column}).at(0); }
  std::string NewFolder(const std::string& name) {
    fs::create_directories(folder() + "/" + name);
    return folder() + "/" + name;
  }
};

// The tests of the page with the folder, size and days. An empty quarantine.edb is put into the
// old folder so that there is a file to measure and to move; the members are initialized before
// the constructor's body, so old_ exists by then.
class StorePageTest : public QuarantinePagesTest {
 protected:
  enum { kFolder = 1488, kSize = 1489, kDays = 1492 };

  StorePageTest() { sys::ReplaceFile(old_ + "/quarantine.edb", ""); }

  // Announces the folder to be picked and the boxes that must follow, then clicks and verifies
  // that they came. Box 715 is the one a usable folder brings.
  void Browse(ui::Page& page, const std::string& path, std::initializer_list<int> boxes = {715}) {
    host_.ExpectFile(ui::FileChoice{path});
    for (const int box : boxes) host_.ExpectBox(box);
    Click(page.Button(1133));
    host_.Verify();
  }
  static std::string ShownFolder(const ui::Page& page) { return text::ToUtf8(page.Edit(kFolder).text()); }

  const testing_support::RoomyDisk disk_;
  // The new folder has a letter outside ASCII on purpose: it must be accepted, while the "Ł"
  // further down is refused.
  const std::string old_ = NewFolder("Quarantine"), new_ = NewFolder("ä");
};

TEST_F(StorePageTest, TheSizeHasSixtyFourBits) {
  // 5 << 30 is 5368709120 bytes, more than 32 bits can hold, and 1536 is one and a half times
  // 1024.
  for (const auto& [bytes, shown] : {std::pair(0ULL, "0.0 bytes"), {1536, "1.5 KB"}, {5ULL << 30, "5.0 GB"}}) {
    fs::resize_file(old_ + "/quarantine.edb", bytes);
    ui::Page& page = Open(1247);
    EXPECT_THAT(text::ToUtf8(page.Label(kSize).text()), HasSubstr(shown));
    page.sheet()->Cancel();
  }
}

TEST_F(StorePageTest, TheDaysAreCheckedWhenThePageIsLeftAndTheFolderIsNotWrittenBack) {
  ui::Page& page = Open(1247);
  for (const char16_t* days : {u"2", u"1000", u""}) {
    Type(page.Edit(kDays), days);
    host_.ExpectBox(20006);
    EXPECT_FALSE(page.sheet()->Apply());
  }
  // The folder changes behind the open page, which must store its days without writing the old
  // folder over this one.
  config_->Execute(u"UPDATE Quarantine SET DBPath = '/elsewhere'");
  // Typing passes through "1" on the way to "14", and no box may appear for it, as the check waits
  // until the page is applied.
  for (const char16_t* days : {u"1", u"14"}) Type(page.Edit(kDays), days);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"MaintenanceDays") + Setting(u"DBPath"), "14/elsewhere");
}

TEST_F(StorePageTest, ARefusedFolderLeavesNoMovePending) {
  ui::Page& page = Open(1247);
  // A good folder is picked first and a bad one after it. The refusal must drop the good one too,
  // so the page shows the old folder and the final Ok moves nothing.
  const auto refuse = [&](const std::string& path, std::initializer_list<int> boxes) {
    Browse(page, new_);
    Browse(page, path, boxes);
    EXPECT_EQ(ShownFolder(page), old_);
  };
  // The first two names are refused at once, the other two only after box 715. The last is the
  // folder in use, written in another way.
  refuse(NewFolder("Ł"), {723});
  refuse(NewFolder("a|b"), {723});
  refuse("/proc", {715, 718});
  refuse(old_ + "/.", {715, 24103});
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"DBPath"), old_);
}

TEST_F(StorePageTest, NothingClosesDuringTheMoveWhichIsMadeOnce) {
  ui::Page& page = Open(1247);
  Browse(page, new_);
  // Picking a folder stores nothing yet; the move belongs to Apply.
  EXPECT_EQ(Setting(u"DBPath"), old_);
  std::optional<bool> closed;
  host_.ExpectBox(ui::Frame::kDiscardQuestion);
  // Posted to run from the loop while Apply is busy with the move. `closed` stays empty if this
  // never runs, so the comparison with false proves both that it ran and that the sheet and the
  // frame each refused to close.
  ui::Loop::Post([&] { closed = page.sheet()->Cancel() || page.sheet()->Ok() || frame().Close(); });
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(closed, false);
  // A second save changes the days alone and must not repeat the move, whose source file is gone
  // by now.
  Type(page.Edit(kDays), u"40");
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"DBPath"), new_);
  EXPECT_TRUE(fs::exists(new_ + "/quarantine.edb") && !fs::exists(old_ + "/quarantine.edb"));
  EXPECT_THAT(ErrorLines(), IsEmpty());
}

TEST_F(StorePageTest, AfterAFailedMoveThePageShowsTheFolderInUse) {
  // With this content the move fails. The first Ok must keep the sheet open and bring the old
  // folder back, so the second has nothing left to move and succeeds.
  sys::ReplaceFile(old_ + "/quarantine.edb", std::string(2000, 'x'));
  ui::Page& page = Open(1247);
  Browse(page, new_);
  host_.ExpectBox(51);
  EXPECT_FALSE(page.sheet()->Ok());
  EXPECT_EQ(ShownFolder(page), old_);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"DBPath"), old_);
  // A failed move leaves nothing behind in the new folder.
  EXPECT_TRUE(fs::is_empty(new_));
}

// The next server would take it over, with the account of the console's user.
TEST_F(StorePageTest, TheStartOfTheAttendantIsLeftToTheMailServer) {
  ASSERT_EQ(sys::StartService(kAttendantService), 0u);
  ui::Page& page = Open(1247);
  Browse(page, new_);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"DBPath"), new_);
  // It was running before the move, so it has been stopped and not started again.
  EXPECT_EQ(GetServiceStatus(kAttendantService), SERVICE_STOPPED);
}

TEST_F(StorePageTest, NothingIsCopiedWhileAServiceDoesNotStop) {
  const testing_support::TestClock clock;
  // This service depends on the attendant, so it has to stop first, but its handler only sleeps
  // and never reports that it has stopped.
  sys::CreateService(u"deaf", {.program = "/bin/false", .depends_on = {kAttendantService}});
  sys::ServiceHost deaf(u"deaf", [](DWORD) { sys::Sleep(1); });
  deaf.Report({.state = SERVICE_RUNNING});
  ui::Page& page = Open(1247);
  Browse(page, new_);
  host_.ExpectBox(51);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_THAT(text::ToUtf8(host_.boxes.back().text), HasSubstr("deaf has not stopped"));
  // The empty folder proves that the copying had not begun when the wait was given up.
  EXPECT_TRUE(fs::is_empty(new_));
}

TEST_F(QuarantinePagesTest, TheScheduleIsADayOfCharactersInEachColumn) {
  // Tuesday is too short and Wednesday has a character other than 0 and 1, which makes the two
  // error lines expected on opening.
  config_->Execute(
      u"UPDATE Quarantine SET UserQuarEnabled = 2, UserQuarSchedTue = '0', "
      u"UserQuarSchedWed = '01010x000000000000000000'");
  ui::Page& page = Open(1248);
  EXPECT_EQ(ErrorLines().size(), 2u);
  // Accepting the week unchanged must not modify the page. Marked hours are dropped with Cancel,
  // which the check at the start of the second round proves, and kept with Ok.
  for (const int button : {ui::kCancel, ui::kOk}) {
    EXPECT_FALSE(page.modified());
    host_.ExpectDialog(1253, [](ui::Dialog& dialog) { Click(dialog.Button(ui::kOk)); });
    Click(page.Button(1501));
    EXPECT_FALSE(page.modified());
    host_.ExpectDialog(1253, [=](ui::Dialog& dialog) {
      // Clears hours 1 to 22 of day 6, the Sunday, so its column ends as a 1, 22 zeros and a 1.
      Mark(dialog.Week(1503), 6, 1, 6, 22, false);
      Click(dialog.Button(button));
    });
    Click(page.Button(1501));
  }
  Click(page.Button(1493));
  EXPECT_FALSE(page.Button(1501).enabled());
  EXPECT_TRUE(page.sheet()->Ok());
  // A day of the wrong length becomes all ones, while Wednesday keeps its five characters before
  // the x and has ones from there on.
  EXPECT_EQ(Setting(u"UserQuarSchedTue"), std::string(24, '1'));
  EXPECT_EQ(Setting(u"UserQuarSchedWed"), "01010" + std::string(19, '1'));
  EXPECT_EQ(Setting(u"UserQuarSchedSun"), "1" + std::string(22, '0') + "1");
}

TEST_F(QuarantinePagesTest, UsersDifferByCaseAndAreExchangedWithTheDigest) {
  config_->Execute(u"INSERT INTO QuarantineUserList VALUES ('ann@example.com'), ('no address')");
  config_->Execute(u"UPDATE digest SET recips_enabled = 1");
  ui::Page& users = Open(1249);
  // The first round adds the address beside its lower-case twin, and the second meets an exact
  // duplicate and gets box 200.
  for (const bool is_duplicate : {false, true}) {
    host_.ExpectDialog(10022, [](ui::Dialog& dialog) {
      Type(dialog.Edit(216), u"Ann@example.com");
      Click(dialog.Button(ui::kOk));
    });
    if (is_duplicate) host_.ExpectBox(200);
    Click(users.Button(1120));
  }
  // The row 'no address' is in the table but is not shown, since the reader judges stored rows
  // too.
  EXPECT_THAT(Shown(users.Rows(1497)), ElementsAre("ann@example.com", "Ann@example.com"));

  const std::string file = folder() + "/list.xml";
  const auto use_file = [&](ui::ButtonControl& button, int box, bool replace = false) {
    host_.ExpectFile(ui::FileChoice{file, replace});
    host_.ExpectBox(box);
    Click(button);
  };
  // Nothing has written the file yet, so this import fails; the export after it creates the file
  // with both spellings.
  use_file(users.Button(1103), 20010, true);
  use_file(users.Button(4049), 20015);
  ui::Page& digest = OpenPage("Anti-spam/Spam digests", 1190);
  // The digest's list ignores case, so only one of the two spellings arrives. Its own export then
  // overwrites the file with that single address.
  use_file(digest.Button(1310), 20013);
  use_file(digest.Button(1311), 20015);
  EXPECT_THAT(Stored(u"SELECT * FROM digest_recipients", {u"email"}), ElementsAre("ann@example.com"));
  EXPECT_THAT(sys::ReadWholeFile(file).value(), testing::ContainsRegex("id=.1."));

  Click(users.Rows(1497), 0);
  host_.ExpectBox(127);
  Click(users.Button(1121));
  EXPECT_TRUE(users.sheet()->Apply());
  // The file now holds the one address from the digest, and it replaces the whole list. The
  // lower-case spelling is therefore back, though it was removed just before, and the other one is
  // gone.
  use_file(users.Button(1103), 20012, true);
  Click(users.Button(1495));
  EXPECT_TRUE(users.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM QuarantineUserList", {u"email"}), ElementsAre("ann@example.com"));
  EXPECT_EQ(Setting(u"UserQuarUseUsersInList"), "1");
}

class WebAccessTest : public QuarantinePagesTest {
 protected:
  enum { kName = 1498, kSite = 1499, kCreate = 1500, kAddress = 1502 };

  void AddSite(const std::u16string& number, const std::string& documents) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\WebSites\\" + number);
    key.SetText(u"Name", u"Site " + number);
    key.SetText(u"Url", u"https://" + number + u".example");
    key.SetText(u"Folder", text::FromUtf8(documents));
  }

  const std::string www_ = NewFolder("www");
};

TEST_F(WebAccessTest, WithoutASiteThePageSaysHowToEnterOne) {
  ui::Page& page = Open(1250);
  // Without a site there is nowhere to make a directory, so the button takes no click and the
  // label opens the help instead.
  EXPECT_FALSE(Click(page.Button(kCreate)));
  EXPECT_TRUE(Click(page.Label(1504)));
  EXPECT_THAT(host_.help_numbers, ElementsAre(24100));
}

TEST_F(WebAccessTest, TheOldDirectoryGoesOnlyWhenTheNewOneIsMadeAndStored) {
  // Both sites share one documents folder, so a directory made for one is already there for the
  // other.
  for (const char16_t* site : {u"3", u"7"}) AddSite(site, www_);
  ui::Page& page = Open(1250);
  // The first click makes the directory, the second finds it in place; the two cases have
  // different boxes.
  for (const int box : {713, 714}) {
    host_.ExpectBox(box);
    Click(page.Button(kCreate));
  }
  // The button has stored its result at once, so nothing is left to apply.
  EXPECT_FALSE(page.modified());
  // Box 722 asks before the change. With a box of 0 the answer is no, and Apply must fail without
  // a further message.
  const auto apply = [&](const char16_t* name, int box) {
    Type(page.Edit(kName), name);
    host_.ExpectBox(722, box ? ui::kYes : ui::kNo);
    if (box) host_.ExpectBox(box);
    return page.sheet()->Apply();
  };
  // The second attempt runs only because the first returns false, so both are tested here.
  EXPECT_FALSE(apply(u"new", 0) || apply(u"../out", 712));
  {
    // While the database is locked the address cannot be stored. The old directory must stay then,
    // and the new one must not be left behind.
    const auto lock = LockDatabase();
    EXPECT_FALSE(apply(u"new", 712));
  }
  EXPECT_TRUE(page.modified() && fs::exists(www_ + "/SpamQuarantine") && !fs::exists(www_ + "/new"));
  EXPECT_EQ(Setting(u"QuarURL"), "https://3.example/SpamQuarantine/");

  EXPECT_TRUE(apply(u"new", 713));
  // Only the site changes here. The directory "new" is in the shared folder already and is kept,
  // while the stored address and the site's number move to 7.
  Choose(page.Combo(kSite), 1);
  EXPECT_TRUE(apply(u"new", 714));
  EXPECT_TRUE(fs::exists(www_ + "/new") && !fs::exists(www_ + "/SpamQuarantine"));
  EXPECT_EQ(Setting(u"SiteId") + Setting(u"QuarURL"), "7https://7.example/new/");
}

TEST_F(WebAccessTest, ATypedAddressIsOneOfTheWeb) {
  AddSite(u"1", www_);
  ui::Page& page = Open(1250);
  // Refused are an address without a host, one with its scheme in capitals and one with a scheme
  // other than that of the web.
  for (const char16_t* address : {u"http://", u"HTTP://a", u"ftp://a"}) {
    Type(page.Edit(kAddress), address);
    host_.ExpectBox(724);
    EXPECT_FALSE(page.sheet()->Apply());
  }
  Type(page.Edit(kAddress), u"https://a");
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"QuarURL"), "https://a");
}

TEST_F(QuarantinePagesTest, ADeletedRowIsMadeAgain) {
  config_->Execute(u"DELETE FROM Quarantine");
  for (const int page : {1247, 1248, 1249, 1250}) EXPECT_TRUE(dynamic_cast<ConfigPage&>(Open(page)).ready()) << page;
  // The two values stand side by side: 30 days and a site of -1, the number for no site.
  EXPECT_EQ(Setting(u"MaintenanceDays") + Setting(u"SiteId"), "30-1");
}

TEST_F(QuarantinePagesTest, AnAddressCanBeTypedWithoutAWebSite) {
  ui::Page& page = Open(1250);
  EXPECT_FALSE(page.Button(1500).enabled());
  EXPECT_TRUE(Type(page.Edit(1502), u"https://mail.example.com/quarantine"));
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Setting(u"QuarURL"), "https://mail.example.com/quarantine");
}

TEST_F(WebAccessTest, AdministratorsComeFromTheDirectoryAndAreStoredByOk) {
  DirectoryServer directory({.entries = DirectoryServer::User("ann") + DirectoryServer::Group("staff", {"ann"})});
  config_->Execute(directory.SettingsStatement());
  // The stored "staff" is a user, so the group of that name added below is no duplicate, and both
  // rows are there at the end.
  config_->Execute(u"INSERT INTO QuarantineAdmins VALUES ('gone', 0), ('example.org\\staff', 0)");
  const auto table = [this] { return Stored(u"SELECT * FROM QuarantineAdmins", {u"Email", u"type"}); };
  host_.ExpectDialog(1258, [&](ui::Dialog& dialog) {
    for (const std::u16string name : {u"ann", u"staff", u"ANN"}) {
      host_.ExpectDialog(20001, [=](ui::Dialog& picker) {
        Type(picker.Edit(10), name);
        Key(picker, ui::KeyCode::kEnter);
        Click(picker.Button(ui::kOk));
      });
      if (name == u"ANN") host_.ExpectBox(200);
      Click(dialog.Button(1120));
    }
    // Typing the first letters selects the row "gone" whatever their case, and the Delete key then
    // removes it after the question.
    Type(dialog.Rows(1497), u"GO");
    host_.ExpectBox(127);
    Key(dialog.Rows(1497), ui::KeyCode::kDelete);
    {
      // The save fails under the lock, and the dialog has to stay open with its changes while the
      // table keeps both of its rows.
      const auto lock = LockDatabase();
      host_.ExpectBox(20005);
      Click(dialog.Button(ui::kOk));
    }
    EXPECT_EQ(table().size(), 2u);
    // This row arrives while the dialog is open and must survive the save, which touches only what
    // was changed here.
    config_->Execute(u"INSERT INTO QuarantineAdmins VALUES ('by another console', 0)");
    // Escape asks about the unsaved changes, and "no" keeps the dialog open for the Ok that
    // finally stores them.
    host_.ExpectBox(ui::Sheet::kDiscardQuestion, ui::kNo);
    Key(dialog, ui::KeyCode::kEscape);
    Click(dialog.Button(ui::kOk));
  });
  Click(Open(1250).Button(1501));
  EXPECT_THAT(table(), ElementsAre("example.org\\staff|0", "by another console|0", "example.org\\ann|0",
                                   "example.org\\staff|1"));
}

}  // namespace
}  // namespace console
