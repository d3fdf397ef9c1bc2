// The pages of the whitelists.
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;
using testing::IsEmpty;

enum { kAddresses = 22300, kLearnt, kBodyWords, kSubjectWords, kNetworks };
enum { kList = 1001, kWelcome = 1018, kOn = 1052, kImport = 1103, kAdd = 1120, kRemove, kEdit, kExport = 4049 };

class WhitelistPagesTest : public ConsoleTest {
 protected:
  ui::Page& Show(int page) { return OpenPage("Anti-spam/Whitelists", page); }
  bool Apply() { return frame().sheet()->Apply(); }

  com::Ptr<_Recordset> OfLearnt(std::u16string_view statement) const {
    const com::Ptr<_Connection> learnt = ado::OpenFile(folder() + "/autoallow.mdb");
    return learnt->Execute(statement);
  }
  void Fill() const {
    config_->Execute(u"INSERT INTO antispam2_whitelist (entry, type, description) VALUES ('b@ü.example', 1, '\"\\')");
    OfLearnt(u"INSERT INTO autoallow (entry) VALUES ('A@x.example'), ('b@ü.example'), ('c@x.example')");
  }
  std::u16string LearntAddresses() const {
    return OfLearnt(u"SELECT group_concat(entry) AS list FROM autoallow")->Field(u"list").Text();
  }
  std::vector<std::string> Entries() const {
    return Stored(u"SELECT * FROM antispam2_whitelist", {u"entry", u"type", u"description"});
  }

  // Positions count in the list as it stands, so of several rows the last must go first. The box
  // is announced before the click that brings it up.
  void Remove(ui::Page& page, size_t position) {
    ui::user::Select(page.Rows(kList), {position});
    host_.ExpectBox(127);
    Click(page.Button(kRemove));
  }
};

