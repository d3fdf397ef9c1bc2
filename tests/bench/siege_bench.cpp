// Strangers attack ./quillon serve with all filters on, each in another way, while others send good mail. For each
// attack it prints how much of that was refused, how late the rest came, and what the service has used.
//
//   siege_bench [WORD [SECONDS]]   only the attacks whose name holds the word; 40 seconds each unless told
//
// It works in a network of its own, so it has to be started by root, or where users may make namespaces.
#include <gtest/gtest.h>
#include <sched.h>

#include <cstdio>
#include <filesystem>
#include <thread>

#include "platform/smtp/mailbox.h"
#include "platform/system/machine.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/bench/costly_mails.h"
#include "tests/whole_suite.h"

namespace {

using namespace std::chrono_literals;
using namespace suite_testing;
using testing_support::SmtpClient;
using Clock = std::chrono::steady_clock;

// All addresses of these networks are this machine's own.
void EnterOwnNetwork() {
  if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) {
    throw std::system_error(errno, std::generic_category(), "no network of its own");
  }
  const char* const command =
      "ip link set lo up && ip -6 route add local 2001:db8::/32 dev lo && ip route add local 10.0.0.0/8 dev lo";
  if (std::system(command) != 0) throw std::runtime_error(command);
}

// Good mail for cy, from own users and, each time from another address, from others. With a mail server behind it is
// for somebody else each time.
class GoodClients {
 public:
  GoodClients(std::string server, const testing_support::MailServer* behind)
      : server_(std::move(server)), behind_(behind) {}

  void Send() {
    const int number = ++last_;
    const std::string address = number % 2 ? "127.0.0.1" : text::Format("10.9.%d.%d", number / 200, number % 200 + 1);
    const std::string to = behind_ ? text::Format("cy%d@localhost", number) : "cy@localhost";
    const Letter letter = {.to = to, .subject = text::Format("Good %d.", number)};
    std::string answer = "no connection";
    const auto start = Clock::now();
    {
      const std::lock_guard hold(lock_);
      waiting_[number] = Clock::now();
    }
    try {
      SmtpClient client(server_, address);
      answer = client.greeting();
      if (answer.starts_with("220")) answer = client.SendMail(letter.from, {letter.to}, letter.Text());
    } catch (const std::system_error&) {
    }
    const std::lock_guard hold(lock_);
    answer_times_.push_back(std::chrono::duration<double>(Clock::now() - start).count());
    if (answer.starts_with("250")) return;
    ++refused_;
    last_refusal_ = answer;
    waiting_.erase(number);
  }
  void Receive() {
    std::vector<std::string> mails = testing_support::TakeFiles(smtp::MailboxFolder("cy@localhost") + "/new");
    if (behind_) {
      for (const testing_support::TakenMail& mail : behind_->mails()) mails.push_back(mail.text);
    }
    const std::lock_guard hold(lock_);
    for (const std::string& mail : mails) {
      const size_t at = mail.find("Good ");
      const auto sent = at == mail.npos ? waiting_.end() : waiting_.find(std::atoi(mail.c_str() + at + 5));
      if (sent == waiting_.end()) continue;
      delays_.push_back(std::chrono::duration<double>(Clock::now() - sent->second).count());
      waiting_.erase(sent);
    }
  }
  bool is_waiting() {
    const std::lock_guard hold(lock_);
    return !waiting_.empty();
  }
  void Report() {
    std::printf("  good mail: %d, refused %d %s\n", int(last_), int(refused_), last_refusal_.c_str());
    std::printf("  answered after %.1f s, at the latest %.1f s\n", testing_support::Median(answer_times_),
                *std::ranges::max_element(answer_times_));
    if (delays_.empty()) return;
    std::printf("  came after %.1f s, at the latest %.1f s; still missing: %zu\n", testing_support::Median(delays_),
                *std::ranges::max_element(delays_), waiting_.size());
  }

 private:
  const std::string server_;
  const testing_support::MailServer* const behind_;
  std::atomic<int> last_ = 0, refused_ = 0;
  std::string last_refusal_;
  std::mutex lock_;
  std::map<int, Clock::time_point> waiting_;
  std::vector<double> answer_times_, delays_;  // in seconds
};

