// The IMAP task with servers that refuse it, or misbehave.
#include <gmock/gmock.h>

#include "platform/testing/installation.h"
#include "platform/testing/scripted_imap_server.h"
#include "tasks/testing/training_folders.h"

namespace {

using namespace testing_support;
using namespace training_testing;
using namespace update_testing;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// PassAt does what the console would do: with a task running, it leaves the settings, requests a
// pass and returns the log once the pass is over.
class ImapTraining : public testing::Test, protected TestInstallation {
 protected:
  ImapTraining() { Key(u"\\Config").SetNumber(u"Debug", 1); }

  // The log of a task that has run one pass.
  static std::string PassAt(const std::string& host, WORD port, bool use_ssl = false,
                            const char* password = kPassword) {
    // The task has to run first, because it creates the shared area into which the settings are
    // written.
    const RunningTask task(TaskOf(kImap));
    LeaveImapSettings(host, port, use_ssl, password);
    RunPass(kImap);
    const std::string log = LogOf(TaskOf(kImap));
    // Both kPassword and the wrong password used below begin with this text, so every pass also
    // checks that the log does not give the password away.
    EXPECT_THAT(log, Not(HasSubstr("s3cret")));
    return log;
  }
  static std::string PassAt(const ScriptedImapServer& server) { return PassAt("127.0.0.1", server.port()); }
};

// The order matters. Before Trust() the certificate itself is refused, and only afterwards can the
// later cases get as far as the host name, the namespace or the password.
TEST_F(ImapTraining, TellsWhyItCannotBegin) {
  const Dovecot server({.protocol = DovecotOptions::kImap, .password = kPassword, .has_shared_namespace = false});
  EXPECT_THAT(PassAt("", 993), HasSubstr("failed to connect to server[], error[270][no server is named]"));
  EXPECT_THAT(PassAt("127.0.0.1", server.tls_port(), true), HasSubstr("the certificate is refused"));
  server.Trust();
  EXPECT_THAT(PassAt("localhost", server.tls_port(), true), HasSubstr("hostname mismatch"));
  EXPECT_THAT(PassAt("127.0.0.1", server.tls_port(), true), HasSubstr("no shared namespace available"));
  EXPECT_THAT(PassAt("127.0.0.1", server.tls_port(), true, "s3cret?"), HasSubstr("Authentication failed"));
}

TEST_F(ImapTraining, ChoosesAmongSeveralNamespaces) {
  // The server shares two namespaces and the index counts from zero. So 1 picks the second, whose
  // backslash is escaped again in the SELECT, 2 lies just past the end, and the negative values
  // choose nothing.
  const std::pair<LONG, const char*> kCases[] = {
      {1, R"(SELECT "b\\Spam filter\\This is spam")"}, {2, nullptr}, {-1, nullptr}, {-2, nullptr}};
  for (const auto& [index, command] : kCases) {
    const ScriptedImapServer server({{"NAMESPACE", R"(* NAMESPACE NIL NIL (("a/" "/")("b\\" "\\")))"
                                                   "\r\nTAG OK\r\n"}});
    Key(u"\\Config").SetNumber(u"pfnamespace", index);
    // The refusal must be in the log exactly when no command is expected.
    EXPECT_EQ(PassAt(server).find("no shared namespace") != std::string::npos, !command) << index;
    if (command) {
      EXPECT_THAT(server.Commands(), Contains(EndsWith(command)));
    }
  }
}

// The first pass sets the critical flag, and only then is the namespace written to the registry.
// The second pass of the same task must still not select a folder, while the new task that PassAt
// starts begins without the flag and does.
TEST_F(ImapTraining, NeedsTheNamespaceCommandOrARestartWithANamespaceOfItsOwn) {
  const ScriptedImapServer server({{"CAPABILITY", "* CAPABILITY IMAP4rev1\r\nTAG OK\r\n"}});
  const sys::RegKey key = Key(u"\\Tasks\\remotefolders");
  {
    const RunningTask task(TaskOf(kImap));
    for (int pass = 0; pass < 2; ++pass) {
      // Each pass needs its settings anew, since the task marks them as used when it copies them.
      LeaveImapSettings("127.0.0.1", server.port(), false);
      RunPass(kImap);
      key.SetText(u"SharedNamespace", u"All");
    }
    EXPECT_THAT(server.Commands(), Not(Contains(HasSubstr("SELECT"))));
  }
  PassAt(server);
  EXPECT_THAT(server.Commands(), Contains(EndsWith("SELECT \"All/Spam filter/This is spam\"")));
}

// In each case the fetch or the copy goes wrong in another way, the last one being a message that
// vanishes although the server says OK. No mail may then be marked with a store command, and the
// pass must still reach its flush.
TEST_F(ImapTraining, MarksNothingThatHasNoCopy) {
  const std::pair<ScriptedImapServer::Answer, const char*> kCases[] = {
      {{"FETCH", ""}, "failed to fetch message info[270][no answer in time]"},
      {{"FETCH", "* 1 FETCH (BODY[] {100}\r\nshortHANG UP"}, "failed to fetch message info[270][the server has closed"},
      {{"FETCH", "* 1 FETCH (BODY[] {4000000000}\r\n"}, "failed to fetch message info[270][the server announces"},
      {{"COPY", "TAG NO over quota\r\n"}, "failed to copy message[1]"},
      {{"COPY", "* 1 EXPUNGE\r\nTAG OK\r\n"}, "finished enumeration"},
  };
  for (const auto& [answer, line] : kCases) {
    const ScriptedImapServer server({answer});
    // Only the case of the silent server has an empty text. It gets a short timeout to keep the
    // test quick, while the others get a long one so that a slow machine does not run into it.
    Key(u"\\Tasks\\remotefolders").SetNumber(u"Timeout", answer.text.empty() ? 2 : 60);
    const std::string log = PassAt(server);
    EXPECT_THAT(log, testing::AllOf(HasSubstr(line), HasSubstr("calling service function[BayesianFlush]")));
    EXPECT_THAT(server.Commands(), Not(Contains(HasSubstr("store"))));
  }
}

TEST_F(ImapTraining, GetsPastAMailThatNoResponseCouldHold) {
  TrainingFolders folders(kImap);
  // Stretches the file to 257 MiB. This mail must not hold up the next one: both have to end in
  // the processed folder and count as learnt spam.
  std::filesystem::resize_file(folders.Put(kSpam, MailOf("a large one")), 257 << 20);
  folders.Put(kSpam, MailOf("the next one"));
  folders.Pass();
  EXPECT_EQ(folders.Processed(kSpam), 2u) << folders.Log();
  EXPECT_EQ(Learnt().spam, 2u);
}

TEST_F(ImapTraining, GetsPastAMailAtWhichTheServerHangsUp) {
  const ScriptedImapServer server({{"FETCH 1", "HANG UP"}});
  const std::string log = PassAt(server);
  EXPECT_THAT(log, HasSubstr("the server has hung up at message[1]"));
  EXPECT_THAT(server.Commands(), Not(Contains(HasSubstr("COPY 1"))));
  // The same answer is given in each of the five training folders, so five copies of message 2
  // show that the task connected again every time and went on behind the message that broke the
  // connection.
  EXPECT_EQ(std::ranges::count_if(server.Commands(), [](const auto& line) { return line.find("COPY 2") != line.npos; }),
            5);
}

// The first mail has an unusable sender and the second cannot be fetched. Had the second inherited
// the sender of the first, the line would be logged twice; equal results of find and rfind prove
// that it is there once.
TEST_F(ImapTraining, DoesNotTakeTheLastSenderForAMailThatItCannotFetch) {
  const ScriptedImapServer server({{"FETCH 1", "* 1 FETCH (BODY[HEADER] \"From: *@example.com\")\r\nTAG OK\r\n"},
                                   {"FETCH 2", "TAG NO broken\r\n"}});
  const std::string log = PassAt(server), line = "ProcessBList: strange address";
  EXPECT_THAT(log, HasSubstr(line));
  EXPECT_EQ(log.find(line), log.rfind(line));
  EXPECT_THAT(server.Commands(), Contains(EndsWith("store 2 +flags.silent (\\deleted)")));
}

}  // namespace
