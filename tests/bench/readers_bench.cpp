// Mails that are costly to read come to those who read strangers' mail beside the filters: the service that fetches it,
// the training folders, the robot, ./quillon scan and the digests. For each it prints how long a good mail behind it
// had to wait. No program may end, and nothing may stay where it is tried again and again.
//
//   readers_bench [WORD]   only the mails whose name holds the word
#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <fstream>

#include "outside/taskhost/task.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/public_store.h"
#include "platform/system/service_keeping.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "tasks/testing/training_folders.h"
#include "tests/bench/costly_mails.h"

namespace {

using namespace suite_testing;
namespace fs = std::filesystem;

constexpr char kRobot[] = "robot@quillon.invalid";
constexpr double kLongest = 20;  // seconds

class Readers : ServedSuite {
 public:
  Readers() {
    for (const char16_t* name : {u"ann", u"bob", u"eve"}) {
      Connect("userlist.mdb")
          ->Execute(text::Format(u"INSERT INTO usertable VALUES ('%s', '%s@localhost')", name, name));
    }
    Configure(u"INSERT INTO dirrobot_users VALUES ('ann', 1, 1, 1, 1)");
    Configure(u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'");
    Configure(u"UPDATE pf_config SET enabled = 1, select_pf = 1");
    Configure(u"UPDATE antispam2_spamfilter SET enable = 1");
    sys::ReplaceFile(folder() + "/words", "casino\n");
    Run({"quillon-keywords", "body", folder() + "/words"});
    Key(u"Config").SetNumber(u"pfinitialwait", 0);
    Key(u"Datalog\\1").SetNumber(u"Interval", 1);
    provider_.Trust();
    Start();
    EXPECT_TRUE(Within([&] { return fs::exists(FolderOf(training_testing::kNewsletter)); }));
    sys::ReplaceFile(folder() + "/password", std::string(testing_support::Dovecot::kPassword) + "\n");
    Pop3("add " + provider_.address() + " ann bob@localhost");
  }

  // For the digests, before the training folders welcome its sender.
  void SendSpam(const CostlyMail& costly) const {
    testing_support::SmtpClient client(service().address(), "127.0.0.2");
    client.SendMail("eve@example.com", {"eve@localhost"}, costly.Text());
  }

  // True when all went well.
  bool Try(const CostlyMail& costly) {
    std::printf("%s:", costly.name);
    const double times[] = {
        Time("fetched", [&] { Fetch(costly); }),
        Time("in training", [&] { Train(costly); }),
        Time("to the robot", [&] { Command(costly); }),
        Time("in ./quillon scan", [&] { ScanFile(costly); }),
    };
    std::printf("\n");
    return std::ranges::max(times) <= kLongest;
  }

  // Each time that a service begins to read the mail, it is killed, as if the mail had done it. In the end it is set
  // aside.
  bool SetAside() {
    std::printf("a mail that ends its reader:");
    const CostlyMail fatal = {.name = "fatal", .body = Fill("word and word\r\n", 30'000'000)};
    const double fetched = Time("fetched", [&] {
      provider_.Put("ann", fatal.Text());
      provider_.Put("ann", Letter{.subject = "Behind it"}.Text());
      Pop3("now");
      KillWhile("*fetching", u"Fetchwell");
      EXPECT_TRUE(Within([] { return HasLine("PopService.log", "stays on the server"); }));
    });
    const double trained = Time("in training", [&] {
      Put(training_testing::kSpam, fatal);
      training_testing::RequestPass(training_testing::kStore);
      KillWhile("*training", taskhost::kService);
      EXPECT_TRUE(Within([] { return HasLine("FolderScan.orvel_log.txt", "is set aside"); }));
    });
    std::printf("\n");
    return std::max(fetched, trained) <= 2 * 60;
  }

  // They tell eve what was blocked, in its sender's words.
  bool SendDigests() {
    EXPECT_TRUE(Within([] {
      Program report({"quillon-report", "totals"});
      report.End(0);
      const size_t spam = report.Output().find("Spam: ");
      return spam != std::string::npos && report.Output()[spam + 6] != '0';
    }));
    Stop();
    testing_support::TakeFiles(smtp::MailboxFolder("eve@localhost") + "/new");
    Connect("Data/reports.mdb")->Execute(u"UPDATE log_as SET [date] = [date] - 2");
    Key(u"Digests\\Users").SetText(u"Since", u"2020-01-01");
    Configure(u"UPDATE digest SET recips_enabled = 1");
    Start();
    const double time = Time("the digests", [&] { Receive("eve@localhost"); });
    std::printf("\n");
    return time <= kLongest;
  }

  bool HasAnyEnded() const {
    const bool has_ended = service().Output().find("is started again") != std::string::npos;
    if (has_ended) std::printf("A program has ended:\n%s\n", service().Output().c_str());
    return has_ended;
  }

 private:
  template <class Step>
  static double Time(const char* what, Step step) {
    const double seconds = testing_support::Milliseconds(step) / 1000;
    std::printf("  %s %.1f s", what, seconds);
    std::fflush(stdout);
    return seconds;
  }

  // The marks that sys::RiskyWork leaves tell when.
  void KillWhile(std::string_view marks, const std::u16string& service) const {
    constexpr size_t kTimes = 5;
    for (size_t killed = 0; killed < kTimes;) {
      for (const std::string& mark : testing_support::FilesIn(folder() + "/run", marks)) {
        if (mark.size() > killed && sys::SignalService(service, SIGKILL)) ++killed;
      }
    }
  }
  static bool HasLine(const std::string& log, const std::string& text) {
    return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), log)).value_or("").find(text) != std::string::npos;
  }

  void Pop3(const std::string& arguments) const {
    const std::string command = "cd '" + folder() + "' && ./quillon-pop3 " + arguments + " <password >said 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0) << sys::ReadWholeFile(folder() + "/said").value_or("");
  }
  void Fetch(const CostlyMail& costly) {
    provider_.Put("ann", costly.Text());
    provider_.Put("ann", Letter{.subject = "Behind it"}.Text());
    Pop3("now");
    EXPECT_TRUE(Within([&] { return provider_.IsEmpty("ann"); })) << costly.name;
  }

  static std::string FolderOf(const std::string& name) { return smtp::MakePublicStore() + "/.Spam filter." + name; }
  void Put(const std::string& name, const CostlyMail& costly) {
    const std::string path = text::Format("%s/new/%d.test", FolderOf(name), ++last_);
    std::ofstream(path) << costly.Text();
    fs::permissions(path, fs::perms(0666));
  }
  void Train(const CostlyMail& costly) {
    for (const char* name : {training_testing::kSpam, training_testing::kHam, training_testing::kBlock,
                             training_testing::kAllow, training_testing::kNewsletter}) {
      Put(name, costly);
    }
    training_testing::RunPass(training_testing::kStore);
    for (const char* name : {training_testing::kSpam, training_testing::kBlock, training_testing::kNewsletter}) {
      EXPECT_TRUE(testing_support::FilesIn(FolderOf(name) + "/new").empty()) << costly.name << " stays in " << name;
    }
  }

  void Command(const CostlyMail& costly) {
    testing_support::SmtpClient client(service().address());
    client.SendMail("ann@localhost", {kRobot}, costly.Text());
    Send({.from = "ann@localhost", .to = kRobot, .body = "PASSWORD: Xyzzy;\r\nHELP;\r\n"});
    WaitFor(": taken as a command", ++commands_);
  }

  void ScanFile(const CostlyMail& costly) const {
    const std::string file = folder() + "/costly.eml";
    sys::ReplaceFile(file, costly.Text());
    Run({"quillon-scan", file, "--to", "bob@localhost"});
  }

  testing_support::Dovecot provider_;
  int last_ = 1'000'000'000;
  size_t commands_ = 0;
};

}  // namespace

int main(int count, char** arguments) {
  std::vector<CostlyMail> mails = CostlyMails();
  std::erase_if(mails, [&](const auto& mail) { return count > 1 && !std::strstr(mail.name, arguments[1]); });
  Readers readers;
  for (const CostlyMail& mail : mails) readers.SendSpam(mail);
  bool is_met = true;
  for (const CostlyMail& mail : mails) is_met &= readers.Try(mail);
  is_met &= !readers.HasAnyEnded();
  is_met &= readers.SendDigests();
  is_met &= readers.SetAside();
  return is_met ? 0 : 1;
}
