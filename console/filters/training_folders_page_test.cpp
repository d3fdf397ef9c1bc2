// The page of the training folders, with the tasks played by the test.
#include "console/common/settings.h"
#include "console/framework/config_page.h"
#include "console/testing/console_test.h"
#include "platform/system/named_area.h"
#include "platform/system/named_event.h"
#include "platform/testing/dovecot.h"
#include "platform/text/convert.h"
#include "tasks/process_now.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;
using training::ImapSettingsArea;

enum { kTest = 1046, kNow = 1090, kPort = 1153, kEnabled = 1335, kHours = 1338, kMethod = 1354 };
// The names after kServer count on from 1401, so kTls is 1404; kDavAddress starts anew.
enum { kServer = 1401, kUser, kPassword, kTls, kDavAddress = 1421 };

class TrainingFoldersPageTest : public ConsoleTest {
 protected:
  ui::Page& Open() { return OpenPage("Anti-spam/Anti-spam settings", 1149); }
  // The click toggles the box, so this switches on only what is stored as off. A test that stores
  // enabled = 1 beforehand has to use Open instead.
  ui::Page& SwitchOn() {
    ui::Page& page = Open();
    Click(page.Button(kEnabled));
    return page;
  }
  // The method comes first, since the fields of the account belong to IMAP. The blanks around the
  // address are there to be trimmed: the stored server has to begin with 127.0.0.1.
  static void EnterAccount(ui::Page& page, const std::u16string& password = u"s3crét") {
    Choose(page.Combo(kMethod), u"IMAP");
    Type(page.Edit(kServer), u" 127.0.0.1 ");
    Type(page.Edit(kUser), u"ann");
    Type(page.Edit(kPassword), password);
  }
  void ExpectRefusal(ui::Page& page, int box) {
    host_.ExpectBox(box);
    EXPECT_FALSE(page.sheet()->Apply());
  }
  // Verifying after each press ties a box to its own click, so a test can press several times and
  // expect another answer each time.
  void ProcessNow(ui::Page& page, int box = 22937) {
    host_.ExpectBox(box);
    EXPECT_TRUE(Click(page.Button(kNow)));
    host_.Verify();
  }
};

TEST_F(TrainingFoldersPageTest, OnlyTheChosenWayIsCheckedAndStored) {
  ui::Page& page = SwitchOn();
  // 25 hours are refused and 2 are not; the 2 come out below as a timeout of 120 minutes.
  Type(page.Edit(kHours), u"25");
  ExpectRefusal(page, 458);
  Type(page.Edit(kHours), u"2");
  Choose(page.Combo(kMethod), u"WebDAV");
  // Typed while WebDAV is chosen and hidden again by the change to IMAP. The url must still be
  // empty after Ok, because only the chosen way is stored.
  Type(page.Edit(kDavAddress), u"https://mail.example.com/");
  Choose(page.Combo(kMethod), u"IMAP");
  EXPECT_FALSE(page.Edit(kDavAddress).visible());
  ExpectRefusal(page, 22935);
  // Cyrillic letters are refused in a password, while the é of the default one passes and has to
  // survive storing.
  EnterAccount(page, u"пароль");
  ExpectRefusal(page, 22901);
  EnterAccount(page);
  EXPECT_TRUE(page.sheet()->Ok());

  EXPECT_THAT(Stored(u"SELECT * FROM pf_config", {u"enabled", u"timeout", u"select_pf"}), ElementsAre("1|120|2"));
  EXPECT_THAT(Stored(u"SELECT * FROM webdav_settings", {u"url"}), ElementsAre(""));
  // The password must not be readable in the table, not even its beginning. Opening the page again
  // then shows that it can be turned back into what was typed.
  EXPECT_THAT(Stored(u"SELECT * FROM imap_settings", {u"server", u"password"}),
              ElementsAre(testing::AllOf(testing::StartsWith("127.0.0.1|"), testing::Not(testing::HasSubstr("s3cr")))));
  EXPECT_TRUE(Open().Edit(kPassword).text() == u"s3crét");
}

TEST_F(TrainingFoldersPageTest, WhatThePageShowsRoundedStaysAsItIs) {
  // 90 minutes are shown as 1 whole hour. Storing that hour as 60 would change a setting that
  // nobody touched, so 90 has to stay.
  config_->Execute(u"UPDATE pf_config SET timeout = 90");
  ui::Page& page = SwitchOn();
  EXPECT_EQ(page.Edit(kHours).text(), u"1");
  EnterAccount(page);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM pf_config", {u"enabled", u"timeout"}), ElementsAre("1|90"));
}

