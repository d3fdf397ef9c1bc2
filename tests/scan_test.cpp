// What ./quillon scan tells of a mail, by what the administrator has configured.
#include <gmock/gmock.h>

#include <filesystem>

#include "outside/scanfw/actions.h"
#include "platform/system/machine.h"
#include "platform/testing/files.h"
#include "sinks/sinks.h"
#include "tests/filtering_installation.h"
#include "tests/programs.h"

namespace {

constexpr char16_t kProduct[] = u"SOFTWARE\\Orvel\\QL15";
constexpr char kOrdinary[] = "From: Ann <ann@example.com>\n";
// Two dots in a row make the address invalid. Header Checking reports that, so this mail is spam
// in the cases below.
constexpr char kMalformed[] = "From: ann..b@example.com\n";

// GoogleTest makes a new fixture for each test, so actions chosen or files deleted in one test do
// not reach the next. The cases within one test share the installation.
class ScanTest : public testing::Test {
 protected:
  // The result and the output.
  std::string Scan(const std::string& from, const std::vector<std::string>& options = {}) const {
    // Static, so that the count goes on across calls and tests: the first mail is <1@x>, the
    // second <2@x>, and no two mails of Scan share a Message-ID.
    static int last = 0;
    const std::string file = sys::JoinPath(installation_.folder(), "mail.eml");
    const std::string id = "Message-ID: <" + std::to_string(++last) + "@x>\nDate: Sat, 26 Dec 2026 09:00:00 +0000\n";
    // `from` stands first and may hold several fields, each with its LF. The comma in the quoted
    // name must not split it: two recipients are expected, bob@localhost and cy@localhost, not
    // three.
    sys::ReplaceFile(file,
                     from + "To: \"Smith, Bob\" <bob@localhost>, cy@localhost\nSubject: hello\n" + id + "\nbody\n");
    std::vector<std::string> arguments = {"quillon-scan", file};
    arguments.insert(arguments.end(), options.begin(), options.end());
    suite_testing::Program program(arguments);
    const int result = program.End(0);
    return std::to_string(result) + "\n" + program.Output();
  }

