// Users drag mail into the training folders of a running service, with a mail program that is not ours.
#include <gmock/gmock.h>

#include <cstdio>
#include <fstream>

#include "common/passwords/passwords.h"
#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/smtp/public_store.h"
#include "platform/system/named_area.h"
#include "platform/testing/scripted_imap_server.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tasks/process_now.h"
#include "tasks/testing/training_folders.h"
#include "tests/served_suite.h"

namespace {

namespace fs = std::filesystem;
using namespace spamcore_testing;
using namespace suite_testing;
using namespace testing_support;
using namespace training_testing;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

// Moves letters into the training folders with an IMAP program and checks what the filters learn
// from them. The tests of DraggedMail run once for each road, the store and IMAP: letters are
// written to files, dragged into a folder, taken up by a pass and found again under Processed,
// after which newly delivered mail shows the effect. The tests of TrainingTasks drive the tasks
// without a mail program, through requests and a shared memory area. A letter made from a text has
// as its subject all that comes before the first period.
Letter LetterOf(const std::string& text) {
  return {.subject = text.substr(0, text.find('.')), .body = text + "\r\n"};
}

// Makes just as many letters as Spamcore::kLeastMails says, and the test expects to find that very
// number under Processed.
std::vector<Letter> LettersOf(std::string (*make)(int)) {
  std::vector<Letter> letters;
  for (const std::string& text : Texts(make, Spamcore::kLeastMails)) letters.push_back(LetterOf(text));
  return letters;
}

class DraggedMail : public testing::TestWithParam<Road>, protected ServedSuite {
 protected:
  // The first pass is a timed one, so the IMAP task has its server from the database.
  DraggedMail() {
    server_.Trust();
    // The settings table holds the password scrambled, so it is scrambled here with the key for
    // IMAP passwords.
    const std::u16string password =
        passwords::ScramblePassword(passwords::ScrambleKey(passwords::Kind::kImap), text::FromUtf8(kPassword));
    // The values are bound in the order of the question marks, the password before the port.
    ado::NewCommand(Connect(),
                    u"UPDATE imap_settings SET server = '127.0.0.1', username = 'ann', password = ?, port = ?")
        ->Execute({com::Variant(password), com::Variant(LONG(server_.tls_port()))});
    // The road's number is itself the value of select_pf, so the two have to stay in step.
    Configure(text::Format(u"UPDATE pf_config SET enabled = 1, select_pf = %d", GetParam()));
    Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
    Configure(u"UPDATE edt SET spamscore = 0");  // which knows such spam untaught
    // Lets the first timed pass begin without a delay.
    Key(u"Config").SetNumber(u"pfinitialwait", 0);
    Start();
    // The folder appears in the mail server's own files, which shows that the first pass has
    // reached the server.
    EXPECT_TRUE(Within([&] { return fs::exists(server_.shared_maildir() + "/.Spam filter.Allow this newsletter"); }))
        << TaskLog();
    // Without it the first pass might still be at work when a test drags its letters, and would
    // take some of them before the test asks for a pass.
    WaitForEndOfPass(GetParam());
  }

  static std::string TaskLog() { return update_testing::LogOf(TaskOf(GetParam())); }

  // Its lines. `on_line` is called for each as soon as it is written.
  std::vector<std::string> MailProgram(
      const std::string& arguments, const std::function<void()>& on_line = [] {}) const {
    // With -I and -S, Python ignores its environment variables and the packages installed on the
    // machine. The arguments stand in single quotes or bring their own, so a name must not contain
    // one.
    const std::string command =
        text::Format("/usr/bin/python3 -IS '%s' %d '%s' %s", MAIL_PROGRAM, server_.port(), kPassword, arguments);
    FILE* const output = popen(command.c_str(), "r");
    std::vector<std::string> lines;
    // `on_line` runs in the step of the loop, after the line has been stored. The last character,
    // the line break, is cut off, and a line has to fit into the 1000 characters.
    for (char line[1000]; fgets(line, sizeof line, output); on_line()) lines.emplace_back(line, strlen(line) - 1);
    // pclose() waits for the program to end and returns its exit status.
    EXPECT_EQ(pclose(output), 0) << arguments << server_.Log();
    return lines;
  }

  void Drag(const std::string& target, const std::vector<Letter>& letters) const {
    const std::string files = folder() + "/dragged";
    // Letters of an earlier drag would otherwise be dragged again.
    fs::remove_all(files);
    fs::create_directory(files);
    // Starting above 10,000 gives all names five digits, so they sort in the order of the letters:
    // 10001, 10002 and so on. Counting from 1 would put 10 before 2.
    int number = 10'000;
    for (const Letter& letter : letters) std::ofstream(files + "/" + std::to_string(++number)) << letter.Text();
    MailProgram("drag '" + target + "' '" + files + "'");
  }

