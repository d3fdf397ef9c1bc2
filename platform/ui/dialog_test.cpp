// Controls, dialogs, the loop, sheets and wizards, under the scripted host.
#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/ui/loop.h"
#include "platform/ui/sheet.h"
#include "platform/ui/testing/scripted_host.h"
#include "platform/ui/testing/test_resources.h"
#include "platform/ui/user.h"

namespace ui {
namespace {

// The word "first" starts a group of radio buttons: 10 and 11 exclude each other, while 13 stands
// apart. Edit 12 is indented under radio 11 and so is its child. Pages 2 to 4 all have a check 10,
// so an id needs to be unique only within its own dialog.
const Resources kResources = ResourcesFrom({{"d.dialog", R"(dialog 1
  radio 10 first
  radio 11
    edit 12 limit 3
  combo 16 editable limit 3
  edit 17 lines 3
  edit 18 entries
  radio 13 first
  edit 14 digits spin 5 30
  week 15
)"},
                                            {"a.dialog", "page 2\n  check 10"},
                                            {"b.dialog", "page 3\n  check 10"},
                                            {"c.dialog", "page 4\n  check 10"},
                                            {"strings.txt", "20007 At most %lu characters\n20008 Discard? [Yes|*No]"}});

class DialogTest : public testing::Test {
 protected:
  // Declared before the dialog, so the host is destroyed after it.
  ScriptedHost host_;
  Dialog dialog_{1, kResources};
};

TEST_F(DialogTest, OnlyAPersonsClickAndADifferentTextAreReported) {
  std::vector<int> ids;
  dialog_.OnEvery([&](const Report& report) { ids.push_back(report.id); });
  dialog_.Open();
  // Choose is a call by code and reports nothing; the click on 11 does, and it also takes the
  // check from 10. The first SetText below changes the text and reports 12, the second sets the
  // same text and is silent.
  dialog_.Button(10).Choose();
  dialog_.Button(13).Choose();
  user::Click(dialog_.Button(11));
  dialog_.Edit(12).SetText(u"x");
  dialog_.Edit(12).SetText(u"x");
  EXPECT_THAT(ids, testing::ElementsAre(11, 12));
  EXPECT_FALSE(dialog_.Button(10).checked());
  EXPECT_TRUE(dialog_.Button(13).checked());
  // Disabling the radio button reaches its child, so nothing can be typed into edit 12.
  dialog_.Button(11).Enable(false);
  EXPECT_FALSE(user::Type(dialog_.Edit(12), u"y"));
  EXPECT_THROW(dialog_.Combo(12), std::out_of_range);
}

TEST_F(DialogTest, FieldsKeepToTheirLimits) {
  dialog_.Open();
  // The x is dropped, which leaves 29; five steps up would give 34, and the spin range stops it at
  // 30.
  user::Type(dialog_.Edit(14), u"2x9");
  user::Step(dialog_.Edit(14), 5);
  EXPECT_EQ(dialog_.Edit(14).number(), 30);
  // The two corners may come in either order: days 0 to 1, hours 22 to 23. An hour's bit is day *
  // 24 + hour, so day 0 sets bits 22 and 23 and day 1 sets bits 46 and 47.
  user::Mark(dialog_.Week(15), 1, 23, 0, 22, true);
  EXPECT_EQ(dialog_.Week(15).hours(), WeekControl::Hours(3ull << 22 | 3ull << 46));
}

TEST_F(DialogTest, WhatIsTooLongIsRefusedAndNotCut) {
  host_.ExpectDialog(1, [&](Dialog& dialog) {
    dialog.Button(10).Choose();
    dialog.Edit(12).SetText(u"stored");  // it stays, and can be changed
    user::Type(dialog.Edit(12), u"store!");
    user::Type(dialog.Combo(16), u"abcd");
    // The box must be announced before the click that brings it up. Edit 12 also exceeds its limit
    // of 3, but "store!" is no longer than the stored text, so the focus goes to combo 16 with its
    // four characters.
    host_.ExpectBox(Dialog::kTooLong);
    user::Click(dialog.Button(kOk));
    EXPECT_EQ(dialog.focused(), &dialog.Item(16));
    EXPECT_EQ(dialog.Combo(16).text(), u"abcd");
    user::Type(dialog.Combo(16), u"abc");
    user::Type(dialog.Edit(12), u"longer than it was");
    host_.ExpectBox(Dialog::kTooLong);
    user::Click(dialog.Button(kOk));
    // A hidden field is out of a person's reach, so its long text no longer holds up OK.
    dialog.Edit(12).Show(false);
    user::Click(dialog.Button(kOk));
  });
  EXPECT_EQ(dialog_.DoModal(), kOk);
}

TEST_F(DialogTest, AFieldOfOneLineTakesABreakForABlank) {
  dialog_.Open();
  // Breaks at either end vanish and the inner CR LF counts as one. The limit of 3 does not cut the
  // text while it is typed.
  user::Type(dialog_.Edit(12), u"\r\nSPAM or\r\nham\n");
  EXPECT_EQ(dialog_.Edit(12).text(), u"SPAM or ham");
  user::Type(dialog_.Edit(18), u"casino\r\ndear friend\n");
  EXPECT_EQ(dialog_.Edit(18).text(), u"casino, dear friend");
  user::Type(dialog_.Combo(16), u"a\u2028b\n");
  EXPECT_EQ(dialog_.Combo(16).text(), u"a b");
  user::Type(dialog_.Edit(17), u"a\r\nb\r\n");
  EXPECT_EQ(dialog_.Edit(17).text(), u"a\r\nb\r\n");
}

TEST_F(DialogTest, ADialogOutlastsItsWorker) {
  sys::Event cancelled(true);
  std::string steps;
  host_.ExpectDialog(1, [&](Dialog& dialog) {
    // While the worker runs EndDialog is refused, so Escape leaves the dialog open. The event then
    // lets the worker go on to throw, and the second function gets that exception on the loop,
    // where ending with 7 is accepted. The captured locals outlive the worker because DoModal
    // returns only after that.
    dialog.StartWorker(
        [&] {
          Loop::Post([&] { steps += "posted "; });
          Loop::Send([&] {
            user::Key(dialog, KeyCode::kEscape);
            steps += dialog.is_open() ? "stayed " : "closed ";
            cancelled.Set();
          });
          sys::WaitFor(cancelled);
          throw std::runtime_error("cancelled");
        },
        [&](std::exception_ptr fault) { dialog.EndDialog(fault ? 7 : kOk); });
  });
  EXPECT_EQ(dialog_.DoModal(), 7);
  EXPECT_EQ(steps, "posted stayed ");
}

TEST_F(DialogTest, WaitsKeepTheLoopGoingAndGoByTheClock) {
  testing_support::TestClock clock;
  // This is 16 short of 2^32, so a 32-bit count of milliseconds that began at zero would wrap
  // during the wait below.
  clock.Sleep(0xFFFFFFF0);
  sys::Event never(true);
  // The wait itself has to run this handler, which moves the test clock on by the full hour; the
  // wait then times out.
  Loop::Post([&] { clock.Sleep(3'600'000); });
  EXPECT_FALSE(Loop::Wait(never, 3'600'000));
  // An exception from a handler on the loop comes back through Send and out of Await.
  EXPECT_THROW(Loop::Await([] { Loop::Send([] { throw std::range_error("in the handler"); }); }), std::range_error);
}

// Logs the calls a sheet makes to a page as step name plus page id, in a string shared by all
// three pages. Leaving is refused while check 10 is checked, and applying while applies is false.
struct Recorder : Page {
  Recorder(int id, std::string& steps) : Page(id, kResources), steps(steps) {}
  bool Note(const char* step, bool result = true) {
    steps += step + std::to_string(id()) + " ";
    return result;
  }
  void OnInitDialog() override { Note("init"); }
  bool OnKillActive() override { return Note("leave", !Button(10).checked()); }
  bool OnApply() override { return Note("apply", applies); }
  int OnWizardNext() override { return next; }
  std::string& steps;
  bool applies = true;
  int next = kNeighbour;
};

class SheetTest : public DialogTest {
 protected:
  // The order matters: the pages refer to the string and the sheet to the pages, and members are
  // destroyed in reverse.
  std::string steps_;
  Recorder a_{2, steps_}, b_{3, steps_}, c_{4, steps_};
  Sheet sheet_{u"Sheet", {&a_, &b_, &c_}};
};

TEST_F(SheetTest, ShownPagesAreAppliedUntilOneRefuses) {
  sheet_.Open([&] { steps_ += "closed"; });
  a_.SetModified();
  user::Click(a_.Button(10));
  // Refused by page 2, whose box is checked, so the log gains a leave2 without an init.
  EXPECT_FALSE(sheet_.Turn(2));
  user::Click(a_.Button(10));
  sheet_.Show(4);
  a_.applies = false;
  EXPECT_FALSE(sheet_.Ok());
  EXPECT_EQ(sheet_.current(), 0u);
  EXPECT_TRUE(sheet_.modified());
  a_.applies = true;
  EXPECT_TRUE(sheet_.Ok());
  // Page 3 was never shown, so it is neither initialized nor applied. The first Ok stops at apply2
  // and returns to page 2, which is why the second one starts with leave2.
  EXPECT_EQ(steps_, "init2 leave2 leave2 init4 leave4 apply2 leave2 apply2 apply4 closed");
  EXPECT_FALSE(a_.has_controls());
}

TEST_F(SheetTest, ItIsNotClosedUnderAHandler) {
  // Cancel is refused while the click handler has not returned; the same call succeeds afterwards.
  a_.On(Event::kClicked, {10}, [&] { EXPECT_FALSE(sheet_.Cancel()); });
  sheet_.Open();
  user::Click(a_.Button(10));
  EXPECT_TRUE(sheet_.Cancel());
}

TEST_F(SheetTest, ChangesAreDroppedOnlyAfterAQuestionWhoseDefaultKeepsThem) {
  sheet_.Open();
  a_.SetModified();
  host_.ExpectBox(Sheet::kDiscardQuestion, kNo);
  EXPECT_FALSE(sheet_.Cancel());
  EXPECT_TRUE(sheet_.modified());
  EXPECT_EQ(host_.boxes.back().preset, size_t(kNo));
  host_.ExpectBox(Sheet::kDiscardQuestion, kYes);
  EXPECT_TRUE(sheet_.Cancel());
}

TEST_F(SheetTest, AWizardGoesBackTheWayItCame) {
  // Page 2 leads straight to page 4, so Back has to return to page 2 and not to page 3.
  a_.next = 4;
  host_.ExpectWizard([&](Sheet& wizard) {
    EXPECT_FALSE(wizard.Back() || wizard.Finish());
    EXPECT_TRUE(wizard.Next() && wizard.Back());
    EXPECT_EQ(wizard.current(), 0u);
    EXPECT_TRUE(wizard.Next() && wizard.Finish());
  });
  EXPECT_EQ(sheet_.DoModal(), kOk);
  // Going back does not ask page 4 whether it may be left, and coming to it again does not
  // initialize it twice.
  EXPECT_EQ(steps_, "init2 leave2 init4 leave2 leave4 ");
}

}  // namespace
}  // namespace ui
