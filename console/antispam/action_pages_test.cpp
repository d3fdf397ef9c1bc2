// The action pages' own rules.
#include <filesystem>

#include "common/passwords/passwords.h"
#include "console/testing/console_test.h"
#include "platform/system/file.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

constexpr char kKeywords[] = "Anti-spam/Filters/Keyword checking";
constexpr int kActions = 6769, kLog = 10026;

class ActionPagesTest : public ConsoleTest {
 protected:
  LONG Mask(const std::u16string& key = u"antispam1") const {
    return config_->Execute(u"SELECT * FROM actions WHERE stringid = '" + key + u"'")->Field(u"actionsflag").Number();
  }
  std::string Row(const std::vector<std::u16string>& columns) const {
    return Stored(u"SELECT * FROM actions WHERE stringid = 'antispam1'", columns).at(0);
  }
  std::u16string Path(const std::string& name) const { return text::FromUtf8(folder() + name); }
  static sys::RegKey Key(const std::u16string& name) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\" + name);
    return key;
  }
  // The box has to be announced before Apply, which shows it while it runs. The focus is compared
  // by address, so it must rest on this very control of the page.
  void ExpectRefusal(ui::Page& page, int message, int field) {
    host_.ExpectBox(message);
    EXPECT_FALSE(page.sheet()->Apply());
    EXPECT_EQ(page.focused(), &page.Item(field));
  }
};

TEST_F(ActionPagesTest, BothPagesWriteOneMaskAndKeepWhatNeitherShows) {
  // Box 1002 on one page adds 0x40 and box 1045 on the other adds 8, so a single Ok has to give
  // 0x11A0 + 0x48 = 0x11E8. A page that wrote back its own copy of the mask would undo the other's
  // bit.
  config_->Execute(u"UPDATE actions SET actionsflag = 0x11A0");
  ui::Sheet& sheet = OpenSheet(kKeywords);
  ui::Page& log = sheet.Show(kLog);
  Click(log.Button(1002));
  Type(log.Edit(1034), Path("/spam.txt"));
  ui::Page& actions = sheet.Show(kActions);
  Click(actions.Button(1045));
  Type(actions.Edit(4007), u" boss@example.com ");
  ASSERT_TRUE(sheet.Ok());
  EXPECT_EQ(Mask(), 0x11E8);
  EXPECT_EQ(Row({u"forwardtoemail", u"logfile"}), "boss@example.com|" + folder() + "/spam.txt");
}

TEST_F(ActionPagesTest, TheLogIsSwitchedOnWithoutUndoingWhatAnotherConsoleHasChosen) {
  ui::Page& log = OpenPage(kKeywords, kLog);
  // This comes after the page has read its mask, so the page holds older bits. Saving must add the
  // 64 of the clicked box to the 2048 that is stored now.
  config_->Execute(u"UPDATE actions SET actionsflag = 2048");
  Click(log.Button(1002));
  Type(log.Edit(1034), Path("/spam.txt"));
  ASSERT_TRUE(log.sheet()->Apply());
  EXPECT_EQ(Mask(), 2048 + 64);
}

TEST_F(ActionPagesTest, EachSheetShowsWhatIsStored) {
  ui::Page& page = OpenPage(kKeywords, kActions);
  Click(page.Button(1100));
  {
    const auto lock = LockDatabase();
    host_.ExpectBox(20005);
    EXPECT_FALSE(page.sheet()->Apply());
  }
  page.sheet()->Discard();
  // The table now says 1, while the discarded click was on 1100. A sheet that took over the mask
  // of the one before would show that click instead of 1052.
  config_->Execute(u"UPDATE actions SET actionsflag = 1");
  ui::Page& again = OpenPage(kKeywords, kActions);
  EXPECT_TRUE(again.Button(1052).checked());
  EXPECT_FALSE(again.Button(1100).checked());
}

TEST_F(ActionPagesTest, DisabledBoxesKeepTheirBitsButTheMailboxLosesIts) {
  config_->Execute(u"UPDATE actions SET actionsflag = 0x43A");  // and neither a folder nor an address
  ui::Page& page = OpenPage(kKeywords, kActions);
  EXPECT_TRUE(page.Button(1099).checked());
  // This click adds 1 and takes 0x10 away: 0x43A - 0x10 + 1 = 0x42B. The other bits stay, and the
  // missing address that belongs to bit 8 does not stop the Apply.
  Click(page.Button(1052));
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(Mask(), 0x42B);
}

TEST_F(ActionPagesTest, SomeActionIsNeededAndWhatItNeeds) {
  config_->Execute(u"UPDATE actions SET tagtext = NULL");
  ui::Page& page = OpenPage(kKeywords, kActions);
  // Nothing has been clicked yet: the stored action, with its text set to NULL, is enough for a
  // refusal. The page stays open after it, so the next clicks go on from here.
  ExpectRefusal(page, 22000, 1090);
  Click(page.Button(1098));
  ExpectRefusal(page, 665, 1099);
  Click(page.Button(1099));
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(Mask(), 0x200);
  Click(page.Button(1103));
  ExpectRefusal(page, 22001, 1091);
  // The second click on 1099 unticks it, and the choice 1103 that was just refused stops counting.
  // The mask then has the 0x400 of 1100 and has lost 0x200.
  Click(page.Button(1099));
  Click(page.Button(1100));
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(Mask(), 0x400);
}

