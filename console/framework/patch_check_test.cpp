// The patch node and its dialog, with the real check and a web server.
#include "console/testing/console_test.h"
#include "platform/text/convert.h"
#include "update/patchcheck/patchcheck.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"

namespace console {
namespace {

// A list with a single patch, whose last build equals the build number that the fixture sets.
std::string ListWith(const std::string& page) {
  return "<patches><patch><patchurl>" + page +
         "</patchurl><patchnameid>One</patchnameid><patchlink>http://example.com/one</patchlink>"
         "<patchcreationdate>2026-12-01</patchcreationdate><lastbuild>7</lastbuild></patch></patches>";
}

class PatchNodeTest : public ConsoleTest {
 protected:
  PatchNodeTest() {
    update_testing::SwitchUpdatesOn();
    update_testing::Key().SetNumber(u"Build", 7);
  }

  // Selects the node and expects the check's window, then a box if its number is not 0. Meanwhile
  // runs while the window is open. Verify fails the test if something expected has not come.
  const ui::Pane& Check(
      int box = 0, std::function<void(ui::Dialog&)> meanwhile = [](ui::Dialog&) {}) {
    host_.ExpectDialog(19285, std::move(meanwhile));
    if (box) host_.ExpectBox(box);
    Select("General/Patches");
    host_.Verify();
    return frame().pane();
  }

  const update_testing::UpdateServer server_;
};

TEST_F(PatchNodeTest, EachSelectionChecksAndTellsTheOutcome) {
  server_.PublishPatches(ListWith("https://example.com/patches"));
  EXPECT_EQ(Check(483).address, u"https://example.com/patches");

  server_.PublishPatches("<patches/>");
  EXPECT_EQ(Check().body, ui::Text(478));
  EXPECT_EQ(frame().pane().icon, Icon_Information);

  PatchProbe* other = nullptr;
  // A probe held by the test makes the node's own check report that one is already running.
  APC_Init(&other);
  EXPECT_EQ(Check(482).body, ui::Text(482));
  APC_Deinit(other);

  // An answer that is no list of patches counts as a failure, not as an empty list.
  server_.PublishPatches("<html>");
  EXPECT_EQ(Check(481).body, ui::Text(479));
  EXPECT_EQ(frame().pane().icon, Icon_Error);
}

TEST_F(PatchNodeTest, AServerCannotHaveALocalFileShown) {
  server_.PublishPatches(ListWith("/etc/passwd"));
  // The patches are still announced, but the path is not taken as a page, so the pane remains a
  // message.
  EXPECT_EQ(Check(483).kind, ui::Pane::Kind::kMessage);
}

TEST_F(PatchNodeTest, EscapeCancelsTheCheckAndTheDialogWaitsForItsEnd) {
  sys::Event is_asked(true);
  // This server never answers, so the check can end only by being cancelled.
  const testing_support::ScriptedWebServer silent([&](const std::string& request, testing_support::LineSocket& client) {
    is_asked.Set();
    testing_support::ScriptedWebServer::KeepSilent(request, client);
  });
  update_testing::Key(u"\\Config").SetText(u"PatchListUrl", text::FromUtf8(silent.Url()));
  const ui::Pane& pane = Check(0, [&](ui::Dialog& dialog) {
    // Escape has to wait for the request; earlier it might cancel a check that has not begun.
    EXPECT_TRUE(sys::WaitFor(is_asked, 30'000));
    ui::user::Key(dialog, ui::KeyCode::kEscape);
    // Cancelling has disabled the button, but the window closes only when the worker is done.
    EXPECT_TRUE(dialog.is_open());
    EXPECT_FALSE(dialog.Button(1001).enabled());
  });
  EXPECT_EQ(pane.body, ui::Text(480));
}

}  // namespace
}  // namespace console
