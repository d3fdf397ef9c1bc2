// Choosing the reporting database, and making a report from the console.
#include <filesystem>

#include "console/testing/console_test.h"
#include "console/testing/database_typing.h"
#include "platform/system/file.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using namespace ui::user;

class ReportingPagesTest : public ConsoleTest {
 protected:
  enum { kFile = 1027, kServer = 1029, kPath = 1028, kPassword = 1032, kDatabase = 1033, kTest = 1046 };

  ui::Page& Open(int page = 10063) { return OpenPage("Mail management/Reporting", page); }
  // The dialog runs inside the click, so the script is queued first. By the time the page is
  // returned the dialog has been closed.
  ui::Page& Change(std::function<void(ui::Dialog&)> script) {
    ui::Page& page = Open();
    host_.ExpectDialog(10061, std::move(script));
    Click(page.Button(1090));
    return page;
  }
  // Joins the columns with bars, so a backend of 0 with three empty texts reads "0|||".
  std::vector<std::string> Row() {
    return Stored(u"SELECT * FROM datalogdb WHERE id = 1", {u"dbbackend", u"dbpath", u"dbserver", u"dbdatabase"});
  }
};

TEST_F(ReportingPagesTest, AChoiceThatIsCancelledLeavesNothing) {
  const auto before = Row();
  const std::u16string file = text::FromUtf8(folder() + "/Data/new.mdb");
  ui::Page& page = Change([&](ui::Dialog& dialog) {
    Type(dialog.Edit(kPath), file);
    host_.ExpectBox(418);
    Click(dialog.Button(ui::kOk));
  });
  // The page shows the choice before it is saved, and offers no report until then.
  EXPECT_EQ(page.Label(1131).text(), file);
  EXPECT_FALSE(page.Button(1121).enabled());
  page.sheet()->Discard();
  // The page is opened afresh to show that the choice did not survive in the console either,
  // besides the table.
  EXPECT_NE(Open().Label(1131).text(), file);
  EXPECT_EQ(Row(), before);
}

TEST_F(ReportingPagesTest, AChoiceOfOthersIsShownAndCounts) {
  ui::Page& page = Open();
  config_->Execute(u"UPDATE datalogdb SET dbbackend = 1, dbserver = 'db.example' WHERE id = 1");
  // The other console's change arrives by the refresh. It is no edit of this page, so reports stay
  // available.
  page.OnRefresh();
  EXPECT_EQ(page.Label(1131).text(), u"db.example");
  EXPECT_TRUE(page.Button(1121).enabled());
}

TEST_F(ReportingPagesTest, BadFilesAreRefused) {
  const std::string other = folder() + "/notes.mdb";
  sys::ReplaceFile(other, "These are somebody's notes, and no database.");
  // An empty path and a relative one share a message, and so do the two forbidden characters. The
  // last file exists but holds plain text.
  const std::pair<std::string, int> kCases[] = {
      {"", 425}, {"Data/reports.mdb", 425}, {"/tmp/a;b.mdb", 524}, {"/tmp/\"a\".mdb", 524}, {other, 557}};
  EXPECT_FALSE(Change([&](ui::Dialog& dialog) {
                 // A refusal leaves the dialog open, so the cases follow one another in the same
                 // one. Each brings its own message and then 419.
                 for (const auto& [path, message] : kCases) {
                   Type(dialog.Edit(kPath), text::FromUtf8(path));
                   host_.ExpectBox(message);
                   host_.ExpectBox(419);
                   Click(dialog.Button(ui::kOk));
                 }
                 Click(dialog.Button(ui::kCancel));
               }).modified());
  // The refused file must still have its contents: trying it as a database may not overwrite it.
  EXPECT_THAT(sys::ReadWholeFile(other).value(), HasSubstr("notes"));
}