TEST_F(ActionPagesTest, AddressesAndPathsAreCheckedWhileTheirBoxIsTicked) {
  const struct {
    int page, check, edit;
    std::u16string text;
    int message;
  } kCases[] = {
      {kActions, 1045, 4007, u"a@example.com, b@example.com", 128},
      {kActions, 4004, 4005, u"", 170},
      {kActions, 4004, 4005, u"/tmp/*", 168},
      {kActions, 4004, 4005, Path("/config.mdb"), 171},
      {kActions, 4004, 4005, u".", 171},
      {kLog, 1002, 1034, Path(""), 172},
      {kLog, 1002, 1034, Path("/none/spam.txt"), 338},
      {kLog, 1002, 1034, Path("/spam?.txt"), 338},
      {kLog, 1002, 1034, u"spam.txt", 338},
      {kLog, 1002, 1034, u"./spam.txt", 338},
  };
  for (const auto& [page_id, check, edit, text, message] : kCases) {
    SCOPED_TRACE(text::ToUtf8(text));
    ui::Page& page = OpenPage(kKeywords, page_id);
    Click(page.Button(check));
    Type(page.Edit(edit), text);
    ExpectRefusal(page, message, edit);
    // Once the box is unticked, the same bad text must no longer hold the sheet back.
    Click(page.Button(check));
    EXPECT_TRUE(page.sheet()->Ok());
  }
}

TEST_F(ActionPagesTest, APlaceThatMayBeClosedToTheServicesIsAskedAbout) {
  // No slash stands before .elsewhere, so that folder lies beside the test's own and not in it:
  // /tmp/a would give /tmp/a.elsewhere. The test therefore removes it itself at the end.
  const std::string closed = folder() + "/closed", elsewhere = folder() + ".elsewhere";
  for (const std::string& place : {closed, elsewhere}) std::filesystem::create_directory(place);
  std::filesystem::permissions(closed, std::filesystem::perms(0550));
  ui::Page& actions = OpenPage(kKeywords, kActions);
  Click(actions.Button(4004));
  for (const auto& [place, box] : {std::pair(closed, 20512), {elsewhere, 20513}}) {
    Type(actions.Edit(4005), text::FromUtf8(place));
    host_.ExpectBox(box, ui::kNo);
    EXPECT_FALSE(actions.sheet()->Apply());
  }
  // The place is the one that was just answered with No, so it is asked about again. Once agreed
  // to, it must not come up a third time: the Ok below expects a box for the log's folder alone.
  host_.ExpectBox(20513);
  EXPECT_TRUE(actions.sheet()->Apply());
  ui::Page& log = actions.sheet()->Show(kLog);
  Click(log.Button(1002));
  Type(log.Edit(1034), text::FromUtf8(closed + "/spam.txt"));
  host_.ExpectBox(20512);
  EXPECT_TRUE(log.sheet()->Ok());
  std::filesystem::remove_all(elsewhere);
}

TEST_F(ActionPagesTest, SomeFiltersOfferLess) {
  EXPECT_FALSE(OpenPage(kKeywords, kLog).Button(1050).visible());
  frame().sheet()->Cancel();
  // The value is set between two sheets, so the page opened next has to show the button. Click
  // gives false for a button that cannot be used, which is how the pages below are tested.
  Key(u"Config").SetNumber(u"ShowSendNDRAction", 1);
  ASSERT_TRUE(Click(OpenPage(kKeywords, kLog).Button(1050)));
  ASSERT_TRUE(frame().sheet()->Ok());
  EXPECT_EQ(Mask(), 0xA0);
  EXPECT_FALSE(Click(OpenPage("Anti-spam/Filters/SPF", kLog).Button(1050)));

  ui::Page& new_senders = OpenPage("Anti-spam/New senders", kActions);
  EXPECT_FALSE(Click(new_senders.Button(1146)));
  EXPECT_FALSE(Click(new_senders.sheet()->Show(kLog).Button(1050)));

  ui::Sheet& greylisting = OpenSheet("Anti-spam/Filters/Greylisting");
  EXPECT_ANY_THROW(greylisting.Show(kActions));
  ui::Page& log = greylisting.Show(kLog);
  Click(log.Button(1002));
  host_.ExpectFile({{folder() + "/delays.txt"}});
  Click(log.Button(1133));
  ASSERT_TRUE(greylisting.Ok());
  EXPECT_EQ(Mask(u"greylisting"), 0x1040);
}

