// The frame with the console's nodes: the tree, the pane, and sheets.
#include "console/framework/config_page.h"
#include "console/testing/console_test.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr char kPath[] = "Anti-spam/Anti-spam settings", kFilter[] = "Anti-spam/Filters/SPF";

// Only for its controls, it has the dialog file of the DNS server's page.
struct PlainPage final : ConfigPage {
  PlainPage() : ConfigPage(1134, {u"load (0x%X)", u"save (0x%X)"}) {}
};

class FrameTest : public ConsoleTest {
 protected:
  // Not done by the fixture itself, because some tests need the node without a page or with one of
  // their own.
  void HangIn() { place_.emplace(SheetId::kAntiSpamSettings, 1, MakePage<PlainPage>); }

  std::optional<PagePlace> place_;
};

TEST_F(FrameTest, AFolderListsItsChildrenAndLeadsToThem) {
  Select("Anti-spam");
  const ui::TreeItem& folder = frame().selected();
  ASSERT_EQ(frame().pane().kind, ui::Pane::Kind::kList);
  ASSERT_EQ(frame().pane().rows.size(), folder.children.size());
  // Opening the last row has to lead to the last child, which shows that rows and children have
  // the same order.
  frame().SelectRow(folder.children.size() - 1);
  frame().DoDefault();
  EXPECT_EQ(&frame().selected(), folder.children.back().get());
  EXPECT_EQ(frame().pane().kind, ui::Pane::Kind::kMessage);

  Select("Anti-spam/Quarantine");
  EXPECT_EQ(frame().pane().kind, ui::Pane::Kind::kMessage);
  ASSERT_EQ(frame().pane().rows.size(), 1u);
  EXPECT_EQ(frame().pane().rows[0].cells, (std::vector{ui::Text(706), ui::Text(20230)}));
}

TEST_F(FrameTest, WhatIsShownFollowsTheDatabaseWhoeverHasChangedIt) {
  using testing::StartsWith;
  struct SwitchPage final : ConfigPage {
    SwitchPage() : ConfigPage(1134, {u"load (0x%X)", u"save (0x%X)"}) {}
    void Save() override { ExecuteConfig(u"UPDATE spfmain SET rejlevel = 1"); }
  };
  place_.emplace(SheetId::kSpf, 1, MakePage<SwitchPage>);
  const auto status = [this] { return text::ToUtf8(frame().status()); };
  config_->Execute(u"UPDATE spfmain SET rejlevel = 0");
  ui::Sheet& sheet = OpenSheet(kFilter);
  // Read once by hand, since the observer is called only on a change.
  std::string seen = status();
  frame().Observe([&](ui::Frame::Change) { seen = status(); });
  EXPECT_THAT(seen, StartsWith("Off."));
  // Only a marked page is saved, and its save sets `rejlevel` to 1, which counts as on.
  sheet.page().SetModified();
  EXPECT_TRUE(sheet.Apply());
  // The loop has not run since Apply, so the new status must have come from within that call.
  EXPECT_THAT(seen, StartsWith("On:")) << "at once";

  Select("Anti-spam/Filters");
  const auto is_off = [this] {
    for (const ui::Pane::Row& row : frame().pane().rows)
      if (row.cells[0] == u"SPF") return row.cells[1].starts_with(u"Off.");
    return false;
  };
  EXPECT_FALSE(is_off());
  // Written past the console's pages, as another console would do it, so nothing tells the frame
  // directly.
  config_->Execute(u"UPDATE spfmain SET rejlevel = 0");
  // The frame has to notice by itself while the loop runs.
  ui::Loop::RunUntil(is_off);
  // The observer refers to local variables of this test, so it has to go before they do.
  frame().Observe({});
}

TEST_F(FrameTest, ANodeHasOneSheetAndNoneWithoutPages) {
  Select(kPath);
  // No page is hung into this node's sheet yet, so there are no properties to offer.
  EXPECT_FALSE(frame().actions().Has(MMC_VERB_PROPERTIES));
  HangIn();
  ui::Sheet& sheet = OpenSheet(kPath);
  // Asking again must give the sheet that is already open, not a second one.
  EXPECT_EQ(&OpenSheet(kPath), &sheet);
  EXPECT_EQ(host_.sheets.size(), 1u);
  sheet.Cancel();
  EXPECT_EQ(frame().sheet(), nullptr);
}

TEST_F(FrameTest, ASheetThatFailsToOpenLeavesNothingBehind) {
  struct FailingPage final : ConfigPage {
    FailingPage() : ConfigPage(1134, {u"load (0x%X)", u"save (0x%X)"}) {}
    // Thrown while the sheet is being opened, which is later than the making of the page.
    void Loaded() override { throw std::range_error("no such luck"); }
  };
  place_.emplace(SheetId::kAntiSpamSettings, 1, MakePage<FailingPage>);
  EXPECT_THROW(OpenSheet(kPath), std::range_error);
  // A half-open sheet left behind could keep the frame from closing.
  EXPECT_TRUE(frame().Close());

  // Replaces the failing page, so the same node must now open as if nothing had happened.
  HangIn();
  EXPECT_TRUE(OpenSheet(kPath).is_open());
}

TEST_F(FrameTest, ClosingAsksOnlyAboutUnsavedChanges) {
  HangIn();
  OpenSheet(kPath);
  // The sheet is open but unchanged, so no question is expected.
  EXPECT_TRUE(frame().Close());

  // Clicking a control marks the page as changed, as a user would.
  ui::user::Click(OpenSheet(kPath).page().Button(1280));
  // The answer has to be set before Close asks. No keeps both the frame and the sheet with its
  // change.
  host_.ExpectBox(ui::Frame::kDiscardQuestion, ui::kNo);
  EXPECT_FALSE(frame().Close());
  EXPECT_EQ(host_.sheets.size(), 1u);
  // The same change is still unsaved, so the question comes again, and Yes discards the sheet.
  host_.ExpectBox(ui::Frame::kDiscardQuestion, ui::kYes);
  EXPECT_TRUE(frame().Close());
  EXPECT_TRUE(host_.sheets.empty());
}

}  // namespace
}  // namespace console
