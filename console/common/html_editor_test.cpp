// The editor for HTML texts.
#include "console/common/html_editor.h"

#include "console/common/dialogs_testing.h"
#include "platform/ui/sheet.h"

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
    // Counting from 0, `<B>` stands at 1 to 3 and "Sent to " at 4 to 11, so 12 to 16 selects NAME,
    // the end left out.
    Select(dialog.Edit(216), 12, 16);
    // The picker is cancelled first and accepted second. Cancelling must insert nothing, since the
    // result holds [list] once, in the place of NAME.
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

TEST_F(HtmlEditorTest, EscapeDropsOnlyWhatMayGo) {
  host.ExpectDialog(23800, [&](ui::Dialog& dialog) {
    Type(dialog.Edit(216), u"<p>An hour's work</p>");
    // The question comes because something was typed. No leaves the dialog open with its text, so
    // the same key asks again.
    host.ExpectBox(ui::Sheet::kDiscardQuestion, ui::kNo);
    Key(dialog, ui::KeyCode::kEscape);
    EXPECT_TRUE(dialog.is_open());
    host.ExpectBox(ui::Sheet::kDiscardQuestion, ui::kYes);
    Key(dialog, ui::KeyCode::kEscape);
  });
  EXPECT_EQ(editor_.DoModal(), ui::kCancel);

  // Nothing has been typed this time, so Escape closes the dialog without the question.
  host.ExpectDialog(23800, [](ui::Dialog& dialog) { Key(dialog, ui::KeyCode::kEscape); });
  EXPECT_EQ(editor_.DoModal(), ui::kCancel);
}

}  // namespace
}  // namespace console
