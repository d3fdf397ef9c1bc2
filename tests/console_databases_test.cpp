// The reporting database and the mailing lists, from the console to real mail.
#include <filesystem>

#include "console/lists/list_driving.h"
#include "console/testing/database_typing.h"
#include "platform/system/file.h"
#include "platform/testing/files.h"
#include "platform/testing/occurrences.h"
#include "platform/ui/loop.h"
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

using namespace console::list_driving;
using namespace ui::user;
using testing::HasSubstr;

std::string Incoming(const Scene& scene) {
  return scene.folder() + "/listsvc/Incoming";
}

// The folder must be there before the list is made, and the list server's mail is looked for in it
// later.
void NewList(Scene& scene) {
  std::filesystem::create_directories(Incoming(scene));  // as the setup does
  MakeList(scene, kDiscussionList, u"news");
}

// Mail for that address has made a mailbox.
void NewListForAMailbox(Scene& scene) {
  std::filesystem::create_directories(Incoming(scene));
  MakeList(scene, kDiscussionList, u"news", 23606);
}

// The verb acts on the selected node and asks at once, so the selection and the expected box both
// have to come first.
void DeleteList(Scene& scene) {
  scene.Select(kNode + std::string("/news"));
  scene.host_.ExpectBox(685);
  scene.frame().Do(MMC_VERB_DELETE);
}

// Noticed counts lines in the log, so each row that uses it has to pass through here in its
// prepare step.
void LogAll(Scene& scene) {
  scene.LogAll();
}

void NewLoggedList(Scene& scene) {
  LogAll(scene);
  NewList(scene);
}

// The way to the list server, unlike the filters, learns of a change by itself, shortly afterwards.
template <void (*change)(Scene&)>
void Noticed(Scene& scene) {
  const auto readings = [&] {
    return testing_support::Occurrences(scene.Log("listroute_sink"), "email addresses to route...ok");
  };
  // Counted before the change, as readings may have been logged already: with two in the log, the
  // wait ends at the third.
  const size_t before = readings();
  change(scene);
  EXPECT_TRUE(scene.Within([&] { return readings() > before; }));
}

// Mail for a list is not delivered to a mailbox but left as an .emx file in Incoming. The wait is
// for exactly one, so the folder must be empty beforehand.
void WaitsForTheListServer(Scene& scene, const Letter& letter) {
  scene.Send(letter);
  ASSERT_TRUE(scene.Within([&] { return testing_support::FilesIn(Incoming(scene), "*.emx").size() == 1; }));
  const std::filesystem::path file = *std::filesystem::directory_iterator(Incoming(scene));
  // The x-receiver line carries the recipient's address, and the id shows that it is this very
  // letter.
  EXPECT_THAT(sys::ReadWholeFile(file).value(), AllOf(HasSubstr("x-receiver:" + letter.to), HasSubstr(letter.id)));
  // Taken away so that a later check starts from an empty folder; IsNoListMail would otherwise
  // find the mail from before the list was deleted.
  std::filesystem::remove(file);
}

// Clean first sees the mail arrive, so the routing is over by the time the folder is found empty.
void IsNoListMail(Scene& scene, const Letter& letter) {
  Clean(scene, letter);
  EXPECT_THAT(testing_support::FilesIn(Incoming(scene), "*.emx"), testing::IsEmpty());
}

const Change kChanges[] = {
    {.name = "ANewListGetsItsMail",
     .prepare = LogAll,
     .change = Noticed<NewListForAMailbox>,
     .mail = {.to = "news@localhost"},
     .before = Clean,
     .after = WaitsForTheListServer},
    {.name = "ANewListGetsItsCommands",
     .prepare = LogAll,
     .change = Noticed<NewList>,
     .mail = {.to = "news-subscribe@localhost"},
     .before = Clean,
     .after = WaitsForTheListServer},
    {.name = "ADeletedListGetsNoMail",
     .prepare = NewLoggedList,
     .change = Noticed<DeleteList>,
     .mail = {.to = "news@localhost"},
     .before = WaitsForTheListServer,
     .after = IsNoListMail},
};
INSTANTIATE_TEST_SUITE_P(MailingLists, ConsoleChangeTest, testing::ValuesIn(kChanges),
                         testing::PrintToStringParamName());

class ConsoleReportsTest : public testing::Test, public Scene {
 protected:
  // The numbers count up from kReport, so kFile is 1005.
  enum { kReport = 1001, kFirstDay, kLastDay, kFormat, kFile };

