// The editor for HTML texts.
#include "console/common/html_editor.h"

#include "console/common/dialogs_testing.h"

namespace console {
namespace {

using namespace ui::user;

class HtmlEditorTest : public testing::Test, public Desk {
 protected:
  CHtmlEditorDlg editor_{[] { return PickPlaceholder({{u"List", u"[list]"}}); }};
};

TEST_F(HtmlEditorTest, ThePreviewFollowsAndTheSourceComesBackAsItWasTyped) {
  editor_.html = u"<P>Old";
  host.ExpectDialog(23800, [&](ui::Dialog& dialog) {
    EXPECT_EQ(dialog.Html(500).html(), u"<P>Old");
    Type(dialog.Edit(216), u" <B>Sent to NAME</b>\r\n<br/>");
    Select(dialog.Edit(216), 12, 16);
    for (const int button : {ui::kCancel, ui::kOk}) {
      host.ExpectDialog(155, [=](ui::Dialog& picker) { Click(picker.Button(button)); });
      Click(dialog.Button(1181));
    }
    EXPECT_EQ(dialog.Html(500).html(), dialog.Edit(216).text());
    Click(dialog.Button(ui::kOk));
  });
  EXPECT_EQ(editor_.DoModal(), ui::kOk);
  EXPECT_EQ(editor_.html, u" <B>Sent to [list]</b>\r\n<br/>");
}

}  // namespace
}  // namespace console