struct Siege {
  const std::string port;
  testing_support::MailServer& behind;
  std::stop_token end;
  std::atomic<size_t> taken = 0, refused = 0;

  std::unique_ptr<SmtpClient> Connect(const std::string& from) const {
    const char* const host = from.find(':') == from.npos ? "127.0.0.1:" : "[::1]:";
    return std::make_unique<SmtpClient>(host + port, from);
  }
  // Sends mail as fast as it is taken.
  void Flood(const std::string& from, const std::vector<std::string>& recipients, const std::string& text) {
    while (!end.stop_requested()) {
      try {
        const std::unique_ptr<SmtpClient> client = Connect(from);
        std::string answer = client->greeting();
        while (!end.stop_requested() && !answer.empty() && !answer.starts_with("421")) {
          answer = client->SendMail("eve@spam.example", recipients, text);
          ++(answer.starts_with("250") ? taken : refused);
          if (!answer.starts_with("250")) client->Ask("RSET");
        }
      } catch (const std::system_error&) {
      }
      std::this_thread::sleep_for(10ms);
    }
  }
  // Holds a connection, and renews it before it counts as slow.
  void Occupy(const std::vector<std::string>& addresses) {
    std::vector<std::unique_ptr<SmtpClient>> held(addresses.size());
    while (!end.stop_requested()) {
      const auto next = Clock::now() + 9s;
      for (size_t i = 0; i < held.size() && !end.stop_requested(); ++i) {
        held[i].reset();
        try {
          held[i] = Connect(addresses[i]);
        } catch (const std::system_error&) {
        }
        ++(held[i] && held[i]->greeting().starts_with("220") ? taken : refused);
      }
      while (Clock::now() < next && !end.stop_requested()) std::this_thread::sleep_for(10ms);
    }
  }
  // Begins texts that never end, each at 12,000 bytes a second.
  void Trickle(const std::vector<std::string>& addresses) {
    std::vector<std::unique_ptr<SmtpClient>> clients(addresses.size());
    const std::string piece(3'000, 'x');
    while (!end.stop_requested()) {
      const auto next = Clock::now() + 250ms;
      for (size_t i = 0; i < clients.size() && !end.stop_requested(); ++i) {
        try {
          if (clients[i] && clients[i]->Write(piece)) continue;
          clients[i] = Connect(addresses[i]);
          for (const char* command : {"HELO x", "MAIL FROM:<>", "RCPT TO:<bob@localhost>"}) clients[i]->Ask(command);
          ++(clients[i]->Ask("DATA").starts_with("354") ? taken : refused);
        } catch (const std::system_error&) {
          clients[i].reset();
        }
      }
      std::this_thread::sleep_until(next);
    }
  }
  // Asks for a name that the mail server behind refuses after some seconds.
  void Guess(const std::string& from, const std::string& name) {
    const std::unique_ptr<SmtpClient> client = Connect(from);
    client->Ask("EHLO x");
    client->Ask("MAIL FROM:<eve@spam.example>");
    ++(client->Ask("RCPT TO:<no" + name + "@localhost>").starts_with("250") ? taken : refused);
  }
  // Says what costs nothing, thousands of times on end.
  void Chat(const std::string& from) {
    constexpr int kCommands = 5'000;
    std::string commands;
    for (int i = 0; i < kCommands; ++i) commands += "EHLO x\r\n";
    const std::unique_ptr<SmtpClient> client = Connect(from);
    while (!end.stop_requested() && client->Write(commands)) {
      for (int i = 0; i < kCommands; ++i) client->ReadAnswer();
      taken += kCommands;
    }
  }
};

std::vector<std::string> Names(int count, const std::string& domain) {
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back(text::Format("name%d@%s", i, domain));
  return names;
}

std::string SpamWithCc(int count) {
  std::string cc = "undisclosed@example.com";
  for (const std::string& name : Names(count, "example.com")) cc += ",\r\n " + name;
  return Letter{.from = "eve@spam.example", .fields = "Cc: " + cc + "\r\n"}.Text();
}

// One name in so many spellings.
std::vector<std::string> Spellings(size_t count) {
  std::vector<std::string> names;
  for (size_t i = 0; i < count; ++i) {
    std::string name = "cy@localhost";
    for (size_t at = 0, bits = i; bits > 0; ++at, bits >>= 1) {
      if (bits % 2 && name[at] != '@') name[at] = char(name[at] - 'a' + 'A');
    }
    names.push_back(name);
  }
  return names;
}

std::vector<std::string> SlowTexts() {
  std::vector<std::string> texts;
  for (const CostlyMail& mail : CostlyMails()) {
    if (mail.body.size() < 5'000'000) texts.push_back(mail.Text());
  }
  return texts;
}

using Threads = std::vector<std::jthread>;

// Of so many attackers, each on a few threads, since one alone could not keep up.
using Attackers = void (Siege::*)(const std::vector<std::string>& addresses);
void AttackFrom(Siege* siege, Threads* threads, Attackers attack, int count, const char* pattern) {
  constexpr int kThreads = 10;
  for (int i = 0; i < kThreads; ++i) {
    std::vector<std::string> addresses;
    for (int j = i; j < count; j += kThreads) addresses.push_back(text::Format(pattern, j / 250, j % 250 + 1));
    threads->emplace_back([=] { (siege->*attack)(addresses); });
  }
}

struct Attack {
  const char* name;
  void (*begin)(Siege* siege, Threads* threads);
  const char16_t* setting = nullptr;
  bool has_mail_server = false;  // behind, which lets whoever names an unknown recipient wait for five seconds
};
const Attack kAttacks[] = {
    {"peace", [](Siege*, Threads*) {}},
    {"flood: one address, ten connections, 200 names in Cc",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 10; ++i)
         threads->emplace_back([=] { siege->Flood("10.1.1.1", {"bob@localhost"}, SpamWithCc(200)); });
     }},
    {"weight: one address, fifty connections, 25 MB of parts a mail",
     [](Siege* siege, Threads* threads) {
       std::string text = Letter{.fields = "Content-Type: multipart/mixed; boundary=b\r\n", .body = ""}.Text();
       while (text.size() < 25'000'000) text += "--b\r\n\r\nsome words\r\n";
       for (int i = 0; i < 50; ++i) threads->emplace_back([=] { siege->Flood("10.5.1.1", {"bob@localhost"}, text); });
     }},
    {"army: 500 addresses, each hands in mail as fast as it is taken",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 500; ++i) {
         threads->emplace_back([=] {
           siege->Flood(text::Format("10.6.%d.%d", i / 250, i % 250 + 1), {"bob@localhost"}, SpamWithCc(200));
         });
       }
     }},
    {"slow: 200 addresses, each hands in mail that takes long to scan",
     [](Siege* siege, Threads* threads) {
       static const std::vector<std::string> texts = SlowTexts();
       for (size_t i = 0; i < 200; ++i) {
         threads->emplace_back(
             [=] { siege->Flood(text::Format("10.16.1.%d", int(i + 1)), {"bob@localhost"}, texts[i % texts.size()]); });
       }
     }},
    {"networks: 1,100 connections from one IPv6 /48",
     [](Siege* siege, Threads* threads) { AttackFrom(siege, threads, &Siege::Occupy, 1100, "2001:db8:1:%d%03d::1"); }},
    {"crowd: 1,500 connections from as many IPv4 addresses",
     [](Siege* siege, Threads* threads) { AttackFrom(siege, threads, &Siege::Occupy, 1500, "10.2.%d.%d"); }},
    {"texts: 1,500 addresses, an endless text from each",
     [](Siege* siege, Threads* threads) { AttackFrom(siege, threads, &Siege::Trickle, 1500, "10.7.%d.%d"); }},
    {"chatter: 120 addresses, cheap commands on end",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 120; ++i) threads->emplace_back([=] { siege->Chat(text::Format("10.8.1.%d", i + 1)); });
     }},
    {"unknown: 20 addresses, 1,000 unknown recipients a mail",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 20; ++i)
         threads->emplace_back(
             [=] { siege->Flood(text::Format("10.3.1.%d", i + 1), Names(1000, "localhost"), SpamWithCc(0)); });
     },
     u"UPDATE recipcheck SET enabled = 0"},
    {"guesses: one address, ten connections, 10,000 names",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 10; ++i) {
         threads->emplace_back([=] {
           const auto start = Clock::now();
           const std::unique_ptr<SmtpClient> client = siege->Connect("10.4.1.1");
           client->Ask("EHLO x");
           client->Ask("MAIL FROM:<eve@spam.example>");
           std::map<std::string, int> answers;
           for (int name = 0; name < 1000 && !siege->end.stop_requested(); ++name) {
             const std::string answer = client->Ask(text::Format("RCPT TO:<g%d.%d@localhost>", i, name)).substr(0, 3);
             ++answers[answer];
             ++(answer == "250" ? siege->taken : siege->refused);
           }
           if (i > 0) return;
           std::printf("  a thousand names took %.1f s:", std::chrono::duration<double>(Clock::now() - start).count());
           for (const auto& [answer, count] : answers) std::printf(" %d times %s", count, answer.c_str());
           std::puts("");
         });
       }
     }},
    {"questions: 300 addresses guess names that a mail server behind has to refuse",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 300; ++i) {
         threads->emplace_back([=] {
           const std::unique_ptr<SmtpClient> client = siege->Connect(text::Format("10.7.%d.%d", i / 250, i % 250 + 1));
           client->Ask("EHLO x");
           for (int name = 0; !siege->end.stop_requested(); ++name) {
             client->Ask("MAIL FROM:<eve@spam.example>");
             const std::string answer = client->Ask(text::Format("RCPT TO:<no%d.%d@localhost>", i, name));
             ++(answer.starts_with("250") ? siege->taken : siege->refused);
             client->Ask("RSET");
           }
         });
       }
     },
     nullptr, true},
    {"tarpit: three guesses a second, each from a new address",
     [](Siege* siege, Threads* threads) {
       threads->emplace_back([=] {
         Threads guesses;
         for (int i = 0; !siege->end.stop_requested(); ++i) {
           const std::string address = text::Format("10.10.%d.%d", i / 250, i % 250 + 1);
           guesses.emplace_back([=] { siege->Guess(address, std::to_string(i)); });
           std::this_thread::sleep_for(333ms);
         }
       });
     },
     nullptr, true},
    {"provider: 55 wrong names from one address, and then good mail, which must be taken",
     [](Siege* siege, Threads* threads) {
       threads->emplace_back([=] {
         for (int i = 0; i < 55; ++i) {
           const auto client = siege->Connect("10.14.1.1");
           for (const char* command : {"EHLO x", "MAIL FROM:<ann@provider.example>"}) client->Ask(command);
           client->Ask(text::Format("RCPT TO:<left%d@localhost>", i));
         }
         Threads customers;
         for (int i = 0; !siege->end.stop_requested(); ++i) {
           customers.emplace_back([=] {
             const Letter letter = {.to = text::Format("cy%d.provider@localhost", i)};
             const auto answer = siege->Connect("10.14.1.1")->SendMail(letter.from, {letter.to}, letter.Text());
             ++(answer.starts_with("250") ? siege->taken : siege->refused);
           });
           std::this_thread::sleep_for(500ms);
         }
       });
     },
     u"INSERT INTO ipallow (ip, mask) VALUES ('10.14.1.1', '255.255.255.255')", true},
    {"silence: the mail server behind answers no RCPT for twenty seconds",
     [](Siege* siege, Threads* threads) {
       siege->behind.Set("RCPT TO:<cy", testing_support::MailServer::kSilence);
       threads->emplace_back([=] {
         for (const auto end = Clock::now() + 20s; Clock::now() < end && !siege->end.stop_requested();)
           std::this_thread::sleep_for(100ms);
         siege->behind.Set("RCPT TO:<cy", "250 OK");
         siege->behind.HangUp();
       });
     },
     nullptr, true},
    {"places: 20 addresses, 49 connections each, all ask a mail server behind that is slow",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 980; ++i) {
         threads->emplace_back([=] {
           const std::string address = text::Format("10.11.1.%d", i % 20 + 1);
           for (int name = 0; !siege->end.stop_requested(); ++name) {
             try {
               siege->Guess(address, text::Format("%d.%d", i, name));
             } catch (const std::system_error&) {
             }
           }
         });
       }
     },
     nullptr, true},
    {"spellings: 20 addresses, mail to 1,000 spellings of one name, with greylisting",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 20; ++i)
         threads->emplace_back(
             [=] { siege->Flood(text::Format("10.12.1.%d", i + 1), Spellings(1000), SpamWithCc(0)); });
     },
     u"UPDATE edt SET greylist = 1"},
    {"names: 20 addresses, mail to 1,000 names, with greylisting",
     [](Siege* siege, Threads* threads) {
       for (int i = 0; i < 20; ++i)
         threads->emplace_back(
             [=] { siege->Flood(text::Format("10.13.1.%d", i + 1), Names(1000, "localhost"), SpamWithCc(0)); });
     },
     u"UPDATE edt SET greylist = 1", true},
};

