// The pages of mail monitoring and its rules.
#include "console/content/content_testing.h"
#include "console/testing/console_test.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr char kFolder[] = "Mail management/Mail monitoring";
constexpr char kInbound[] = "Mail management/Mail monitoring/In", kOutbound[] = "Mail management/Mail monitoring/Out";

class MonitoringPagesTest : public ConsoleTest {
 protected:
  MonitoringPagesTest() {
    AddAnnAndBob(folder());
    config_->Execute(
        u"INSERT INTO mm_profiles VALUES (1, 'In', 0, 1, 'id-bob', 0), (2, 'Out', 1, 1, 'a@b.example', 1)");
  }

  std::vector<std::string> Exceptions(const std::u16string& table) const {
    return Stored(u"SELECT * FROM " + table, {u"profile_id", u"object_id", u"object_type"});
  }
};

TEST_F(MonitoringPagesTest, EachDirectionHasItsOwnSwitch) {
  ui::Page& page = OpenPage(kFolder, 10030);
  Click(page.Button(1006));
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM email_archive_in_settings", {u"enabled"}), ElementsAre("0"));
  EXPECT_THAT(Stored(u"SELECT * FROM email_archive_out_settings", {u"enabled"}), ElementsAre("1"));
}

TEST_F(MonitoringPagesTest, TheCopiesOfANewRuleGoToAnAddressOrAUser) {
  NewItem(*this, kFolder, 1037, [&](ui::Dialog& dialog) {
    Type(dialog.Edit(1002), u"boss");
    host_.ExpectBox(128);
    Click(dialog.Button(ui::kOk));
    Type(dialog.Edit(1002), u" boss@example.com ");
    Click(dialog.Button(ui::kOk));
  })->Cancel();
  const auto pick = [&](ui::Dialog& dialog) {
    Click(dialog.Button(1003));
    ExpectPick(host_, u"ann");
    Click(dialog.Button(ui::kOk));
  };
  EXPECT_EQ(NewItem(*this, kFolder, 1037, pick, 3)->page().Edit(1001).text(), u"ann@localhost");
  EXPECT_THAT(Stored(u"SELECT * FROM mm_profiles WHERE id > 2", {u"direction", u"object_id", u"object_type"}),
              ElementsAre("0|boss@example.com|1", "1|id-ann|0"));
}

TEST_F(MonitoringPagesTest, ARulePairsUsersAndPatterns) {
  ui::Page& page = OpenPage(kInbound, 10029);
  const auto add = [&](bool is_repeated) {
    host_.ExpectDialog(23802, [&](ui::Dialog& dialog) {
      host_.ExpectMenu(2);
      host_.ExpectDialog(10037, [](ui::Dialog& patterns) {
        Type(patterns.Combo(216), u"*@example.com");
        Click(patterns.Button(ui::kOk));
      });
      Click(dialog.Button(1002));
      host_.ExpectMenu(1);
      ExpectPick(host_, u"ann");
      Click(dialog.Button(1004));
      Click(dialog.Button(ui::kOk));
    });
    if (is_repeated) host_.ExpectBox(200);
    Click(page.Button(1120));
  };
  add(false);
  add(true);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM mm_rules", {u"profile_id", u"sender", u"recipient"}),
              ElementsAre("1|*@example.com|id-ann"));
  EXPECT_THAT(Shown(OpenPage(kInbound, 10029).Rows(1056), 2), ElementsAre("*@example.com|ann@localhost"));
  EXPECT_THAT(Shown(OpenPage(kOutbound, 10029).Rows(1056)), IsEmpty());
}

TEST_F(MonitoringPagesTest, TheDirectionSaysWhichSideOfTheExceptionsIsPicked) {
  for (const auto& [rule, typed, picked] : {std::tuple(kInbound, 1024, 1032), std::tuple(kOutbound, 1032, 1024)}) {
    ui::Page& page = OpenPage(rule, 10039);
    host_.ExpectEntry(10038, 216, u"*.example.com");
    Click(page.Button(typed));
    host_.ExpectEntry(10038, 216, u"*.EXAMPLE.com");
    host_.ExpectBox(200);
    Click(page.Button(typed));
    ExpectPick(host_, u"ann");
    Click(page.Button(picked));
    EXPECT_TRUE(page.sheet()->Ok());
  }
  EXPECT_THAT(Exceptions(u"mm_sender_exclude"), ElementsAre("1|*.example.com|1", "2|id-ann|0"));
  EXPECT_THAT(Exceptions(u"mm_recipient_exclude"), ElementsAre("1|id-ann|0", "2|*.example.com|1"));
}

TEST_F(MonitoringPagesTest, StoredExceptionsThatLookAlikeAreAllKept) {
  config_->Execute(
      u"INSERT INTO mm_recipient_exclude VALUES (1, 'id-ann', 0), (1, 'ann@localhost', 5), (1, 'id-gone', 0)");
  ui::Page& page = OpenPage(kInbound, 10039);
  ExpectPick(host_, u"bob");
  Click(page.Button(1032));
  ClickHeader(page.Rows(1031), 0);
  EXPECT_THAT(Shown(page.Rows(1031)), ElementsAre("id-gone", "bob@localhost", "ann@localhost", "ann@localhost"));
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Exceptions(u"mm_recipient_exclude"),
              testing::UnorderedElementsAre("1|id-ann|0", "1|ann@localhost|5", "1|id-gone|0", "1|id-bob|0"));
}

TEST_F(MonitoringPagesTest, ExceptionsThatCouldNotBeReadAreNeverSaved) {
  config_->Execute(u"INSERT INTO mm_sender_exclude VALUES (1, 'example.com', 1)");
  config_->Execute(u"DROP TABLE mm_recipient_exclude");
  ui::Page& page = OpenPage(kInbound, 10039);
  EXPECT_FALSE(Click(page.Button(1024)));
  page.SetModified();
  page.sheet()->Ok();
  EXPECT_THAT(Exceptions(u"mm_sender_exclude"), ElementsAre("1|example.com|1"));
}

}  // namespace
}  // namespace console
