// What a person does to the widgets reaches the model, and what the model says is shown.
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QSlider>
#include <QTabBar>
#include <QTableView>
#include <QTextBrowser>
#include <fstream>

#include "console/view/keys_testing.h"
#include "console/view/qt_host.h"
#include "console/view/shots/stage.h"
#include "console/view/windows.h"
#include "platform/system/file.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"
#include "platform/ui/sheet.h"

namespace view {
namespace {

using testing::ElementsAre;

// The ids are the link between the two sides: the model finds a control by its number, and Shown
// finds the widget whose object name is that number.
constexpr std::string_view kDialog = R"(dialog 10 "All kinds"
  edit 11 "&Name:" limit 5
  edit 12 "&Days:" digits spin 1 30
  edit 13 "&Text:" lines 3
  radio 14 first "&One"
  radio 15 "T&wo"
  list 16 "&Rows:" ticks
    column "Word"
  week 17 "&Hours:"
  html 18 "&Preview:" lines 2
  combo 19 "&Server:" editable
    item "one"
    item "two"
  slider 9 "&Level:" range 0 3
)";
constexpr std::string_view kFirstPage = "page 20 \"First\"\n  edit 21 \"&Apple:\"\n";
constexpr std::string_view kSecondPage = "page 30 \"Second\"\n  edit 31 \"&Name:\"\n  edit 32 \"&Search:\" search\n";
constexpr ui::ResourceFile kFiles[] = {{"a.dialog", kDialog.begin(), kDialog.end()},
                                       {"b.dialog", kFirstPage.begin(), kFirstPage.end()},
                                       {"c.dialog", kSecondPage.begin(), kSecondPage.end()}};

class NotingHost : public QtHost {
 public:
  // Answers with the first button and opens no window, so a test doesn't stop at a box; the text
  // is kept for the test to compare.
  size_t ShowBox(const ui::Box& box) override { return boxes.push_back(box.text), 0; }
  std::vector<std::u16string> boxes;
};

// The members are built in the order in which they need one another: the stage with its
// QApplication, the host, the resources, the dialog and the rows of its list. They go in the
// reverse order, so the application outlives the windows.
class ViewTest : public testing::Test {
 protected:
  ViewTest() {
    dialog_.Open();
    // The tests count on this order: ant is row 0, bee 1, cat 2 and cow 3.
    rows_.AddAll({u"ant", u"bee", u"cat", u"cow"});
    Settle();
  }
  // The dialog is ended while the host and the list are still there.
  ~ViewTest() override { dialog_.EndDialog(ui::kCancel); }

  // Finds the widget of a control, in dialog_ or in the window of another model such as a sheet.
  // The control must exist and its widget must be of the class asked for, since the pointer is
  // followed without a test.
  template <class Widget = QWidget>
  Widget& Shown(int id, const void* model = nullptr) {
    return *host_.WindowOf(model ? model : &dialog_)->findChild<Widget*>(QString::number(id));
  }

