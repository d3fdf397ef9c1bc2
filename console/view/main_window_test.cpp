// The main window, with clicks and keys that come faster than it answers them.
#include "console/view/main_window.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QLineEdit>
#include <QSplitter>
#include <QTreeWidget>

#include "console/framework/snapin_ids.h"
#include "console/view/keys_testing.h"
#include "console/view/qt_host.h"
#include "console/view/shots/stage.h"
#include "console/view/windows.h"
#include "platform/ui/loop.h"
#include "platform/ui/sheet.h"

namespace view {
namespace {

// The loop goes on while a box is shown; then it says yes.
class AgreeingHost : public QtHost {
 public:
  // Counts before it pumps, so that a box opened meanwhile is a second one.
  size_t ShowBox(const ui::Box&) override { return ++boxes, ui::Loop::Pump(), 0; }
  int boxes = 0;
};

class MainWindowTest : public testing::Test {
 protected:
  static constexpr char16_t kDisclaimers[] = u"Mail management/Disclaimers";

  MainWindowTest() {
    stage_.FillWithSamples();
    window_.show();
    Select(kDisclaimers);
    frame_.SelectRow(0);
  }

  // What the pumped loop does may leave more to settle, hence the second time.
  static void CatchUp() { Settle(), ui::Loop::Pump(), Settle(); }
  void Select(const char16_t* path) { frame_.Select(*frame_.Find(path)), CatchUp(); }
  std::u16string NameOfRow(size_t row) const { return frame_.pane().rows.at(row).cells[0]; }

  // Triggers the action without catching up, so that two calls in a row come before the window has
  // answered the first.
  void Trigger(const QKeySequence& keys) {
    for (QAction* const action : window_.findChildren<QAction*>()) {
      if (action->shortcut() == keys) action->trigger();
    }
  }
  void TypeName(const QString& name) {
    Trigger(Qt::Key_F2);
    // The field exists once the deed that F2 has put off is done.
    CatchUp();
    Type(*rows_.findChild<QLineEdit*>(), name);
  }
  void Click(QTreeWidget& list, const QTreeWidgetItem* item, QEvent::Type press = QEvent::MouseButtonPress) {
    // The focus leaves a field that is being typed in before the press arrives.
    list.setFocus();
    const QPoint at = list.visualItemRect(item).center();
    for (const QEvent::Type type : {press, QEvent::MouseButtonRelease}) {
      QMouseEvent event(type, at, list.viewport()->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
      QApplication::sendEvent(list.viewport(), &event);
    }
    CatchUp();
  }
  QWidget& OpenSheet(const char16_t* path) {
    Select(path);
    frame_.Do(MMC_VERB_PROPERTIES);
    CatchUp();
    return *host_.WindowOf(frame_.sheet());
  }

  Stage stage_;
  AgreeingHost host_;
  ui::Frame frame_{CLSID_Snapin};
  MainWindow window_{frame_, host_};
  // Looked up in window_, and so declared after it. MakeBody adds the tree's side first, then the
  // pane's.
  QSplitter& sides_ = *window_.findChild<QSplitter*>();
  QTreeWidget& tree_ = *sides_.widget(0)->findChild<QTreeWidget*>();
  QTreeWidget& rows_ = *sides_.widget(1)->findChild<QTreeWidget*>();
};

TEST_F(MainWindowTest, ARowIsRemovedOnceThoughTheKeyComesTwice) {
  const size_t before = frame_.pane().rows.size();
  Trigger(Qt::Key_Delete);
  Trigger(Qt::Key_Delete);
  // The second deed may come up while the box of the first is still open, as ShowBox pumps the
  // loop.
  CatchUp();
  EXPECT_EQ(host_.boxes, 1);
  EXPECT_EQ(frame_.pane().rows.size(), before - 1);
}

TEST_F(MainWindowTest, ATypedNameIsTakenWhereverTheNextClickGoes) {
  TypeName("first");
  // Leaving the field hands the name on while the click chooses row 1: the name must go to row 0,
  // and the choice must stay.
  Click(rows_, rows_.topLevelItem(1));
  EXPECT_EQ(NameOfRow(0), u"first");
  ASSERT_EQ(frame_.pane().selected_row, 1U);

  TypeName("second");
  // Now the click leaves the folder itself; the name still belongs to row 1.
  Click(tree_, tree_.topLevelItem(0)->child(0));
  ASSERT_NE(&frame_.selected(), frame_.Find(kDisclaimers));
  Select(kDisclaimers);
  EXPECT_EQ(NameOfRow(1), u"second");
}

TEST_F(MainWindowTest, ADoubleClickOpensOneCard) {
  Select(u"Anti-spam/Filters");
  Click(rows_, rows_.topLevelItem(0));
  // By now the list shows what the first click has opened, so the item is looked up again; the
  // test expects to be one level down, not two.
  Click(rows_, rows_.topLevelItem(0), QEvent::MouseButtonDblClick);
  EXPECT_EQ(frame_.selected().parent, frame_.Find(u"Anti-spam/Filters"));
  EXPECT_FALSE(frame_.sheet(ui::Frame::Target::kNode));
}

TEST_F(MainWindowTest, ASheetDoesNotHideTheOneBeforeIt) {
  const QPoint first = OpenSheet(u"General/General settings").pos();
  EXPECT_GT(OpenSheet(u"Anti-spam/Anti-spam settings").y(), first.y());
}

TEST_F(MainWindowTest, WhatFollowsADialogBelongsToItsSheet) {
  const QWidget& sheet = OpenSheet(u"General/General settings");
  ui::Dialog progress(103);
  progress.Open();
  CatchUp();
  progress.EndDialog(ui::kOk);
  // The dialog was opened over the sheet, so the front goes back to it, and to the main window
  // once the sheet is cancelled.
  EXPECT_EQ(host_.Front(), &sheet);
  frame_.sheet()->Cancel();
  EXPECT_EQ(host_.Front(), &window_);
}

}  // namespace
}  // namespace view