  const suite_testing::FilteringInstallation installation_;
};

TEST_F(ScanTest, SaysWhatBecomesOfTheMail) {
  const std::string kHead = "0\nFrom ann@example.com to bob@localhost, cy@localhost, connected from 127.0.0.1\n";
  const std::string kSpamHead = "0\nFrom ann..b@example.com to bob@localhost, cy@localhost, connected from 127.0.0.1\n";
  const std::string kWaiting = "While the sender waits: nothing found.\n";
  const std::string kBlocked = "After it was accepted: blocked as spam by Header Checking.";
  const auto it_was = [](const std::string& done, const std::string& failed = "") {
    return "  It would be " + done + " by Header Checking (The sender's address is not a valid e-mail address)" +
           failed + ".\n";
  };
  // Some rules that the cases fix: a failed save leaves the tag and the status 0; quarantine
  // together with a tag announces no new subject; a failing filter gives the status 1, yet the
  // mail would still be delivered, also to Junk. The options win over the mail: --to replaces both
  // recipients, and "bob@localhost." loses its last dot.
  const struct {
    const char* from;
    DWORD actions;
    std::vector<std::string> options;
    std::string output;
  } cases[] = {
      {kOrdinary,
       0,
       {},
       kHead + kWaiting + "After it was accepted: nothing found.\n" +
           "It would be delivered to bob@localhost, cy@localhost.\n"},
      {kMalformed,
       QLS_ACTION_TAG_SUBJECT,
       {},
       kSpamHead + kWaiting + kBlocked + " The subject would be changed to \"[SPAM] - hello\".\n" + it_was("tagged") +
           "It would be delivered to bob@localhost, cy@localhost.\n"},
      {kMalformed,
       QLS_ACTION_TAG_SUBJECT | QLS_ACTION_SAVE_TO_FOLDER,  // into none
       {},
       kSpamHead + kWaiting + kBlocked + " The subject would be changed to \"[SPAM] - hello\".\n" +
           it_was("tagged", ", but could not be saved") + "It would be delivered to bob@localhost, cy@localhost.\n"},
      {kMalformed,
       QLS_ACTION_MOVE_TO_JUNK,
       {},
       kSpamHead + kWaiting + kBlocked + " Spam level 9.\n" + it_was("marked as junk") +
           "It would be delivered to bob@localhost, cy@localhost, folder Junk.\n"},
      {kMalformed,
       QLS_ACTION_DELETE,
       {},
       kSpamHead + kWaiting + kBlocked + "\n" + it_was("deleted") + "It would not be delivered.\n"},
      {kMalformed,
       QLS_ACTION_MOVE_TO_QUARANTINE | QLS_ACTION_TAG_SUBJECT,
       {},
       kSpamHead + kWaiting + kBlocked + "\n" + it_was("quarantined") + "It would not be delivered.\n"},
      {kOrdinary,
       0,
       {"--from", "delete@x"},
       "0\nFrom delete@x to bob@localhost, cy@localhost, connected from 127.0.0.1\n" + kWaiting +
           "After it was accepted: nothing found.\n" + "A filter would take it over.\n"},
      {kOrdinary,
       0,
       {"--from", "fail@x"},
       "1\nFrom fail@x to bob@localhost, cy@localhost, connected from 127.0.0.1\n"
       "While the sender waits: not scanned, for processing failed: answering.\n"
       "After it was accepted: not scanned, for processing failed: answering.\n"
       "It would be delivered to bob@localhost, cy@localhost, folder Junk.\n"},
      {kOrdinary,
       0,
       {"--from", "\"refuse\"@x", "--to", "bob@localhost.", "--ip", "192.0.2.7"},
       "0\nFrom refuse@x to bob@localhost, connected from 192.0.2.7\n" + kWaiting +
           "Had it been accepted: nothing found.\nIt would be refused, and its sender told so.\n"},
      {"Received: from x ([192.0.2.9]) by y; Sat, 26 Dec 2026 09:00:00 +0000\nFrom: ann@x\n",
       0,
       {"--from", "client@x", "--to", "eve@example.org"},
       "0\nFrom client@x to eve@example.org, connected from 192.0.2.9\n" + kWaiting +
           "After it was accepted: nothing found. The mail would be changed.\n" +
           "Before it leaves: nothing found.\nIt would not be sent to eve@example.org: no next hop is set.\n"},
  };
  for (const auto& c : cases) {
    // This is needed for 0 too: the installation keeps the actions of the case before, and an
    // ordinary case must not run under those.
    installation_.ChooseActions(c.actions);
    EXPECT_EQ(Scan(c.from, c.options), c.output);
  }
  // The command foretells and does not act: though several cases say that the mail would be
  // delivered, no mailbox may exist afterwards and no temporary file may stay.
  EXPECT_TRUE(testing_support::FilesIn(sys::TempFolder()).empty());
  EXPECT_FALSE(sys::FileExists(sys::JoinPath(installation_.folder(), "mailboxes")));
}

// What the mail server behind has put on top says nothing of the client.
TEST_F(ScanTest, KnowsHowAMailCameThatWasHereBefore) {
  // The mail names only the first id. The second is learnt from the journal's line "goes on as"
  // and has to be looked up in turn.
  const std::string ids[] = {"0B6C1F5E-3A5D-4D0B-8E0E-0F4B6A1D2C3E", "1B6C1F5E-3A5D-4D0B-8E0E-0F4B6A1D2C3E"};
  const std::string journal = sys::JoinPath(installation_.folder(), "journalctl");
  // A shell script plays journalctl. It answers for the first id only when asked from 1798275600
  // on, which is 26 Dec 2026 09:00:00 UTC, the 10:00:00 +0100 of the Received field. For the
  // second id it repeats the line "goes on as", which the output must show just once.
  sys::ReplaceFile(journal,
                   "#!/bin/sh\ncase \"$*\" in\n"
                   "*--since=@1798275600*" +
                       ids[0] + "*) echo " + ids[0] + ": quarantined; echo " + ids[0] + ": goes on as " + ids[1] +
                       ";;\n"
                       "*" +
                       ids[1] + "*) echo " + ids[0] + ": goes on as " + ids[1] + "; echo " + ids[1] +
                       ": delivered;;\nesac\n");
  std::filesystem::permissions(journal, std::filesystem::perms::owner_all);
  // Copied, since setenv may make the pointer from getenv invalid.
  const std::string path = std::getenv("PATH");
  // The folder goes in front, so that the script is found before the system's journalctl. The rest
  // stays for other programs.
  setenv("PATH", (installation_.folder() + ":" + path).c_str(), 1);
  const std::string output = Scan(
      "Return-Path: <client@x>\nReceived: from quillon ([127.0.0.1])\n\tby mail.example (Postfix) with ESMTP id 4XY;\n"
      "Received: from mx.example.org ([192.0.2.9]) by " +
      sys::HostName() + " with ESMTP id " + ids[0] + ";\n\tSat, 26 Dec 2026 10:00:00 +0100\nFrom: ann@x\n");
  // Put back at once, for programs that later tests start would inherit it.
  setenv("PATH", path.c_str(), 1);
  EXPECT_THAT(output, testing::HasSubstr("connected from 192.0.2.9\n"));
  EXPECT_THAT(output, testing::EndsWith("When it came, this happened:\n  " + ids[0] + ": quarantined\n  " + ids[0] +
                                        ": goes on as " + ids[1] + "\n  " + ids[1] + ": delivered\n"));
}

// While it is suspended the filters could wait for it, and other mail for them.
TEST_F(ScanTest, IsNotSuspendedByCtrlZ) {
  const std::string file = sys::JoinPath(installation_.folder(), "mail.eml");
  sys::ReplaceFile(file, std::string(kOrdinary) + "To: bob@localhost\n\nbody\n");
  // The system suspends a program only when its parent is in another group.
  const pid_t group = getpgrp();
  // A child starts in the group of its parent. The test leaves its group for the start and returns
  // afterwards, so that the program stays in a group that its parent is not in.
  setpgid(0, 0);
  const suite_testing::Program scan({"quillon-scan", file, "--from", "wait@x"});
  setpgid(0, group);
  installation_.WaitForScan();
  // This is the signal of Ctrl-Z. It is sent once a scan has begun, and a program that it stopped
  // would never print the verdict awaited below.
  kill(scan.id(), SIGTSTP);
  installation_.LetScanEnd();
  EXPECT_TRUE(installation_.Within([&] {
    installation_.LetScanEnd();  // there is one more for accepted mail
    return scan.Output().find("It would be delivered") != std::string::npos;
  })) << scan.Output();
}

TEST_F(ScanTest, SaysWhyAMailWasNotScanned) {
  const std::string program = sys::JoinPath(installation_.folder(), "scanhost");
  sys::DeleteFile(program);
  const std::string without_host = Scan(kOrdinary);
  EXPECT_THAT(without_host, testing::StartsWith("1\n"));
  EXPECT_THAT(without_host,
              testing::HasSubstr("After it was accepted: not scanned, for the program " + program + " is missing."));

  // The scan host is still missing here, yet the output blames the configuration, for without
  // event bindings there is no filter to run. The status is 1 again, and the line on the waiting
  // sender is absent.
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, std::u16string(kProduct) + kEventBindings);
  EXPECT_EQ(Scan(kOrdinary),
            "1\nFrom ann@example.com to bob@localhost, cy@localhost, connected from 127.0.0.1\n"
            "After it was accepted: not scanned, for no filter is configured.\n"
            "It would be delivered to bob@localhost, cy@localhost.\n");
}

}  // namespace