TEST_F(TrainingFoldersPageTest, TheStoresTaskIsAskedWithoutTheImapTask) {
  ui::Page& page = SwitchOn();
  EXPECT_FALSE(page.Button(kNow).enabled());
  EXPECT_TRUE(page.Item(ConfigPage::kApplyFirst).visible());
  // Counted just before Apply, so that the comparison shows exactly one refresh for it.
  const DWORD refreshes = Refreshes();
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(Refreshes(), refreshes + 1);
  EXPECT_FALSE(page.Item(ConfigPage::kApplyFirst).visible());
  ProcessNow(page, 22938);

  // Until this event exists, the press ends with 22938, as above. With it, the same press sets the
  // event and reports 22937.
  const auto event = sys::NamedEvent::Create(training::kStoreTaskEvent, true);
  ProcessNow(page);
  EXPECT_TRUE(event->IsSet());

  const auto shared = sys::NamedArea::Create(training::kImapSettingsArea, sizeof(ImapSettingsArea));
  // The assignment yields the field itself, so the reference looks into the shared area and later
  // shows whether the press wrote there.
  DWORD& revision = static_cast<ImapSettingsArea*>(shared->data())->revision = ImapSettingsArea::kNothingNew;
  ProcessNow(page, 461);
  EXPECT_EQ(revision, ImapSettingsArea::kNothingNew);

  Choose(page.Combo(kMethod), u"Web Services");
  EXPECT_TRUE(page.sheet()->Apply());
  ProcessNow(page, 459);
}

TEST_F(TrainingFoldersPageTest, TheImapTaskGetsWhatThePageShowsOnceThatHasWorked) {
  // Two characters more than the area is expected to take: the first 249 of the 251 arrive there.
  const std::string user(251, 'x');
  const testing_support::Dovecot server(
      {.users = {user}, .protocol = testing_support::DovecotOptions::kImap, .password = "s3cret"});
  config_->Execute(u"UPDATE pf_config SET enabled = 1, select_pf = 2");
  // Written before the page opens, so that the page starts from this account, which has no
  // matching password yet.
  config_->Execute(text::Format(
      u"UPDATE imap_settings SET server = '127.0.0.1', port = %d, usessl = 0, username = '%S'", server.port(), user));
  ui::Page& page = Open();
  ProcessNow(page, 22938);
  const auto event = sys::NamedEvent::Create(training::kImapTaskEvent, true);
  const auto shared = sys::NamedArea::Create(training::kImapSettingsArea, sizeof(ImapSettingsArea));
  ImapSettingsArea& area = *static_cast<ImapSettingsArea*>(shared->data());
  // Garbage in each byte makes a field that was not written, or a text without its end, show up in
  // the comparisons below.
  std::memset(&area, 0xCD, sizeof area);

  // The server wants a password, so this attempt ends with 33, and the event must stay unset.
  // After the right one is applied, the same button fills the area and sets the event.
  host_.ExpectDialog(19284, [](ui::Dialog&) {});
  ProcessNow(page, 33);
  EXPECT_FALSE(event->IsSet()) << "without the password";
  EXPECT_EQ(area.revision, ImapSettingsArea::kNothingNew);

  Type(page.Edit(kPassword), u"s3cret");
  EXPECT_TRUE(page.sheet()->Apply());
  host_.ExpectDialog(19284, [](ui::Dialog&) {});
  ProcessNow(page);
  EXPECT_TRUE(event->IsSet());
  EXPECT_EQ(area.user, user.substr(0, 249));
  EXPECT_STREQ(area.server, "127.0.0.1");
  EXPECT_STREQ(area.password, "s3cret");
  EXPECT_EQ(std::tuple(area.revision, area.port, area.use_ssl), std::tuple(0u, server.port(), 0u));
}

TEST_F(TrainingFoldersPageTest, TheTestUsesWhatIsNotStoredYet) {
  const testing_support::Dovecot server({.protocol = testing_support::DovecotOptions::kImap, .password = "s3cret"});
  ui::Page& page = SwitchOn();
  EnterAccount(page, u"s3cret");
  Type(page.Edit(kPort), text::Format(u"%d", server.port()));
  // TLS is on at first, so this click turns it off. The port typed before it stays, being neither
  // of the usual two.
  Click(page.Button(kTls));
  host_.ExpectDialog(19284, [](ui::Dialog&) {});
  host_.ExpectBox(32);
  Click(page.Button(kTest));
  // Nothing was applied, so the changes have to be dropped before the test ends.
  page.sheet()->Discard();
}

TEST_F(TrainingFoldersPageTest, TheUsualPortFollowsTheChoiceOfTls) {
  ui::Page& page = SwitchOn();
  Choose(page.Combo(kMethod), u"IMAP");
  const auto port_after_click = [&] {
    Click(page.Button(kTls));
    return *page.Edit(kPort).number();
  };
  // The first click turns TLS off and the port from 993 to 143, the second turns both back. A port
  // of one's own, 1993, outlives a further click.
  EXPECT_EQ(port_after_click(), 143);
  EXPECT_EQ(port_after_click(), 993);
  Type(page.Edit(kPort), u"1993");
  EXPECT_EQ(port_after_click(), 1993);
  page.sheet()->Discard();
}

TEST_F(TrainingFoldersPageTest, AMailServerWithoutAStoreIsNotOfferedIt) {
  frame();
  // Set before SwitchOn opens the page. Choose then returns false, because the combo box has no
  // such item.
  g_consoleSettings.m_exchangeMode = 0;
  EXPECT_FALSE(Choose(SwitchOn().Combo(kMethod), u"This server's folders"));
  frame().sheet()->Discard();
}

}  // namespace
}  // namespace console