TEST_F(ReportingPagesTest, AFileThatTheServicesCouldNotWriteIsRefused) {
  // elsewhere lies beside the test's folder, not in it, and is therefore removed by hand at the
  // end.
  const std::string closed = folder() + "/closed", elsewhere = folder() + ".elsewhere";
  for (const std::string& place : {closed, elsewhere}) std::filesystem::create_directory(place);
  std::filesystem::permissions(closed, std::filesystem::perms(0550));
  Change([&](ui::Dialog& dialog) {
    Type(dialog.Edit(kPath), text::FromUtf8(closed + "/reports.mdb"));
    host_.ExpectBox(23504);
    host_.ExpectBox(419);
    Click(dialog.Button(ui::kOk));
    Type(dialog.Edit(kPath), text::FromUtf8(elsewhere + "/reports.mdb"));
    host_.ExpectBox(418, ui::kYes);
    // Answering No leaves the dialog open without the 419 that follows a refusal.
    host_.ExpectBox(20513, ui::kNo);  // a system service may need to be allowed
    Click(dialog.Button(ui::kOk));
    // add keeps the folder's other permissions, which set_gid alone would replace. From here on a
    // place outside is refused with 23504, where before it was a question.
    std::filesystem::permissions(folder(), std::filesystem::perms::set_gid, std::filesystem::perm_options::add);
    Type(dialog.Edit(kPath), text::FromUtf8(elsewhere + "/new/reports.mdb"));
    host_.ExpectBox(418, ui::kYes);
    host_.ExpectBox(23504);  // the new folder is not the group's
    host_.ExpectBox(419);
    Click(dialog.Button(ui::kOk));
    Click(dialog.Button(ui::kCancel));
  });
  std::filesystem::remove_all(elsewhere);
}

TEST_F(ReportingPagesTest, AServerListsItsDatabasesAndTellsAWrongPassword) {
  const TypedServer server;
  const ui::Page& page = Change([&](ui::Dialog& dialog) {
    Click(dialog.Button(kServer));
    server.TypeInto(dialog);
    DropDown(dialog.Combo(kDatabase));
    EXPECT_THAT(dialog.Combo(kDatabase).items(), testing::SizeIs(3));  // with <default> and postgres
    host_.ExpectBox(413);
    Click(dialog.Button(kTest));

    Type(dialog.Edit(kPassword), u"two words");
    host_.ExpectBox(48);
    Click(dialog.Button(ui::kOk));
    Type(dialog.Edit(kPassword), u"wrong");
    host_.ExpectBox(411);
    // A failed attempt to list the databases must not clear the name that was entered before.
    DropDown(dialog.Combo(kDatabase));
    EXPECT_EQ(dialog.Combo(kDatabase).text(), u"records");
    host_.ExpectBox(557);
    host_.ExpectBox(419);
    Click(dialog.Button(ui::kOk));
    // 419 is the last message, so the server's own reason is in the one before it.
    EXPECT_THAT(text::ToUtf8(host_.boxes.end()[-2].text), HasSubstr("password authentication failed"));
    Click(dialog.Button(ui::kCancel));
  });
  EXPECT_FALSE(page.modified());
}

TEST_F(ReportingPagesTest, ClosingTheDialogEndsAReportThatHangs) {
  const std::string program = folder() + "/quillon-report";
  sys::DeleteFile(program);
  // exec puts sleep in the shell's place, so stopping the started process stops the sleep as well
  // and leaves no child behind.
  sys::ReplaceFile(program, "#!/bin/sh\nexec sleep 600\n", 0700);
  ui::Page& page = Open();
  host_.ExpectDialog(23501, [](ui::Dialog& dialog) {
    Click(dialog.Button(ui::kOk));
    EXPECT_TRUE(dialog.working());
    // The report is still running, so this just asks it to stop; the dialog closes when the
    // program has ended. If it were not stopped, the test would hang for ten minutes.
    Key(dialog, ui::KeyCode::kEscape);
  });
  Click(page.Button(1121));
  // A cancelled run is not logged as a failed launch.
  EXPECT_THAT(ErrorLines(), testing::IsEmpty());
}

TEST_F(ReportingPagesTest, AMissingRowIsMade) {
  config_->Execute(u"DELETE FROM datalogdb");
  // Opening the retention page is enough to make the row, and retention starts switched off.
  EXPECT_TRUE(Open(1277).Button(1522).checked());
  EXPECT_THAT(Row(), ElementsAre("0|||"));
}

TEST_F(ReportingPagesTest, AnUnusualPeriodIsShownAndKept) {
  // 5 is not among the periods usually offered.
  config_->Execute(u"UPDATE datalogdb SET retentionperiod = 5");
  ui::Page& page = Open(1277);
  EXPECT_EQ(page.Combo(1521).text(), u"5 months");
  // Switching retention on must store the unusual period unchanged.
  Click(page.Button(1003));
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM datalogdb WHERE id = 1", {u"enableretention", u"retentionperiod"}),
              ElementsAre("1|5"));

  // Retention is still on from the save above, so a period of 0 has to stop the next one.
  config_->Execute(u"UPDATE datalogdb SET retentionperiod = 0");
  host_.ExpectBox(52);
  EXPECT_FALSE(Open(1277).sheet()->Ok());
}

}  // namespace
}  // namespace console