TEST_F(ActionPagesTest, ItSaysWhenAnotherServerHasToFileTheMail) {
  Key(u"Smtp").SetText(u"MailServer", u"127.0.0.1:26");
  ui::Page& page = OpenPage(kKeywords, kActions);
  Click(page.Button(1099));
  EXPECT_TRUE(page.Item(1149).visible());
  host_.ExpectBox(22005);
  Click(page.Button(1146));
}

TEST_F(ActionPagesTest, TheQuarantineIsChosenWhateverBecomesOfItsWebFolder) {
  sys::RegKey site = Key(u"WebSites\\1");
  site.SetText(u"Name", u"Ours");
  site.SetText(u"Url", u"https://www.example.com");
  site.SetText(u"Folder", Path("/site"));
  ui::Page& page = OpenPage(kKeywords, kActions);
  // Choosing and applying 1053 first makes 1054 a real change in each round. Verify stands before
  // the second Apply to prove that the questions come with the click and not with the save.
  const auto choose = [&] {
    Click(page.Button(1053));
    ASSERT_TRUE(page.sheet()->Apply());
    Click(page.Button(1054));
    host_.Verify();
    ASSERT_TRUE(page.sheet()->Apply());
    EXPECT_EQ(Mask(), 0x820);
  };
  const auto stored = [this] { return Stored(u"SELECT * FROM Quarantine", {u"SiteId", u"QuarURL"}); };

  host_.ExpectBox(711, ui::kNo);
  choose();
  host_.ExpectBox(711);
  host_.ExpectBox(712);  // the site's folder is missing
  choose();
  EXPECT_THAT(stored(), ElementsAre("-1|"));

  // With the folder in place the same answer makes the subfolder, and the stored address is the
  // site's Url with /SpamQuarantine/ added.
  sys::MakeFolder(folder() + "/site");
  host_.ExpectBox(711);
  host_.ExpectBox(713);
  choose();
  EXPECT_TRUE(sys::FolderExists(folder() + "/site/SpamQuarantine"));
  EXPECT_THAT(stored(), ElementsAre("1|https://www.example.com/SpamQuarantine/"));
  // No box is announced for this round: a site that is already set up must not be asked about
  // again.
  choose();
}

class MailboxAccountTest : public ActionPagesTest {
 protected:
  MailboxAccountTest() {
    config_->Execute(u"UPDATE tb_exchenv SET modexch = 4");
    config_->Execute(u"UPDATE actions SET actionsflag = 4, movetoexchangefolder = 'Spam'");
  }

  // Types a folder, enters an account, and leaves by the button.
  void Enter(
      ui::Page& page, const std::u16string& user, int button, const std::function<void()>& meanwhile = [] {}) {
    // The handlers run inside the click at the end, so they may hold the parameters by reference.
    // The wizard is announced just before the button that opens it, and meanwhile runs when the
    // dialog is already open.
    host_.ExpectDialog(1245, [&](ui::Dialog& dialog) {
      meanwhile();
      Type(dialog.Edit(4005), u"For " + user);
      host_.ExpectDialog(22000, [&](ui::Dialog& wizard) {
        Type(wizard.Edit(1181), user);
        Type(wizard.Edit(1182), u"secret");
        Click(wizard.Button(ui::kOk));
      });
      Click(dialog.Button(1090));
      EXPECT_EQ(dialog.Edit(1181).text(), user);
      Click(dialog.Button(button));
    });
    Click(page.Button(1091));
  }

  std::vector<std::string> Account() const {
    return Stored(u"SELECT * FROM move_to_exchange", {u"username", u"password"});
  }
};

TEST_F(MailboxAccountTest, AFolderNeedsOneAndCancelPutsTheOldOneBack) {
  ui::Page& page = OpenPage(kKeywords, kActions);
  Click(page.Button(1100));
  ExpectRefusal(page, 698, 1091);

  Enter(page, u"ann", ui::kOk);
  const std::vector<std::string> account = Account();
  // The row reads ann|password, so the first four characters are cut off. The rest is stored
  // scrambled and can only be compared after unscrambling.
  const std::u16string password = text::FromUtf8(account.at(0).substr(4));
  EXPECT_EQ(passwords::UnscramblePassword(passwords::ScrambleKey(passwords::Kind::kImap), password), u"secret");
  Enter(page, u"bob", ui::kCancel);
  EXPECT_EQ(Account(), account);
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Row({u"movetoexchangefolder"}), "For ann");
}

TEST_F(MailboxAccountTest, CancelWritesNothingThatWasNotRead) {
  ui::Page& page = OpenPage(kKeywords, kActions);
  // Under its other name the table cannot be read when the dialog opens, so there is no old
  // account to put back. It returns before ann is entered, and a Cancel that restored the nothing
  // it had read would lose her.
  config_->Execute(u"ALTER TABLE move_to_exchange RENAME TO away");
  Enter(page, u"ann", ui::kCancel, [this] { config_->Execute(u"ALTER TABLE away RENAME TO move_to_exchange"); });
  EXPECT_THAT(Account(), ElementsAre(testing::StartsWith("ann|")));
}

}  // namespace
}  // namespace console
