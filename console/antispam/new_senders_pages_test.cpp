// The pages of the check for new senders.
#include "console/testing/console_test.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

class NewSendersPagesTest : public ConsoleTest {
 protected:
  // The answers are queued before the click, because the click runs the dialog to its end. `box`
  // is the number of a message expected after the dialog, 0 for none.
  void Add(ui::Page& page, std::u16string address, int box = 0) {
    host_.ExpectDialog(10022, [=](ui::Dialog& dialog) {
      Type(dialog.Edit(216), address);
      Click(dialog.Button(ui::kOk));
    });
    if (box) host_.ExpectBox(box);
    Click(page.Button(1090));
  }
  std::vector<std::string> Table() const {
    return Stored(u"SELECT * FROM firstsender_mimeexceptionlist ORDER BY id", {u"id", u"entry"});
  }
};

// Both kinds of whitelist are switched off first. The detour over page 1130 is needed: coming back
// to 1127 is what makes the page look at the changed ipallow.
TEST_F(NewSendersPagesTest, TheSwitchNeedsAWhitelist) {
  config_->Execute(u"UPDATE antispam2 SET checkwhitelist = 0");
  config_->Execute(u"UPDATE autoallowplugin SET enable_autoallowfiltering = 0");
  ui::Page& page = OpenPage("Anti-spam/New senders", 1127);
  EXPECT_FALSE(page.Button(1229).enabled());
  page.sheet()->Show(1130);
  config_->Execute(u"UPDATE edt SET ipallow = 1");
  EXPECT_TRUE(page.sheet()->Show(1127).Button(1229).enabled());
}

// The first Apply fails because the switch is on and the list empty. The second spelling of the
// sales address differs only in case, so it is refused and uses up no id: jobs gets 3.
TEST_F(NewSendersPagesTest, ExceptionsNeedAnAddressAndTheFirstIdIsTwo) {
  ui::Page& page = OpenPage("Anti-spam/New senders", 1130);
  Click(page.Button(1247));
  host_.ExpectBox(22310);
  EXPECT_FALSE(page.sheet()->Apply());
  Add(page, u"sales@example.com");
  Add(page, u"SALES@example.com", 200);
  Add(page, u"jobs@example.com");
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("2|sales@example.com", "3|jobs@example.com"));
}

TEST_F(NewSendersPagesTest, ARemovedIdIsNotGivenOutBeforeTheSave) {
  config_->Execute(u"UPDATE edt SET firstsender_mimeexceptions = 1");
  config_->Execute(u"INSERT INTO firstsender_mimeexceptionlist VALUES (5, 'a@example.com'), (9, 'Z@example.com')");
  ui::Page& page = OpenPage("Anti-spam/New senders", 1130);
  EXPECT_THAT(Shown(page.Rows(1250)), ElementsAre("Z@example.com", "a@example.com"));
  // Reverses the order to a, Z, so row 1 is the address with id 9. Its removal is not saved when b
  // is added, hence b gets 10 and not 6.
  ClickHeader(page.Rows(1250), 0);
  Click(page.Rows(1250), 1);
  EXPECT_FALSE(page.modified()) << "a selection is no change";
  host_.ExpectBox(127);
  Click(page.Button(1249));
  Add(page, u"b@example.com");
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("5|a@example.com", "10|b@example.com"));
}

}  // namespace
}  // namespace console
