// The pages that store the settings of a mail archive.
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using testing::ElementsAre;
using namespace ui::user;

class ArchivePagesTest : public ConsoleTest {
 protected:
  enum { kInbound = 1126, kOutbound = 1093, kToDatabase = 1024, kAttachments = 1114, kPath = 1028 };
  ui::Page& Open(int page = 10062) { return OpenPage("Mail management/Mail archiving", page); }
  // Each row becomes one text with the columns joined by '|': "1|0|0|/srv/in" is a direction that
  // is on, stores to folders, leaves out attachments and uses /srv/in.
  std::vector<std::string> Direction(const std::u16string& table) {
    return Stored(u"SELECT * FROM " + table,
                  {u"enabled", u"archive_to_database", u"archive_attachments", u"archive_path"});
  }
};

TEST_F(ArchivePagesTest, TheFoldersAreStoredWithThePage) {
  ui::Page& page = Open();
  EXPECT_FALSE(page.Button(1140).enabled());
  Click(page.Button(kInbound));
  // The dialog is modal, so its script has to be in place before the click on button 1140 opens
  // it.
  host_.ExpectDialog(108, [&](ui::Dialog& dialog) {
    Type(dialog.Edit(1001), u"in");
    // "in" is not absolute, so the first OK brings the message and leaves the dialog open. The
    // second OK, with both paths corrected, closes it.
    host_.ExpectBox(23523);
    Click(dialog.Button(ui::kOk));
    Type(dialog.Edit(1001), u"/srv/in");
    Type(dialog.Edit(1002), u"/srv/out");
    Click(dialog.Button(ui::kOk));
  });
  Click(page.Button(1140));
  // The dialog has closed, yet the table is untouched: the folders wait in the page until the
  // sheet is confirmed.
  EXPECT_THAT(Direction(u"archive_in"), ElementsAre("0|0|0|"));
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Direction(u"archive_in"), ElementsAre("1|0|0|/srv/in"));
  // The outbound folder is stored although its direction is off.
  EXPECT_THAT(Direction(u"archive_out"), ElementsAre("0|0|0|/srv/out"));
}

TEST_F(ArchivePagesTest, LeavingMakesTheTablesOfTheDirectionsThatAreOn) {
  // Without rows 2 and 3, saving has to add them again, which the last check of this test
  // confirms. Row 1 is left alone.
  config_->Execute(u"DELETE FROM datalogdb WHERE id > 1");
  const std::string file = folder() + "/Data/kept.mdb";
  ui::Page& page = Open();
  for (const int button : {kOutbound, kToDatabase, kAttachments}) Click(page.Button(button));
  Type(page.Edit(kPath), text::FromUtf8(file));
  // Answering no to the question keeps the user on the page, and no file may have been made by
  // then. The same question is then accepted, and the file is created.
  host_.ExpectBox(418, ui::kNo);
  EXPECT_FALSE(page.sheet()->Turn(0));
  EXPECT_FALSE(sys::FileExists(file));
  host_.ExpectBox(418);
  ASSERT_TRUE(page.sheet()->Ok());

  const com::Ptr<_Connection> archive = ado::OpenFile(file);
  EXPECT_FALSE(archive->OpenSchema(ado::Schema::kTables, u"arc_out")->Eof());
  // Inbound is off, so the test of the database makes arc_out only.
  EXPECT_TRUE(archive->OpenSchema(ado::Schema::kTables, u"arc_in")->Eof());
  // The inbound row takes over the shared choices, database and attachments, while `enabled` stays
  // 0.
  EXPECT_THAT(Direction(u"archive_in"), ElementsAre("0|1|1|"));
  EXPECT_THAT(Direction(u"archive_out"), ElementsAre("1|1|1|"));
  EXPECT_THAT(Stored(u"SELECT * FROM datalogdb WHERE id > 1", {u"id", u"dbpath"}),
              ElementsAre("2|" + file, "3|" + file));
}

TEST_F(ArchivePagesTest, TypingAServerChangesThePage) {
  // A direction must be on and stored in a database, or leaving the page would not test the server
  // at all.
  config_->Execute(u"UPDATE archive_in SET enabled = 1, archive_to_database = 1");
  config_->Execute(u"UPDATE datalogdb SET dbbackend = 1");
  ui::Page& page = Open();
  // Nothing is expected to listen on port 1, so the connection fails at once.
  Type(page.Combo(1030), u"127.0.0.1:1");
  EXPECT_TRUE(page.modified());
  host_.ExpectBox(557);
  EXPECT_FALSE(page.sheet()->Ok());
  EXPECT_THAT(ErrorLines(), testing::Not(testing::Contains(testing::HasSubstr("CreateDB()"))))
      << "a server that is away is asked once";
}

TEST_F(ArchivePagesTest, ExceptionsComeBack) {
  ui::Page& page = Open(19283);
  host_.ExpectDialog(
      10038, [](ui::Dialog& dialog) { Type(dialog.Edit(216), u"example.org") && Click(dialog.Button(ui::kOk)); });
  Click(page.Button(1120));
  ASSERT_TRUE(page.sheet()->Ok());
  // Opening the page again shows that the entry came from the table and not from the list it was
  // typed into.
  EXPECT_THAT(Shown(Open(19283).Rows(1056)), ElementsAre("example.org"));
}

TEST_F(ArchivePagesTest, TheSearchNeedsAWebAddress) {
  ui::Page& page = OpenPage("Mail management/Mail archiving/Archive search", 10033);
  Type(page.Edit(1145), u"archive.example.com/search");
  host_.ExpectBox(467);
  EXPECT_FALSE(page.sheet()->Ok());
  Type(page.Edit(1145), u"https://archive.example.com/search");
  ASSERT_TRUE(page.sheet()->Ok());
  // The frame's pane already has the new address, with no restart of the console.
  EXPECT_EQ(frame().pane().address, u"https://archive.example.com/search");
}

}  // namespace
}  // namespace console
