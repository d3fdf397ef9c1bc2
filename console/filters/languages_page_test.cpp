// The languages page's own rules.
#include "console/testing/console_test.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

class LanguagesPageTest : public ConsoleTest {
 protected:
  ui::Page& Open() { return OpenPage("Anti-spam/Filters/Header checks", 10034); }
  std::vector<std::string> Groups() const { return Stored(u"SELECT * FROM antispam2_charsets ORDER BY 1", {u"grpid"}); }
};

// Typing Cyr moves to the row of group 5 without changing the page; the space bar then ticks it.
// Group 99 has no row, so the save leaves it out, and 5 and 8 remain.
TEST_F(LanguagesPageTest, ATickByTheSpaceBarIsSaved) {
  config_->Execute(u"UPDATE antispam2 SET enable_charsets = 1");
  config_->Execute(u"INSERT INTO antispam2_charsets VALUES (8), (99)");
  ui::Page& page = Open();
  Type(page.Rows(1012), u"Cyr");
  EXPECT_FALSE(page.modified());
  Key(page.Rows(1012), ui::KeyCode::kSpace);
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Groups(), ElementsAre("5", "8"));
}

// The page opens with 2 and 8 and takes over 4 for 2 at the refresh. The change from 4 to 3 comes
// after that, unseen by the page, so saving must merge it with the new tick: 3 and 8 from the
// table, 5 from here.
TEST_F(LanguagesPageTest, WhatAnotherConsoleHasTickedMeanwhileStays) {
  config_->Execute(u"INSERT INTO antispam2_charsets VALUES (2), (8)");
  config_->Execute(u"UPDATE antispam2 SET enable_charsets = 1");
  ui::Page& page = Open();
  config_->Execute(u"UPDATE antispam2_charsets SET grpid = 4 WHERE grpid = 2");
  page.OnRefresh();
  config_->Execute(u"UPDATE antispam2_charsets SET grpid = 3 WHERE grpid = 4");
  Type(page.Rows(1012), u"Cyr");
  Key(page.Rows(1012), ui::KeyCode::kSpace);
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Groups(), ElementsAre("3", "5", "8"));
}

// The same empty set is refused in mode 0 and accepted in mode 1, where the warning is shown.
TEST_F(LanguagesPageTest, OnlyBlockingTheTickedGroupsNeedsOne) {
  ui::Page& page = Open();
  Click(page.Button(1011));
  host_.ExpectBox(340);
  EXPECT_FALSE(page.sheet()->Apply());
  Click(page.Button(1014));
  EXPECT_TRUE(page.Item(1015).visible());
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam2", {u"enable_charsets", u"charsets_mode"}), ElementsAre("1|1"));
}

}  // namespace
}  // namespace console