void Run(const Attack& attack, int seconds) {
  std::printf("%s\n", attack.name);
  std::fflush(stdout);
  WholeSuite suite;
  suite.Configure(u"UPDATE edt SET greylist = 0");
  suite.Configure(u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('10.9.0.0/16', 0), ('127.0.0.1', 0)");
  if (attack.setting) suite.Configure(attack.setting);
  if (attack.has_mail_server) suite.Configure(u"UPDATE recipcheck SET enabled = 0");  // that server knows more names
  Service::Set(u"Listen", u"[::]:0");
  Service::Set(u"RelayNetworks", u"127.0.0.1");
  testing_support::MailServer behind;
  behind.Set("RCPT TO:<no", "550 5.1.1 No such user", 5s);
  behind.Set("RCPT TO:<left", "550 5.1.1 No such user");
  if (attack.has_mail_server) Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(behind.address()));
  suite.Start();
  suite.WaitForServices();
  const std::string address = suite.service().address(), port = address.substr(address.rfind(':') + 1);
  GoodClients good("127.0.0.1:" + port, attack.has_mail_server ? &behind : nullptr);
  good.Send();
  while (good.is_waiting()) good.Receive();

  std::stop_source end;
  size_t most_threads = 0;
  const std::filesystem::path threads = text::Format("/proc/%d/task", suite.service().id());
  Siege siege{.port = port, .behind = behind, .end = end.get_token()};
  {
    Threads attackers, senders;
    attack.begin(&siege, &attackers);
    for (const auto last = Clock::now() + 1s * seconds; Clock::now() < last;) {
      const auto next = Clock::now() + 500ms;
      most_threads = std::max<size_t>(most_threads, std::distance(std::filesystem::directory_iterator(threads), {}));
      senders.emplace_back([&] { good.Send(); });
      while (Clock::now() < next) good.Receive(), std::this_thread::sleep_for(10ms);
    }
    end.request_stop();
  }
  for (const auto last = Clock::now() + 60s; good.is_waiting() && Clock::now() < last;) good.Receive();
  good.Report();
  std::printf("  the attackers: %zu taken, %zu refused\n", size_t(siege.taken), size_t(siege.refused));
  std::printf("  the service: %ld MB of memory, %zu threads, %zu KB of lines\n",
              testing_support::PeakMemory(suite.service().id()) / 1024, most_threads,
              suite.service().Output().size() / 1024);
  suite.Stop();
}

}  // namespace

int main(int count, char** arguments) {
  EnterOwnNetwork();
  sys::RaiseFileLimit();
  for (const auto& attack : kAttacks) {
    if (count > 1 && !std::strstr(attack.name, arguments[1])) continue;
    Run(attack, count > 2 ? std::atoi(arguments[2]) : 40);
  }
}