  Stage stage_;
  NotingHost host_;
  const ui::Resources resources_{kFiles};
  ui::Dialog dialog_{10, resources_};
  ui::List<std::u16string> rows_{dialog_, 16, {.text = [](const std::u16string& row, int) { return row; }}};
};

TEST_F(ViewTest, TypingGoesOnAtTheCaretAndIsNotCutAtTheLimit) {
  auto& name = Shown<QLineEdit>(11);
  name.setFocus();
  Type(name, "ad");
  // The caret now stands between "a" and "d", so the next letters go in there and it ends up at 6,
  // before the "d". The seven letters exceed the limit of 5 and stay.
  Press(name, Qt::Key_Left);
  Type(name, "bcxyz");
  EXPECT_EQ(dialog_.Edit(11).text(), u"abcxyzd");
  EXPECT_EQ(dialog_.Edit(11).selection().first, 6U);

  dialog_.Edit(11).SetText(u"stored and too long");
  EXPECT_EQ(name.text(), "stored and too long");
  dialog_.Edit(11).SelectAll();
  EXPECT_EQ(name.selectedText(), name.text());
}

TEST_F(ViewTest, APastedBreakIsABlankAndNoneAtTheEnd) {
  auto& name = Shown<QLineEdit>(11);
  name.setFocus();
  // The break between the letters becomes a blank, and the one at the end vanishes, in the model
  // as well as in the widget.
  QApplication::clipboard()->setText("a\nb\n");
  name.paste();
  EXPECT_EQ(dialog_.Edit(11).text(), u"a b");
  EXPECT_EQ(name.text(), "a b");
}

TEST_F(ViewTest, ASpinShowsOnlyWhatTheModelHasTaken) {
  Shown(12).setFocus();
  // The "x" is refused because the edit takes digits, which leaves 29. The first Up reaches 30,
  // the end of the range, and the other two change nothing.
  Type(Shown(12), "2x9");
  EXPECT_EQ(Shown(12).property("text"), "29");
  for (int i = 0; i < 3; ++i) Press(Shown(12), Qt::Key_Up);
  EXPECT_EQ(dialog_.Edit(12).text(), u"30");
  EXPECT_EQ(Shown(12).property("text"), "30");
}

TEST_F(ViewTest, LinesEndInCrLfAndATextIsNotChangedByBeingShown) {
  auto& text = Shown<QPlainTextEdit>(13);
  // The text mixes both kinds of line end and has a no-break space. Showing it and moving the
  // caret must leave it as it is; the first real edit turns the line ends into CR LF and keeps the
  // space.
  dialog_.Edit(13).SetText(u"a\u00A0b\nc\r\nd");
  text.moveCursor(QTextCursor::End);
  EXPECT_EQ(dialog_.Edit(13).text(), u"a\u00A0b\nc\r\nd");

  Press(text, Qt::Key_Return);
  Type(text, "e");
  Press(text, Qt::Key_Left);
  dialog_.Edit(13).ReplaceSelection(u"[]");
  EXPECT_EQ(dialog_.Edit(13).text(), u"a\u00A0b\r\nc\r\nd\r\n[]e");
  // Qt gives a no-break space back as a plain one here, so the widget's text is not the same as
  // the model's.
  EXPECT_EQ(text.toPlainText(), "a b\nc\nd\n[]e");
}

TEST_F(ViewTest, AComboBoxTakesAChoiceOrAText) {
  auto& server = Shown<QComboBox>(19);
  // The first Down chooses "one" and the second "two", which is index 1.
  Press(server, Qt::Key_Down);
  Press(server, Qt::Key_Down);
  EXPECT_EQ(dialog_.Combo(19).selected(), 1);
  Type(server, "s");
  // The new items don't include "twos", and the text that was typed has to survive them.
  dialog_.Combo(19).SetItems({u"three"});
  EXPECT_EQ(dialog_.Combo(19).text(), u"twos");
  EXPECT_EQ(server.currentText(), "twos");
  EXPECT_EQ(server.count(), 1);
}

TEST_F(ViewTest, OneRadioButtonStaysChosen) {
  // The second click on 15 must not take its mark away.
  for (const int id : {14, 15, 15}) Shown<QAbstractButton>(id).click();
  EXPECT_FALSE(Shown<QAbstractButton>(14).isChecked());
  EXPECT_TRUE(Shown<QAbstractButton>(15).isChecked());
  EXPECT_TRUE(dialog_.Button(15).checked());
}

TEST_F(ViewTest, AnArrowKeyChoosesTheNextRadioButton) {
  // 15 is the last of the group, so Down goes round to 14. With 15 disabled there is no other
  // button to go to, and 14 stays chosen.
  Press(Shown(15), Qt::Key_Down);
  EXPECT_TRUE(dialog_.Button(14).checked());
  EXPECT_TRUE(Shown(14).hasFocus());
  dialog_.Button(15).Enable(false);
  Press(Shown(14), Qt::Key_Up);
  EXPECT_TRUE(dialog_.Button(14).checked());
}

TEST_F(ViewTest, AListIsWorkedByKeysAndFollowsItsModel) {
  auto& table = Shown<QTableView>(16);
  // A "c" alone would fit "cat" as well; the second letter leads on to "cow", row 3.
  Type(table, "co");
  Press(table, Qt::Key_Space);
  EXPECT_TRUE(rows_.ticked(3));
  Press(table, Qt::Key_Up, Qt::ShiftModifier);
  EXPECT_THAT(rows_.selection(), ElementsAre(2, 3));

  // The order becomes cow, cat, bee, ant. The selection belongs to the rows and not to their
  // places, so it moves from 2 and 3 to 0 and 1, and removing it leaves two rows.
  rows_.Sort({0, ui::Direction::kDescending});
  EXPECT_EQ(table.model()->index(0, 0).data(), "cow");
  EXPECT_TRUE(table.selectionModel()->isRowSelected(0));
  EXPECT_FALSE(table.selectionModel()->isRowSelected(3));
  rows_.RemoveSelected();
  EXPECT_EQ(table.model()->rowCount(), 2);
}

TEST_F(ViewTest, HomeAndEndReachTheEndsOfAListAndAllSelectedRowsAreCopied) {
  auto& table = Shown<QTableView>(16);
  Press(table, Qt::Key_End);
  EXPECT_THAT(rows_.selection(), ElementsAre(3));
  Press(table, Qt::Key_Up, Qt::ShiftModifier);
  Press(table, Qt::Key_C, Qt::ControlModifier);
  // The rows are copied in the order of the list, although "cow" was selected first.
  EXPECT_EQ(QApplication::clipboard()->text(), "cat\ncow");
  Press(table, Qt::Key_Home);
  EXPECT_THAT(rows_.selection(), ElementsAre(0));
  Press(table, Qt::Key_End, Qt::ShiftModifier);
  EXPECT_EQ(rows_.selected_count(), 4u);
}

TEST_F(ViewTest, ABlockOfHoursIsSwitchedByKeys) {
  Press(Shown(17), Qt::Key_Right);
  for (const int key : {Qt::Key_Right, Qt::Key_Down}) Press(Shown(17), key, Qt::ShiftModifier);
  Press(Shown(17), Qt::Key_Space);
  // An hour's bit is 24 times the day plus the hour. The block runs from hour 1 to 2 on days 0 and
  // 1, so it sets bits 1 and 2, and the same two 24 places higher.
  EXPECT_EQ(dialog_.Week(17).hours(), ui::WeekControl::Hours(0b110UL << 24 | 0b110));
}

TEST_F(ViewTest, TheWeekIsMarkedByClickAndByDragging) {
  QWidget& grid = Shown(17);
  // Sends a press, a move and a release straight to the grid and returns the hours afterwards.
  // With both points the same it is a click.
  const auto drag = [&](QPoint from, QPoint to) {
    for (const auto& [type, at] :
         {std::pair(QEvent::MouseButtonPress, from), {QEvent::MouseMove, to}, {QEvent::MouseButtonRelease, to}}) {
      QMouseEvent event(type, at, grid.mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
      QApplication::sendEvent(&grid, &event);
    }
    return dialog_.Week(17).hours();
  };
  // The first point lies in the bottom right cell, hour 23 of day 6, which is bit 6 × 24 + 23 =
  // 167. The second lies at the left edge of the same row, where a click switches the whole day,
  // bits 144 to 167.
  const QPoint last_hour = grid.rect().bottomRight() - QPoint(3, 3), sunday(1, last_hour.y());
  const ui::WeekControl::Hours one(1), day(0xFFFFFF);
  EXPECT_EQ(drag(last_hour, last_hour), one << 167);
  EXPECT_EQ(drag(sunday, sunday), day << 144);
  // The cell where the drag begins decides. It is set, so the block of two hours by two days is
  // cleared: day 6 loses hours 22 and 23, and day 5 had none.
  EXPECT_EQ(drag(last_hour, last_hour - QPoint(grid.width() / 24, grid.height() / 8)), day >> 2 << 144);
  // Now the first cell is clear, so the drag sets hour 23 on both days: bit 167, and 5 × 24 + 23 =
  // 143.
  EXPECT_EQ(drag(last_hour, last_hour - QPoint(0, grid.height() / 8)), day >> 2 << 144 | one << 167 | one << 143);
}

TEST_F(ViewTest, AClickOnALevelChoosesIt) {
  QSlider& slider = Shown<QSlider>(9);
  // A point near the right end stands for the last level, 3. A slider that merely moved a step
  // towards the click might stop short of it.
  const QPoint last(slider.width() - 5, slider.height() / 2);
  for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent event(type, last, slider.mapToGlobal(last), Qt::LeftButton, Qt::LeftButton, {});
    QApplication::sendEvent(&slider, &event);
  }
  EXPECT_EQ(dialog_.Slider(9).position(), 3);
}

TEST_F(ViewTest, ThePreviewLoadsNoFile) {
  const QString file = ToQt(stage_.folder()) + "/red.png";
  QImage red(200, 200, QImage::Format_RGB32);
  red.fill(Qt::red);
  // Without the picture on disk the test would pass whatever the preview did.
  ASSERT_TRUE(red.save(file));
  // The same file is named twice, by its path and by its address, as either form might be loaded.
  dialog_.Html(18).SetHtml(QString("<img src='%1'><img src='file://%1'>").arg(file).toStdU16String());
  const QImage picture = Shown(18).grab().toImage();
  // The picture would be 200 pixels high, so a line near the top of the preview would cross it.
  for (int x = 0; x < picture.width(); ++x) ASSERT_NE(picture.pixelColor(x, 14), Qt::red);
}

TEST_F(ViewTest, ThePreviewStaysOnItsText) {
  const std::string other = stage_.folder() + "/other.html";
  ASSERT_TRUE(sys::ReplaceFile(other, "Elsewhere"));
  dialog_.Html(18).SetHtml(QString("<a href='file://%1'>A long link</a>").arg(ToQt(other)).toStdU16String());
  auto& preview = Shown<QTextBrowser>(18);
  // The place is taken from the text itself, so it holds for any font; the check after it makes
  // sure that the click does land on the link.
  const QPoint place = preview.cursorRect(preview.document()->find("lo")).center();
  ASSERT_FALSE(preview.anchorAt(place).isEmpty());
  for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent click(type, place, preview.viewport()->mapToGlobal(place), Qt::LeftButton, {}, {});
    QApplication::sendEvent(preview.viewport(), &click);
  }
  // The text must withstand typing too: neither the "x" nor "Elsewhere" may show up in it.
  Type(preview, "x");
  EXPECT_EQ(preview.toPlainText().toStdString(), "A long link");
}