  ConsoleReportsTest() {
    Key(u"Datalog\\1").SetNumber(u"Interval", 1);
    Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 5)");
  }

  ui::Page& Page() { return OpenPage("Mail management/Reporting", 10063); }

  // The dialog runs inside the click on 1090, so what it is to do is laid down first. Its own OK
  // only closes it; the sheet's OK then has to store the choice.
  void ChangeDatabase(const std::function<void(ui::Dialog&)>& fill) {
    host_.ExpectDialog(10061, [&](ui::Dialog& dialog) { fill(dialog), Click(dialog.Button(ui::kOk)); });
    Click(Page().Button(1090));
    ASSERT_TRUE(Page().sheet()->Ok());
  }

  // The text of the box in which it ends.
  std::string MakeReport(
      int box, const std::function<void(ui::Dialog&)>& fill = [](ui::Dialog&) {}) {
    host_.ExpectDialog(23501, [&](ui::Dialog& dialog) {
      fill(dialog);
      host_.ExpectBox(box);
      Click(dialog.Button(ui::kOk));
      // The loop has to keep turning for the work to end. Cancel comes only afterwards and closes
      // the dialog, which lets the outer click return.
      ui::Loop::RunUntil([&] { return !dialog.working(); });
      Click(dialog.Button(ui::kCancel));
    });
    Click(Page().Button(1121));
    return text::ToUtf8(host_.boxes.back().text);
  }

  // The mail reaches the database some time after its delivery, so the report program is asked
  // until it counts one spam mail.
  void ExpectACaughtMailInAReport() {
    Tagged(*this, {.from = "eve@example.net"});
    ASSERT_TRUE(Within([] { return ServedSuite::Run({"quillon-report", "totals"}).ends_with("Spam: 1\n"); }));
    const std::string file = folder() + "/my rules #1.";
    MakeReport(23517, [&](ui::Dialog& dialog) {
      // The name is typed as html before the format is chosen, and the choice must turn it into
      // "my rules #1.csv". The space and the # test the address that is opened: they become %20
      // and %23, as a bare # would cut the name short.
      Choose(dialog.Combo(kReport), 1);
      Type(dialog.Edit(kFile), text::FromUtf8(file + "html"));
      Choose(dialog.Combo(kFormat), 1);
    });
    EXPECT_THAT(sys::ReadWholeFile(file + "csv").value_or(""), HasSubstr("The sender is on the blacklist,1"));
    EXPECT_EQ(text::ToUtf8(host_.addresses.at(0)), "file://" + folder() + "/my%20rules%20%231.csv");
  }
};

TEST_F(ConsoleReportsTest, ACaughtMailShowsInAReportFromANewFile) {
  Start();
  ChangeDatabase([&](ui::Dialog& dialog) {
    Type(dialog.Edit(1028), text::FromUtf8(folder() + "/Data/other.mdb"));
    host_.ExpectBox(418);
  });
  ExpectACaughtMailInAReport();
  Stop();
  // Looked at after Stop, straight in the new file: at least one row shows that the server wrote
  // there and not to the old database.
  EXPECT_FALSE(Connect("Data/other.mdb")->Execute(u"SELECT * FROM log_as")->Eof());

  // Choose must succeed for each of 0 to 9, so all ten reports exist. January 2001 lies before any
  // mail of this test, so each has to say that it is empty.
  for (int report = 0; report < 10; ++report) {
    EXPECT_THAT(MakeReport(23516,
                           [&](ui::Dialog& dialog) {
                             EXPECT_TRUE(Choose(dialog.Combo(kReport), report));
                             Type(dialog.Edit(kFirstDay), u"2001-01-01");
                             Type(dialog.Edit(kLastDay), u"2001-01-31");
                           }),
                HasSubstr("nothing to report"));
  }
  // February has no 30th day, so the dialog must turn the date down.
  MakeReport(23510, [](ui::Dialog& dialog) { Type(dialog.Edit(kLastDay), u"2026-02-30"); });
  // /dev/full can be opened, but each write to it fails for want of space, and the box must pass
  // that reason on.
  EXPECT_THAT(MakeReport(23515, [](ui::Dialog& dialog) { Type(dialog.Edit(kFile), u"/dev/full"); }),
              HasSubstr("space"));
  // Comes last, since no report can be made once the program is gone.
  sys::DeleteFile(folder() + "/quillon-report");
  EXPECT_THAT(MakeReport(23514), HasSubstr("quillon-report"));
}

// The same path as with a new file, but button 1029 picks a server. Its own connection then shows
// that the log arrived there.
TEST_F(ConsoleReportsTest, ACaughtMailShowsInAReportFromAServer) {
  const console::TypedServer server;
  Start();
  ChangeDatabase([&](ui::Dialog& dialog) { Click(dialog.Button(1029)), server.TypeInto(dialog); });
  ExpectACaughtMailInAReport();
  Stop();
  EXPECT_FALSE(server.connection()->Execute(u"SELECT * FROM log_as")->Eof());
}

}  // namespace
}  // namespace suite_testing
