// The dialog that tries an IMAP server.
#include "console/common/imap_probe_dialog.h"

#include "console/common/dialogs_testing.h"
#include "platform/testing/clock.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/scripted_imap_server.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using testing::HasSubstr;
using testing_support::Dovecot;

class ImapProbeDialogTest : public testing::Test, public Desk {
 protected:
  // The text of the box in which it ends.
  std::string Run(
      int port, std::string_view password, int box, std::function<void(ui::Dialog&)> script = [](ui::Dialog&) {}) {
    const testing_support::TestClock clock;
    CImapProbeDlg dialog;
    dialog.server = u"127.0.0.1";
    dialog.port = port;
    dialog.user = u"ann";
    dialog.password = text::FromUtf8(password);
    host.ExpectDialog(19284, std::move(script));
    host.ExpectBox(box);
    EXPECT_EQ(dialog.DoModal(), ui::kOk);
    return text::ToUtf8(host.boxes.back().text);
  }
};

// The three runs end at different points. The right password leads to message 32, a wrong one
// fails in the login step, and a port that is only reserved fails while connecting. The failure
// message must name the step, and for the login also the reason that the server gave.
TEST_F(ImapProbeDialogTest, TheMessageNamesTheStepThatHasFailed) {
  const Dovecot server({.protocol = testing_support::DovecotOptions::kImap});
  Run(server.port(), Dovecot::kPassword, 32);
  EXPECT_THAT(Run(server.port(), "wrong", 33),
              testing::AllOf(HasSubstr("The login has failed"), HasSubstr("Authentication failed")));
  EXPECT_THAT(Run(testing_support::ReservedPort().number(), "secret", 33), HasSubstr("127.0.0.1 could not be reached"));
}

TEST_F(ImapProbeDialogTest, CancelEndsItOnlyWhenTheWorkerHasEnded) {
  const testing_support::ScriptedImapServer silent({{"LOGIN", ""}});
  Run(silent.port(), "secret", 31, [&](ui::Dialog& dialog) {
    // Text 26 belongs to the login step. Waiting for it makes sure that the test is under way when
    // the keys are pressed.
    ui::Loop::RunUntil([&] { return dialog.Label(1015).text() == ui::Text(26); });
    ui::user::Key(dialog, ui::KeyCode::kEnter);
    ui::user::Key(dialog, ui::KeyCode::kEscape);
    // Neither key closes the dialog at once. The disabled button shows that Cancel was heard, and
    // message 31 follows when the worker has ended.
    EXPECT_TRUE(dialog.is_open());
    EXPECT_FALSE(dialog.Item(ui::kCancel).enabled());
  });
}

}  // namespace
}  // namespace console