TEST_F(ViewTest, WhatAHandlerThrowsIsShown) {
  // The exception must not travel through Qt's own code, so it has to be caught on the way and
  // reach the host as a box.
  dialog_.On(ui::Event::kClicked, {14}, [] { throw std::runtime_error("no such luck"); });
  Shown<QAbstractButton>(14).click();
  EXPECT_THAT(host_.boxes, ElementsAre(u"That could not be done: no such luck"));
}

TEST_F(ViewTest, AWaitKeepsThePersonOutAndServesAWorker) {
  ui::Loop::Await([this] {
    // The inner function runs while the wait lasts. Its typing and its closing of the window must
    // both come to nothing, so that afterwards the dialog is open and holds "yes" alone.
    ui::Loop::Send([this] {
      Type(Shown(11), "no");
      host_.WindowOf(&dialog_)->close();
    });
  });
  ASSERT_TRUE(dialog_.is_open());
  Type(Shown(11), "yes");
  EXPECT_EQ(dialog_.Edit(11).text(), u"yes");
}

TEST_F(ViewTest, TheTabOfAPageThatRefusesStaysInFront) {
  struct Stubborn : ui::Page {
    using Page::Page;
    // Refuses to be left while its edit is empty, so the same tab is tried once in vain and once
    // with success.
    bool OnKillActive() override { return !Edit(21).text().empty(); }
  } first(20, resources_);
  ui::Page second(30, resources_);
  ui::Sheet sheet(u"Sheet", {&first, &second});
  sheet.Open();
  QTabBar& tabs = *host_.WindowOf(&sheet)->findChild<QTabBar*>();
  tabs.setCurrentIndex(1);
  // The tab bar has moved by itself when the model refuses, so the view has to put it back.
  EXPECT_EQ(tabs.currentIndex(), 0);

  Type(Shown(21, &sheet), "a");
  tabs.setCurrentIndex(1);
  EXPECT_FALSE(Shown(21, &sheet).isVisible());
  // Return in a search edit belongs to the search and leaves the sheet open; in the plain edit
  // after it, it closes the sheet.
  Press(Shown(32, &sheet), Qt::Key_Return);
  EXPECT_TRUE(sheet.is_open());
  Press(Shown(31, &sheet), Qt::Key_Return);
  EXPECT_FALSE(sheet.is_open());
}

