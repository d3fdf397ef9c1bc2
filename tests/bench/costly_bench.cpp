// Somebody sends mails that cost far more than their size or end the program that reads them: one each second from one
// address, and then sixty at once. Meanwhile a good mail comes each second, each from a client that has sent none
// before. For each kind it prints how late the good ones came, and where the others ended. None may lie in an inbox as
// if the filters had let it pass.
//
//   costly_bench [WORD [SECONDS [many|relay]]]   only the kinds whose name holds the word; 15 seconds of single mails
//                                                unless told; "many": each bad mail comes from another address, too;
//                                                "relay": all mail comes through a server in front,
//                                                and the good mails' sender is known
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <thread>

#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/bench/costly_mails.h"

namespace {

using namespace std::chrono_literals;
using namespace suite_testing;
using testing_support::SmtpClient;
using Clock = std::chrono::steady_clock;

constexpr double kLatest = 2;  // seconds
constexpr int kCrowd = 60, kConnections = 12;
constexpr auto kTimeAfterwards = 30s;  // for the bad ones; those that still wait then are scanned apart
constexpr char kGood[] = "cy@localhost", kBad[] = "eve@localhost";

std::vector<CostlyMail> MakeKinds() {
  std::vector<CostlyMail> kinds = CostlyMails();
  kinds.push_back({.name = "a large returned mail",
                   .fields = "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n",
                   .body = "--b\r\n\r\ncasino\r\n--b\r\nContent-Type: message/delivery-status\r\n\r\n\r\n"
                           "--b\r\nContent-Type: message/rfc822\r\n\r\n\r\n" +
                           Fill("word and word\r\n", 20'000'000)});
  // A module of the tests knows these senders.
  kinds.push_back({"takes all processor time that it gets", "burn@example.com"});
  kinds.push_back({"ends the program", "abort@example.com"});
  return kinds;
}

std::string_view way;  // the last argument

std::string AddressOfGood(int number) {
  return way == "relay" ? "127.1.0.2" : text::Format("127.2.%d.2", number % 250);
}
std::string AddressOfBad(int number) {
  return way == "many" ? text::Format("127.1.%d.2", number % 250) : "127.1.0.2";
}

class GoodMail {
 public:
  explicit GoodMail(const Service& service) : service_(service) {}

  void Send() {
    const Letter letter = {.to = kGood, .subject = text::Format("Good %d.", ++last_)};
    sent_[last_] = Clock::now();
    SmtpClient(service_.address(), AddressOfGood(last_)).SendMail(letter.from, {letter.to}, letter.Text());
  }
  void Receive() {
    for (const std::string& mail : testing_support::TakeFiles(smtp::MailboxFolder(kGood) + "/new")) {
      const size_t at = mail.find("Good ");
      if (at == mail.npos) continue;
      const auto sent = sent_.find(std::atoi(mail.c_str() + at + 5));
      if (sent == sent_.end()) continue;
      delays_.push_back(std::chrono::duration<double>(Clock::now() - sent->second).count());
      sent_.erase(sent);
    }
  }
  // One each second.
  void GoOnFor(std::chrono::seconds time) {
    const auto end = Clock::now() + time;
    for (auto next = Clock::now(); Clock::now() < end; std::this_thread::sleep_for(5ms)) {
      if (Clock::now() >= next) Send(), next += 1s;
      Receive();
    }
  }
  // True when all came in time.
  bool Report(const char* moment) {
    for (const auto end = Clock::now() + 60s; !sent_.empty() && Clock::now() < end;) Receive();
    if (delays_.empty()) return std::printf("  %s: no good mail came\n", moment), false;
    const double latest = *std::ranges::max_element(delays_);
    std::printf("  %s: good mail came after %.2f s, at the latest %.2f s; missing: %zu\n", moment,
                testing_support::Median(delays_), latest, sent_.size());
    std::fflush(stdout);
    const bool is_met = latest <= kLatest && sent_.empty();
    delays_.clear();
    return is_met;
  }

 private:
  const Service& service_;
  int last_ = 0;
  std::map<int, Clock::time_point> sent_;
  std::vector<double> delays_;
};

void SendBad(const Service& service, const CostlyMail& kind, int count) {
  static std::atomic<int> connections = 0;
  SmtpClient client(service.address(), AddressOfBad(++connections));
  for (int i = 0; i < count; ++i) client.SendMail(kind.sender, {kBad}, kind.Text());
}

// True when none is where it could be taken for a good one.
bool ReportBad() {
  const std::string folder = smtp::MailboxFolder(kBad);
  const std::vector<std::string> inbox = testing_support::FilesIn(folder + "/new");
  const size_t caught = size_t(std::ranges::count_if(inbox, IsTagged));
  std::printf("  the others: %zu in the junk folder, %zu tagged, %zu as clean\n",
              testing_support::FilesIn(folder + "/.Junk/new").size(), caught, inbox.size() - caught);
  std::fflush(stdout);
  return inbox.size() == caught;
}

bool Run(const CostlyMail& kind, std::chrono::seconds time) {
  std::printf("%s\n", kind.name);
  ServedSuite suite;
  std::filesystem::create_symlink(ANSWERING_MODULE, suite.folder() + "/answering_module.so");
  SuiteDriver::Key(u"Engines\\Inbound").SetText(u"answering", u"20;answering_module.dll");
  suite.Configure(u"UPDATE edt SET spamscore = 1, surbl = 0");
  const std::string words = suite.folder() + "/words";
  sys::ReplaceFile(words, "casino\n");
  SuiteDriver::Run({"quillon-keywords", "body", words});
  suite.Start();
  suite.Deliver({.to = kGood, .client = AddressOfGood(0)});
  GoodMail good(suite.service());
  {
    const std::jthread sender([&](const std::stop_token& end) {
      for (auto next = Clock::now(); !end.stop_requested(); std::this_thread::sleep_until(next += 1s)) {
        SendBad(suite.service(), kind, 1);
      }
    });
    good.GoOnFor(time);
  }
  bool is_met = good.Report("one each second");
  {
    std::vector<std::jthread> senders;
    for (int i = 0; i < kConnections; ++i) {
      senders.emplace_back([&] { SendBad(suite.service(), kind, kCrowd / kConnections); });
    }
    good.GoOnFor(kTimeAfterwards);
  }
  is_met &= good.Report("sixty at once");
  return ReportBad() && is_met;
}

}  // namespace

int main(int count, char** arguments) {
  const std::chrono::seconds time(count > 2 ? std::atoi(arguments[2]) : 15);
  way = count > 3 ? arguments[3] : "";
  bool is_met = true;
  for (const CostlyMail& kind : MakeKinds()) {
    if (count < 2 || std::strstr(kind.name, arguments[1])) is_met &= Run(kind, time);
  }
  return is_met ? 0 : 1;
}
