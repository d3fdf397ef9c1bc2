// The pages of auto-replies.
#include "console/testing/console_test.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

class AutoReplyPageTest : public ConsoleTest {
 protected:
  ui::Page& Open() {
    config_->Execute(
        u"INSERT INTO autoreplies VALUES (1, 'info@localhost', 'Prices', 1, 'info@localhost', 'Thanks', 'Dear you', "
        u"'/a.pdf;/A.pdf;/unfinished', 1, 0)");
    return OpenPage("Mail management/Auto-replies/info@localhost", 213);
  }

  void Choose(ui::ButtonControl& button, const std::string& path, int box = 0) {
    host_.ExpectFile(ui::FileChoice{path});
    if (box) host_.ExpectBox(box);
    Click(button);
  }
};

TEST_F(AutoReplyPageTest, ItNeedsAddressesAndASubjectThatItGoesBy) {
  ui::Page& page = Open();
  for (const auto& [edit, box] : {std::pair(1179, 128), std::pair(1229, 128), std::pair(1009, 376)}) {
    Type(page.Edit(edit), u"");
    host_.ExpectBox(box);
    EXPECT_FALSE(page.sheet()->Apply());
    EXPECT_EQ(page.focused(), &page.Edit(edit));
    Type(page.Edit(edit), u"sales@localhost");
  }
  Click(page.Button(1180));
  EXPECT_FALSE(page.Edit(1009).enabled());
  Click(page.Button(1020));
  ui::user::Select(page.Edit(216), 5, 8);
  host_.ExpectDialog(155, [](ui::Dialog& picker) { DoubleClick(picker.Rows(1022), 2); });
  Click(page.Button(1181));
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM autoreplies", {u"recipient", u"include_subject", u"subject", u"auto_reply_text",
                                                    u"include_email_sent", u"include_tracking_no"}),
              ElementsAre("sales@localhost|0|sales@localhost|Dear [Name_From]|1|1"));
}

TEST_F(AutoReplyPageTest, OnlyLocalFilesWithoutASemicolonAreAttachedAndEachOnce) {
  ui::Page& page = Open();
  Choose(page.Button(1120), "//server/b.pdf", 244);
  Choose(page.Button(1120), "/b;c.pdf", 525);
  Choose(page.Button(1120), "/a.PDF", 200);
  EXPECT_FALSE(page.modified());
  Choose(page.Button(1120), "/b.pdf");
  EXPECT_TRUE(page.sheet()->Apply());
  Type(page.Edit(216), u"Once more");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM autoreplies", {u"auto_reply_attach"}), ElementsAre("/a.pdf;/A.pdf;/b.pdf;"));

  page.Rows(1014).SelectAll();
  host_.ExpectBox(20508);
  Click(page.Button(1121));
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM autoreplies", {u"auto_reply_attach"}), ElementsAre(""));
}

TEST_F(AutoReplyPageTest, ALongTextComesBackWholeFromItsFileAndFailuresAreTold) {
  ui::Page& page = Open();
  const std::u16string text = u"Grüße\r\n" + std::u16string(70000, u'x') + u"\r\n";
  Type(page.Edit(216), text);
  Choose(page.Button(1029), folder() + "/none/reply.txt", 23821);
  Choose(page.Button(1029), folder() + "/reply.txt");
  Type(page.Edit(216), u"Other");
  Choose(page.Button(1103), folder() + "/none/reply.txt", 23820);
  EXPECT_EQ(page.Edit(216).text(), u"Other");
  Choose(page.Button(1103), folder() + "/reply.txt");
  EXPECT_TRUE(page.Edit(216).text() == text);
}

}  // namespace
}  // namespace console