TEST_F(ViewTest, EnterLeadsThroughAWizard) {
  ui::Page first(20, resources_), second(30, resources_);
  ui::Sheet wizard(u"Wizard", {&first, &second});
  // DoModal doesn't return before the wizard ends, so the keys are posted first and pressed while
  // it runs.
  ui::Loop::Post([&] {
    Press(Shown(21, &wizard), Qt::Key_Return);
    EXPECT_EQ(host_.WindowOf(&wizard)->focusWidget(), &Shown(31, &wizard));
    Press(Shown(31, &wizard), Qt::Key_Return);
    // If Return has not finished the wizard, this ends it, and the test fails on the result and
    // doesn't hang.
    wizard.Cancel();
  });
  EXPECT_EQ(wizard.DoModal(), ui::kOk);
}

TEST_F(ViewTest, AnAddressIsOpenedOnlyWhereThereIsABrowser) {
  const QByteArray path = qgetenv("PATH");
  const std::string folder = stage_.folder();
  // The test's folder comes first in PATH, so its own xdg-open is found before a real one. The old
  // value is put back at the end for the tests that follow.
  qputenv("PATH", folder.c_str() + (":" + path));
  const auto open_with = [&](const std::string& script) {
    const std::string program = folder + "/xdg-open";
    // The unnamed stream closes the script at the end of the statement; a file still open for
    // writing could not be run.
    std::ofstream(program) << "#!/bin/sh\n" << script;
    chmod(program.c_str(), 0700);
    return host_.OpenAddress(u"https://example.com/a b");
  };
  EXPECT_FALSE(open_with("exit 3"));
  EXPECT_TRUE(open_with("echo $1 >'" + folder + "/opened'"));
  // The blank in the address arrives encoded as %20; the line break is from echo.
  EXPECT_EQ(sys::ReadWholeFile(folder + "/opened"), "https://example.com/a%20b\n");
  qputenv("PATH", path);
}

TEST_F(ViewTest, TheFileChooserAddsTheExtensionAndHasItsCheckBox) {
  // ChooseFile waits for the person, so what the person does is posted beforehand.
  ui::Loop::Post([this] {
    auto& chooser = *host_.WindowOf(&dialog_)->findChild<QFileDialog*>();
    chooser.findChild<QCheckBox*>()->click();
    chooser.findChild<QLineEdit*>()->setText("words");
    // accept() is protected in QFileDialog but public in QDialog. The call is virtual, so it is
    // still the chooser's own that runs.
    static_cast<QDialog&>(chooser).accept();
  });
  const std::optional<ui::FileChoice> choice = host_.ChooseFile(
      {.purpose = ui::FileRequest::For::kSaving, .start = stage_.folder(), .extension = "txt", .tick_caption = u"All"});
  ASSERT_TRUE(choice);
  EXPECT_EQ(choice->path, stage_.folder() + "/words.txt");
  EXPECT_TRUE(choice->ticked);
}

}  // namespace
}  // namespace view