  std::vector<std::string> SubjectsIn(const std::string& name) const { return MailProgram("subjects '" + name + "'"); }
  std::vector<std::string> ProcessedOf(const std::string& name) const { return SubjectsIn(name + "/Processed"); }

  const Dovecot server_{ServerFor(GetParam())};
};
// Runs each test of DraggedMail twice, once for each road.
INSTANTIATE_TEST_SUITE_P(Roads, DraggedMail, testing::Values(kStore, kImap));

TEST_P(DraggedMail, TeachesTheBayesianFilter) {
  const std::vector<std::string> folders = MailProgram("list");
  for (const std::string name : {kSpam, kHam, kBlock, kAllow, kNewsletter}) {
    // A folder marked Noselect could be listed but not opened, and no user could drag anything
    // into it.
    EXPECT_THAT(folders, testing::Contains(testing::AllOf(testing::EndsWith(name + '"'), Not(HasSubstr("Noselect")))));
  }
  // Shows that the filter does not know this spam before the pass, so the later tag is the work of
  // the training.
  EXPECT_FALSE(IsTagged(Deliver(LetterOf(SpamText(1000)))));

  Drag(kSpam, LettersOf(SpamText));
  Drag(kHam, LettersOf(GoodText));
  RunPass(GetParam());
  for (const char* name : {kSpam, kHam}) {
    EXPECT_THAT(SubjectsIn(name), IsEmpty());
    EXPECT_THAT(ProcessedOf(name), SizeIs(Spamcore::kLeastMails));
  }
  // The filter takes up what was learnt after a while, so a new copy is delivered until one is
  // tagged.
  EXPECT_TRUE(Within([&] { return IsTagged(Deliver(LetterOf(SpamText(1000)))); }));
  EXPECT_FALSE(IsTagged(Deliver(LetterOf(GoodText(1000)))));
  EXPECT_EQ(TaskLog(), "");
}

TEST_P(DraggedMail, BlocksAndAllows) {
  Configure(u"UPDATE antispam2 SET enable_encodedip = 1");
  Refresh();
  const Letter blocked = {.from = "eve@example.net"};
  // Header checking objects to the link.
  Letter allowed = {.fields = "Content-Type: text/html\r\n", .body = "<a href='http://3232235777/'>Monday</a>\r\n"};
  // Both come from one sender with the same link; only the newsletter has the Cc line. If it
  // passes and the other is still tagged, the newsletter was allowed for its recipient and not for
  // its sender.
  Letter newsletter = allowed, other = allowed;
  newsletter.from = other.from = "news@example.org";
  newsletter.fields += "Cc: readers@example.org\r\n";
  EXPECT_FALSE(IsTagged(Deliver(blocked)));
  EXPECT_TRUE(IsTagged(Deliver(allowed)));
  EXPECT_TRUE(IsTagged(Deliver(newsletter)));

  // The second round drags the same letters again. The counts at the end, one blocked and two
  // allowed entries, show that this adds no duplicates.
  for (int round = 0; round < 2; ++round) {
    Drag(kBlock, {blocked});
    Drag(kAllow, {allowed});
    Drag(kNewsletter, {newsletter});
    RunPass(GetParam());
  }
  EXPECT_TRUE(IsTagged(Deliver(blocked)));
  EXPECT_FALSE(IsTagged(Deliver(allowed)));
  EXPECT_FALSE(IsTagged(Deliver(newsletter)));
  EXPECT_TRUE(IsTagged(Deliver(other)));
  EXPECT_EQ(Connect()->Execute(u"antispam2_blacklist")->RecordCount(), 1);
  EXPECT_EQ(Connect()->Execute(u"antispam2_whitelist")->RecordCount(), 2);
}

// What the user removes has no text and gives no tokens, so all that is learnt can be counted.
TEST_P(DraggedMail, IsTrainedOnceWhileAUserGoesOnWorking) {
  constexpr int kRounds = 40;
  std::vector<Letter> letters;
  std::multiset<std::string> expected;
  // Gives 200 letters with a subject of their own and 40 pictures, one for every fifth number, so
  // 240 are dragged.
  for (int i = 0; i < 200; ++i) {
    if (i % 5 == 0) letters.push_back({.subject = "picture", .fields = "Content-Type: image/png\r\n"});
    letters.push_back({.subject = *expected.insert("kept " + std::to_string(i))});
  }
  // What the user adds while passes are running counts too: 200 kept and 40 added make 240
  // expected subjects.
  for (int i = 0; i < kRounds; ++i) expected.insert("added " + std::to_string(i));
  Drag(kSpam, letters);
  {
    std::jthread passes;
    MailProgram(text::Format("work '%s' %d", kSpam, kRounds), [&] {
      // Each line of the mail program starts a new loop of passes. The assignment then asks the
      // loop before it to stop and joins it, so for a moment two may overlap. The last one is
      // stopped and joined at the end of the block.
      passes = std::jthread([](const std::stop_token& stop) {
        while (!stop.stop_requested()) RunPass(GetParam());
      });
    });
  }
  // Takes up what came in after the last of those passes had looked.
  RunPass(GetParam());
  std::vector<std::string> processed = ProcessedOf(kSpam);
  // How many pictures are left depends on what the user removed and when, so they are not
  // compared.
  std::erase(processed, "picture");
  // Compared as multisets: the order is free, but a mail that was lost or processed twice shows.
  EXPECT_EQ(std::multiset(processed.begin(), processed.end()), expected);
  EXPECT_THAT(SubjectsIn(kSpam), IsEmpty());
  // Exactly 240 mails are learnt, although passes overlapped and pictures lay among them.
  EXPECT_EQ(Learnt().spam, expected.size());
}

class TrainingTasks : public testing::Test, protected ServedSuite {
 protected:
  // Gives null while there is no such area, which the tests use to tell whether the tasks are
  // there.
  static std::unique_ptr<sys::NamedArea> Area() {
    return sys::NamedArea::Open(training::kImapSettingsArea, sizeof(training::ImapSettingsArea));
  }
};

TEST_F(TrainingTasks, AreIdleUntilTheyAreAsked) {
  // Would answer a SELECT with an empty folder, but at first no command at all may arrive.
  const ScriptedImapServer server({{"SELECT", "* 0 EXISTS\r\nTAG OK\r\n"}});
  Configure(text::Format(u"UPDATE imap_settings SET server = '127.0.0.1', port = %d, usessl = 0", server.port()));
  Key(u"Config").SetNumber(u"pfinitialwait", 0);
  LogAll();
  Start();
  for (const Road road : {kStore, kImap}) update_testing::WaitForLine(TaskOf(road), "Process: processing is disabled");
  EXPECT_TRUE(fs::is_empty(smtp::MakePublicStore()));
  // The server's address is in the settings, and still the idle task must not connect.
  EXPECT_THAT(server.Commands(), IsEmpty());

  // A pass that is asked for runs although processing is disabled, and creates the folders.
  RunPass(kStore);
  EXPECT_FALSE(fs::is_empty(smtp::MakePublicStore()));
  ASSERT_TRUE(LeaveImapSettings("127.0.0.1", server.port(), false, "typed"));
  RunPass(kImap);
  EXPECT_THAT(server.Commands(), testing::Contains(HasSubstr("LOGIN \"ann\" \"typed\"")));
  const auto area = Area();
  const auto& settings = *static_cast<training::ImapSettingsArea*>(area->data());
  // The task has taken the settings and marked them as used, and no character of the password
  // stays behind in the shared memory.
  EXPECT_EQ(settings.revision, training::ImapSettingsArea::kNothingNew);
  EXPECT_THAT(settings.password, testing::Each('\0'));
}

TEST_F(TrainingTasks, CannotBeAskedAfterTheirHostWasKilled) {
  Start();
  // Both the area and the answer to a request show that the host is up, so the kill cannot come
  // too early.
  ASSERT_TRUE(Within([] { return Area() && RequestPass(kStore); }));
  kill(service().id(), SIGSTOP);  // or it would start the host again
  sys::SignalService(taskhost::kService, SIGKILL);
  // A request has to fail rather than seem to succeed with nobody there to carry it out.
  EXPECT_TRUE(Within([] { return !Area() && !RequestPass(kStore) && !RequestPass(kImap); }));
  Start();
  EXPECT_TRUE(Within([] { return Area() && RequestPass(kStore) && RequestPass(kImap); }));
}

TEST_F(TrainingTasks, EndWhileAServerIsSilent) {
  // The empty answer to FETCH leaves the task waiting in the middle of a pass.
  const ScriptedImapServer server({{"FETCH", ""}});
  LogAll();
  Start();
  ASSERT_TRUE(Within([&] { return LeaveImapSettings("127.0.0.1", server.port(), false); }));
  // The task may not have begun to listen, or be in its first pass, which began without the settings.
  ASSERT_TRUE(Within(
      [&] { return RequestPass(kImap) && testing::Value(server.Commands(), testing::Contains(HasSubstr("FETCH"))); }));
  Stop();
  EXPECT_THAT(Log("RemoteFolders"), HasSubstr("Uninit: <<"));
}

}  // namespace