TEST_F(WhitelistPagesTest, RemovingALearntAddressDeletesThatRowAloneAndOnlyOnApply) {
  Fill();
  ui::Page& page = Show(kAddresses);
  EXPECT_THAT(Shown(page.Rows(kList), 2), ElementsAre("a@x.example|Learnt sender", "b@ü.example|Sender in the header",
                                                      "b@ü.example|Learnt sender", "c@x.example|Learnt sender"));
  Remove(page, 2);
  Remove(page, 0);
  OfLearnt(u"INSERT INTO autoallow (entry) VALUES ('d@x.example')");
  EXPECT_EQ(LearntAddresses(), u"A@x.example,b@ü.example,c@x.example,d@x.example");
  host_.ExpectEntry(129, 1182, u"e@x.example");
  Click(page.Button(kAdd));
  config_->Execute(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('robot@x.example', 1)");
  ASSERT_TRUE(Apply());
  EXPECT_EQ(LearntAddresses(), u"c@x.example,d@x.example");
  EXPECT_THAT(Entries(), ElementsAre("b@ü.example|1|\"\\", "e@x.example|5|", "robot@x.example|1|"));
}

TEST_F(WhitelistPagesTest, TheListIsStoredWhileTheLearntAddressesAreLockedAndThoseFollowLater) {
  Fill();
  ui::Page& page = Show(kAddresses);
  Remove(page, 0);
  host_.ExpectEntry(129, 1182, u"e@x.example");
  Click(page.Button(kAdd));
  std::optional<ado::Transaction> lock(ado::OpenFile(folder() + "/autoallow.mdb"));
  ASSERT_TRUE(Apply());
  EXPECT_EQ(Entries().size(), 2u);
  EXPECT_EQ(LearntAddresses(), u"A@x.example,b@ü.example,c@x.example");
  lock.reset();
  for (int tries = 0; tries < 1000 && LearntAddresses().starts_with(u"A"); ++tries) sys::Sleep(10);
  EXPECT_EQ(LearntAddresses(), u"b@ü.example,c@x.example");
}

TEST_F(WhitelistPagesTest, LearntAddressesFollowTheirSwitchAndAreNotForgottenByIt) {
  Fill();
  ui::Page& page = Show(kAddresses);
  Remove(page, 0);
  Click(Show(kLearnt).Button(kWelcome));
  EXPECT_THAT(Shown(Show(kAddresses).Rows(kList)), ElementsAre("b@ü.example"));
  // Back on, the list has three rows and not four: the removal made before the switch was touched
  // is still pending, and Ok carries it out even with the switch off.
  Click(Show(kLearnt).Button(kWelcome));
  EXPECT_EQ(Show(kAddresses).Rows(kList).size(), 3u);
  Click(Show(kLearnt).Button(kWelcome));
  Show(kAddresses);
  ASSERT_TRUE(frame().sheet()->Ok());
  EXPECT_EQ(LearntAddresses(), u"b@ü.example,c@x.example");
  EXPECT_EQ(Show(kAddresses).Rows(kList).size(), 1u);
}

TEST_F(WhitelistPagesTest, FilesNeitherHoldNorReplaceLearntAddresses) {
  Fill();
  const std::string file = folder() + "/list.xml";
  ui::Page& page = Show(kAddresses);
  host_.ExpectFile({{file}});
  host_.ExpectBox(20015);
  Click(page.Button(kExport));
  Remove(page, 1);
  ASSERT_TRUE(Apply());
  EXPECT_THAT(Entries(), IsEmpty());

  host_.ExpectFile({{file, true}});
  host_.ExpectBox(20012);
  Click(page.Button(kImport));
  ASSERT_TRUE(Apply());
  EXPECT_EQ(page.Rows(kList).size(), 4u);
  EXPECT_THAT(Entries(), ElementsAre("b@ü.example|1|\"\\"));
  EXPECT_EQ(LearntAddresses(), u"A@x.example,b@ü.example,c@x.example");
}

TEST_F(WhitelistPagesTest, WithoutTheLearntAddressesTheEntriesCanStillBeChanged) {
  sys::ReplaceFile(folder() + "/autoallow.mdb", "damaged, and long enough not to pass for an empty database");
  ui::Page& page = Show(kAddresses);
  EXPECT_TRUE(page.Item(1003).visible());
  host_.ExpectEntry(129, 1182, u"e@x.example");
  Click(page.Button(kAdd));
  ASSERT_TRUE(Apply());
  EXPECT_THAT(Entries(), ElementsAre("e@x.example|5|"));
}

TEST_F(WhitelistPagesTest, NewSendersGoesOffWithTheLastWhitelist) {
  config_->Execute(u"UPDATE edt SET firstsender = 1");
  // The first two clicks switch off lists that start switched on, the third switches the networks
  // on. One whitelist is then left, and the first Apply brings no box.
  Click(Show(kAddresses).Button(kOn));
  Click(Show(kLearnt).Button(kWelcome));
  Click(Show(kNetworks).Button(kOn));
  ASSERT_TRUE(Apply());
  Click(Show(kNetworks).Button(kOn));
  host_.ExpectBox(20203);
  ASSERT_TRUE(Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM edt", {u"firstsender"}), ElementsAre("0"));
}

TEST_F(WhitelistPagesTest, AWordIsEditedButNotIntoAnother) {
  config_->Execute(u"INSERT INTO keywordallowsubject VALUES ('blue'), ('red')");
  ui::Page& page = Show(kSubjectWords);
  Click(page.Button(kOn));
  // RED differs from the stored red in case alone, so blue cannot become it and box 200 comes up.
  host_.ExpectEntry(4032, 1015, u"RED");
  host_.ExpectBox(200);
  DoubleClick(page.Rows(kList), 0);
  // A comma separates words: yellow takes the place of blue, and RED is dropped without a box
  // since red is there.
  host_.ExpectEntry(4032, 1015, u"yellow, RED");
  Key(page.Rows(kList), ui::KeyCode::kF2);
  ASSERT_TRUE(Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM keywordallowsubject", {u"word"}), ElementsAre("red", "yellow"));
  EXPECT_THAT(Stored(u"SELECT * FROM keywordallowbody", {u"word"}), IsEmpty());
}

TEST_F(WhitelistPagesTest, NetworksAreJudgedAsTheFilterReadsThem) {
  config_->Execute(u"INSERT INTO ipallow (ip, mask) VALUES ('192.0.2.7', NULL), ('198.51.100.0', '255.255.255.0')");
  ui::Page& page = Show(kNetworks);
  Click(page.Button(kOn));
  EXPECT_THAT(Shown(page.Rows(kList), 2), ElementsAre("192.0.2.7|Not valid, so ignored", "198.51.100.0|255.255.255.0"));
  for (const size_t position : {0, 1}) {
    ui::user::Select(page.Rows(kList), {position});
    host_.ExpectEntry(1126, 1183, u"Ours");
    Click(page.Button(kEdit));
  }

  host_.ExpectEntry(1126, 1381, u"198.51.100.0/24");
  host_.ExpectBox(200);
  Click(page.Button(kAdd));
  host_.ExpectEntry(1126, 1381, u"2001:db8::/32");
  Click(page.Button(kAdd));
  host_.ExpectDialog(1126, [](ui::Dialog& dialog) {
    Click(dialog.Button(1219));
    Type(dialog.Edit(1406), u"203.0.113.0");
    Type(dialog.Edit(1407), u"255.255.255.0");
    Click(dialog.Button(ui::kOk));
  });
  Click(page.Button(kAdd));
  ASSERT_TRUE(Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM ipallow", {u"ip", u"mask", u"description"}),
              ElementsAre("192.0.2.7|255.255.255.255|Ours", "198.51.100.0|255.255.255.0|Ours", "2001:db8::/32||",
                          "203.0.113.0|255.255.255.0|"));
}

}  // namespace
}  // namespace console
