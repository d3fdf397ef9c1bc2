// How fast a relay gets a newsletter when it takes only so many connections, or so many mails a minute, and how long a
// colleague's mails wait meanwhile. "Best" is the least time that its limits leave. Nothing may come back.
//
//   relay_bench [MAILS [SPEED [CASE]]]
//
// All clocks run SPEED times faster: at 10 the service has a tenth of the time for its own work. Some cases take hours,
// and are left out at less than 10. Postfix has a clock of its own, so it is asked only at 1, by root, and where it is
// installed.
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <fstream>
#include <functional>
#include <list>
#include <thread>

#include "platform/smtp/service.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/threads.h"
#include "platform/system/uptime.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/loopback.h"
#include "platform/testing/server_process.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"

namespace {

using testing_support::LineSocket;

constexpr DWORD kMinute = 60'000;
constexpr DWORD kHour = 60 * kMinute;
constexpr char kPostfix[] = "/usr/sbin/postfix";

class FastClock final : public sys::Clock {
 public:
  // The clock is installed by address, so it has to outlive whatever still asks for the time; main
  // keeps it until its end.
  explicit FastClock(int speed) : speed_(speed) { sys::SetClock(this); }
  // A FileTime counts steps of 100 nanoseconds, 10,000 to the millisecond.
  text::FileTime Now() override { return start_ + Milliseconds() * 10'000; }
  ULONGLONG Milliseconds() override {
    const auto passed = std::chrono::steady_clock::now().time_since_epoch();
    // Multiplied before it is cut to milliseconds, so that fractions count: at speed 10 a real
    // 0.25 ms gives 2 ms, not 0.
    return std::chrono::duration_cast<std::chrono::milliseconds>(passed * speed_).count();
  }
  void Sleep(DWORD milliseconds) override {
    // The product needs 64 bits: the two hours of MeasureDisk are 7,200,000 ms, and a thousand
    // times that does not fit a DWORD. At speed 10 a sleep of 50 ms really takes 5,000
    // microseconds.
    std::this_thread::sleep_for(std::chrono::microseconds(milliseconds * 1000ull / speed_));
  }

 private:
  const int speed_;
  const text::FileTime start_ = sys::FileTimeOf(1'800'000'000, 0);
};

// How a Relay behaves. The defaults are so high, or zero, that a case names only what it
// restricts. Of one_of, greylisting and the limit by period, Objects applies the first that is
// set, so a case can use only one of them.
struct Limits {
  const char* name;
  size_t connections = 1000;  // at a time
  size_t mails = 1'000'000;   // in a period from the first one on
  DWORD period = kMinute;
  bool slides = false;           // it begins anew with each mail
  // Compared with the first four characters of a line; "." stands for the end of the text, where
  // Talk asks separately.
  const char* command = "MAIL";  // at which it objects to more
  // When this is empty, the relay hangs up without an answer.
  const char* refusal = "450 4.7.1 Too much mail";
  DWORD time = 0;               // milliseconds that it takes for a mail
  // Counted from the start of the relay, while greylisting is counted for each recipient from the
  // first try.
  DWORD trouble = 0;            // for so long it objects to all
  DWORD greylisting = 0;        // for so long it objects to each mail
  bool counts_refused = false;  // mails, too
  size_t one_of = 0;            // at each of these it objects to a single one
  DWORD greeting_time = 0;
  size_t recipients = 1000;  // of a mail; with the next one it hangs up
  DWORD recipient_time = 0;
  size_t newsletter = 0;      // in place of MAILS
  DWORD ordinary_period = 0;  // of the colleague's mails
};

// The cases with 1, 3 and 10 connections take 100, 300 and 1000 ms for a mail, so their best time
// is the same, 50 s for 500 mails, and differences between them come from the service.
const Limits kCases[] = {
    {.name = "no limit", .time = 100},
    {.name = "1 connection", .connections = 1, .time = 100},
    {.name = "3 connections", .connections = 3, .time = 300},
    {.name = "10 connections", .connections = 10, .time = 1000},
    {.name = "3 texts at a time", .connections = 3, .command = ".", .refusal = "432 4.3.2 Too many", .time = 300},
    {.name = "30 mails a minute", .mails = 30},
    {.name = "10 mails a minute", .mails = 10},
    {.name = "10 recipients a minute", .mails = 10, .command = "RCPT", .refusal = "450 4.7.1 Too many recipients"},
    {.name = "10 a minute, said at the end",
     .mails = 10,
     .command = ".",
     .refusal = "451 4.7.0 Slow down",
     .time = 100},
    {.name = "60 tries a minute", .mails = 60, .counts_refused = true},
    {.name = "421 to every fifth mail", .refusal = "421 4.3.2 Enough for now", .time = 100, .one_of = 5},
    {.name = "hangs up on every tenth text", .command = ".", .refusal = "", .time = 100, .one_of = 10},
    {.name = "greylisting for 5 minutes",
     .command = "RCPT",
     .refusal = "451 4.7.1 Try later",
     .greylisting = 5 * kMinute},
    {.name = "5 hours of 451", .refusal = "451 4.7.1 Try later", .time = 100, .trouble = 5 * kHour},
    {.name = "refuses every fifth login",
     .command = "AUTH",
     .refusal = "535 5.7.8 Wrong",
     .time = 100,
     .one_of = 5,
     .newsletter = 200},
    {.name = "100 tries an hour",
     .mails = 100,
     .period = kHour,
     .slides = true,
     .counts_refused = true,
     .newsletter = 300,
     .ordinary_period = kHour / 2},
    {.name = "200 mails an hour", .mails = 200, .period = kHour, .newsletter = 1500},
};
// The trouble outlasts the six minutes of CountQuestions, so every RCPT in that time is refused
// and the refusals are the number of questions.
const Limits kPutsOff = {.name = "puts one mail off",
                         .command = "RCPT",
                         .refusal = "450 4.7.1 Try later",
                         .trouble = kHour,
                         .greeting_time = 1500};
const Limits kFewRecipients = {.name = "421 at the 31st recipient", .recipients = 30, .recipient_time = 1100};

// An SMTP server on loopback that enforces one set of Limits. One thread accepts, and each
// connection gets a thread that runs Talk; they share the atomic counters and, under lock_, the
// state that Objects keeps.
class Relay {
 public:
  explicit Relay(const Limits& limits) : limits_(limits) {
    // The port is known and listening before the thread starts, so address() is right as soon as
    // the constructor returns.
    port_ = testing_support::ListenOnLoopback(listener_.descriptor());
    thread_.emplace([this] { Run(); });
  }
  ~Relay() {
    ends_.Set();
    thread_->Join();
  }
  std::string address() const {
    // The login is in the address only where AUTH is to be refused.
    const bool wants_login = std::string_view(limits_.command) == "AUTH";
    return (wants_login ? "ann:secret@127.0.0.1:" : "127.0.0.1:") + std::to_string(port_);
  }
  size_t refusals() const { return refusals_; }
  size_t recipients() const { return recipients_; }  // that have got a mail

 private:
  void Run() {
    std::list<sys::Thread> conversations;
    // The event comes first in the list, so index 0 means the end, even when a client is waiting
    // as well.
    while (sys::WaitForAny({&ends_, &listener_}) != 0) {
      // Threads that have finished are dropped here, without waiting for the others; otherwise the
      // list would grow with every connection.
      std::erase_if(conversations, [](sys::Thread& each) { return sys::WaitFor(each, 0); });
      // The capture is evaluated in this thread, so the connection is accepted before the loop
      // waits again. Accepted inside the new thread, it could still be pending and be counted a
      // second time.
      conversations.emplace_back([this, descriptor = accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC)] {
        LineSocket client(descriptor);
        Talk(client);
        // Talk raises the count on entry, even for a client that it turns away, so it is lowered
        // here whichever way Talk returns.
        --open_;
      });
    }
  }

  void Talk(LineSocket& client) {
    // With "." as the command, a lowered connection limit applies to texts being taken at the same
    // time, and any number may connect. The default of 1000 means that no such limit is set.
    const bool limits_texts = *limits_.command == '.' && limits_.connections < 1000;
    // The count includes this connection: with a limit of 1 the first makes it 1 and stays, a
    // second makes it 2 and gets the 421.
    if (++open_ > limits_.connections && !limits_texts) {
      ++refusals_;
      client.Write("421 4.7.0 Too many connections\r\n");
      return;
    }
    sys::Sleep(limits_.greeting_time);
    client.Write("220 relay\r\n");
    std::string recipient;
    size_t recipients = 0;
    while (const auto line = client.ReadLine(&ends_)) {
      const std::string command = line->substr(0, 4);
      if (command == "QUIT") return void(client.Write("221 Bye\r\n"));
      if (command == "RCPT") {
        recipient = *line;
        sys::Sleep(limits_.recipient_time);
        // With a limit of 30 the 31st RCPT ends the conversation. This answer is not among the
        // refusals.
        if (++recipients > limits_.recipients) return void(client.Write("421 4.7.0 Too many recipients\r\n"));
      }
      // Objects changes its counts when asked, so it must be asked only for the command that the
      // limit is about.
      bool is_refused = command == limits_.command && Objects(recipient);
      if (command == "AUTH" && !is_refused) {
        client.Write("334 \r\n");
        // The client's answer to the empty challenge is read and dropped: any password will do
        // unless the login is refused by the count.
        client.ReadLine(&ends_);
      }
      if (command == "DATA" && !is_refused) {
        client.Write("354 Go on\r\n");
        while (const auto text = client.ReadLine(&ends_)) {
          if (*text == ".") break;
        }
        // The count goes up even for a text that is refused, and comes down again below in both
        // cases. With a limit of 3, a fourth text at the same time makes it 4 and is refused at
        // once, without the time that a mail takes.
        const bool is_too_much = limits_texts && ++texts_ > limits_.connections;
        if (!is_too_much) sys::Sleep(limits_.time);
        if (limits_texts) --texts_;
        is_refused = is_too_much || (*limits_.command == '.' && !limits_texts && Objects(recipient));
        // Set back to 0, because the next mail on the same connection has its own limit of
        // recipients.
        if (!is_refused) recipients_ += std::exchange(recipients, 0);
      }
      refusals_ += is_refused;
      // Already counted as a refusal, though the client sees only a closed connection.
      if (is_refused && !*limits_.refusal) return;
      const char* const answer = command == "EHLO"   ? "250-relay\r\n250 AUTH PLAIN"
                                 : command == "AUTH" ? "235 OK"
                                                     : "250 OK";
      client.Write((is_refused ? limits_.refusal : answer) + std::string("\r\n"));
    }
  }

  // Whether the relay refuses now. Each call counts as one try, and conversations call it from
  // several threads, hence the lock. Trouble goes before everything else, and tries made during it
  // leave no trace in the other counts.
  bool Objects(const std::string& recipient) {
    const std::lock_guard hold(lock_);
    const ULONGLONG now = sys::Uptime();
    if (now - start_ < limits_.trouble) return true;
    // Refused tries count as well: with 5 the fifth is refused, and a repetition right after it is
    // the sixth and passes.
    if (limits_.one_of > 0) return ++taken_ % limits_.one_of == 0;
    // emplace keeps the time of the first try, so later tries do not prolong the wait. The key is
    // the whole RCPT line.
    if (limits_.greylisting > 0) return now - seen_.emplace(recipient, now).first->second < limits_.greylisting;
    // A fixed period starts with its first mail and is emptied as a whole: of 30 mails from second
    // 0 on, all are forgotten at second 60. With slides each entry leaves only when it is itself a
    // period old.
    const auto is_over = [&](ULONGLONG begun) { return now - begun >= limits_.period; };
    while (!period_.empty() && is_over(period_.front())) limits_.slides ? period_.pop_front() : period_.clear();
    const bool is_too_much = period_.size() >= limits_.mails;
    // Where refused tries count in a sliding period, they keep it full: a client that goes on
    // trying more than 100 times an hour stays shut out.
    if (limits_.counts_refused || !is_too_much) period_.push_back(now);
    return is_too_much;
  }

  const Limits limits_;
  const ULONGLONG start_ = sys::Uptime();
  std::atomic<size_t> open_ = 0, texts_ = 0, refusals_ = 0, recipients_ = 0;
  std::mutex lock_;               // guards the next three
  std::deque<ULONGLONG> period_;  // when it has got what counts
  size_t taken_ = 0;
  std::map<std::string, ULONGLONG> seen_;
  WORD port_ = 0;
  LineSocket listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  sys::Event ends_{true};
  std::optional<sys::Thread> thread_;
};

// A Postfix of its own, which throws away all that it has taken.
class Postfix {
 public:
  explicit Postfix(const std::string& limits) {
    // By default Postfix exempts the clients in mynetworks from its limits, and loopback is among
    // them, so the list of exceptions is emptied. The log goes to standard output, where
    // refusals() finds it. The setting under test comes last.
    server_.Write("main.cf", text::Format("compatibility_level = 3.6\n"
                                          "queue_directory = %s/queue\ndata_directory = %s/data\n"
                                          "inet_interfaces = 127.0.0.1\ninet_protocols = ipv4\n"
                                          "mynetworks = 127.0.0.0/8\nsmtpd_client_event_limit_exceptions =\n"
                                          "default_transport = discard:\nlocal_transport = discard:\n"
                                          "alias_maps =\nlocal_recipient_maps =\nmaillog_file = /dev/stdout\n%s",
                                          server_.folder(), server_.folder(), limits));
    std::string services = text::Format("127.0.0.1:%u inet n - n - - smtpd\n", server_.port());
    for (const char* line :
         {"cleanup unix n - n - 0 cleanup", "qmgr unix n - n 300 1 qmgr", "rewrite unix - - n - - trivial-rewrite",
          "bounce unix - - n - 0 bounce", "defer unix - - n - 0 bounce", "trace unix - - n - 0 bounce",
          "anvil unix - - n - 1 anvil", "discard unix - - n - - discard", "proxymap unix - - n - - proxymap",
          "postlog unix-dgram n - n - 1 postlogd", "tlsmgr unix - - n 1000? 1 tlsmgr"})
      services.append(line).append("\n");
    server_.Write("master.cf", services);
    // The empty files bring their folders into being.
    server_.Write("data/x", "");
    server_.Write("queue/x", "");
    // Postfix wants its data directory to belong to its own user.
    server_.Run({"/bin/chown", "-R", "postfix", server_.folder() + "/data"});
    server_.Run({"/bin/chmod", "a+rx", server_.folder()});
    server_.Start({kPostfix, "-c", server_.folder(), "start-fg"});
  }
  ~Postfix() { server_.Run({kPostfix, "-c", server_.folder(), "stop"}); }  // its first process leaves the others
  std::string address() const { return server_.address(); }
  size_t refusals() const {
    const std::string output = server_.Output();
    size_t count = 0;
    for (size_t at = 0; (at = output.find(" limit exceeded: ", at)) != output.npos; ++at) ++count;
    return count;
  }

 private:
  testing_support::ServerProcess server_{"", SIGTERM};
};

// The journal of a service that has a newsletter, and now and then a colleague's mail.
class Office {
 public:
  // Port 0 lets the system choose a free one. Addresses ending in @here are local, all others go
  // to the relay.
  explicit Office(const std::string& relay) {
    const smtp::ServiceSettings settings = {.listen = "127.0.0.1:0", .next_hop = "smtp://" + relay};
    service_.emplace(settings, smtp::EventHandlers(),
                     smtp::Callbacks{.is_local = [](std::string_view address) { return address.ends_with("@here"); },
                                     .journal = [this](std::string_view line) { Note(line); }});
  }

  void Send(const std::string& sender, const std::vector<std::string>& recipients) {
    testing_support::SmtpClient(service_->address()).SendMail(sender, recipients, "Subject: x\r\n\r\ntext\r\n");
  }
  void SendOrdinaryMail() {
    // Entries are never removed, so the size gives a new number each time. Note only changes
    // values, so the size can be read without the lock.
    const std::string recipient = std::to_string(sent_.size()) + "@ordinary";
    {
      const std::lock_guard hold(lock_);
      // Entered before the mail is sent: a delivery reported sooner would find no entry and count
      // as part of the newsletter.
      sent_[recipient] = sys::Uptime();
    }
    Send("colleague@here", {recipient});
  }

  size_t arrived() const { return arrived_; }
  size_t returned() const { return returned_; }
  std::vector<ULONGLONG> waits() {
    const std::lock_guard hold(lock_);
    std::vector<ULONGLONG> waits = waits_;
    for (const auto& [recipient, time] : sent_) {
      // A mail still on its way counts with the time it has waited so far; left out, the worst
      // waits would be missing.
      if (time > 0) waits.push_back(sys::Uptime() - time);
    }
    std::ranges::sort(waits);
    return waits;
  }

 private:
  void Note(std::string_view line) {
    static const bool is_shown = getenv("JOURNAL") != nullptr;
    if (is_shown)
      std::printf("%8.1f  %.*s\n", double(sys::Uptime() % (24 * kHour)) / 1000, int(line.size()), line.data());
    // Counts the reports that go back to senders, which the benchmark wants to be none.
    returned_ += line.find("gets the report") != line.npos;
    const size_t at = line.find(": delivered to ");
    if (at == line.npos) return;
    // The text searched for has 15 characters, so from ": delivered to 7@there: ..." this takes
    // 7@there. Without another colon the count is huge and substr stops at the end of the line.
    const std::string recipient(line.substr(at + 15, line.find(':', at + 15) - at - 15));
    const std::lock_guard hold(lock_);
    if (const auto own = sent_.find(recipient); own == sent_.end()) {
      ++arrived_;
    } else {
      waits_.push_back(sys::Uptime() - std::exchange(own->second, 0));
    }
  }

  const testing_support::TestInstallation installation_;
  std::atomic<size_t> arrived_ = 0, returned_ = 0;
  std::mutex lock_;                        // guards the next two
  std::map<std::string, ULONGLONG> sent_;  // ordinary mails: when, or 0 once they have arrived
  std::vector<ULONGLONG> waits_;
  // Declared last and so destroyed first: its journal callback uses the lock, the map and the
  // counters above.
  std::optional<smtp::Service> service_;
};

// The least time that the limits leave, with at most 20 connections at once. The first portion of
// a rate goes out immediately, so 500 mails at 30 a minute need 499 / 30 = 16 full minutes, or 960
// s. Connections and rate bind at the same time, so the larger counts, while trouble and
// greylisting come on top. There must be at least one mail.
double BestSeconds(const Limits& limits, size_t mails) {
  const size_t places = std::min<size_t>(limits.connections, 20);
  const double by_connections = double(mails) * limits.time / double(places);
  const double by_rate = double((mails - 1) / limits.mails) * limits.period;
  return (std::max(by_connections, by_rate) + limits.trouble + limits.greylisting) / 1000;
}

// Sends the newsletter through a new Office to the server, adds a colleague's mail now and then,
// and prints one line once all has arrived or the time is up.
template <class Server>
void Measure(const char* name, const Server& server, size_t mails, const std::function<double(size_t mails)>& best_of,
             DWORD ordinary_period = 0) {
  const double best = best_of(mails);
  const double period = ordinary_period > 0 ? double(ordinary_period) / 1000 : std::max(10., best / 20);
  Office office(server.address());
  const ULONGLONG start = sys::Uptime();
  {
    // Leaving this block joins the four clients, so the whole newsletter is with the service
    // before the first ordinary mail. The clock is already running by then.
    std::vector<std::jthread> clients;
    for (size_t i = 0; i < 4; ++i) {
      clients.emplace_back([&, i] {
        for (size_t mail = i; mail < mails; mail += 4) office.Send("news@here", {std::to_string(mail) + "@there"});
      });
    }
  }
  // Keeps a case that never finishes from blocking the rest: with a best time of 50 s it is given
  // up after 1,100 s.
  const double limit = 10 * best + 600;
  const auto seconds = [&] { return double(sys::Uptime() - start) / 1000; };
  for (double next = period / 2; office.arrived() < mails && seconds() < limit; sys::Sleep(50)) {
    if (seconds() < next) continue;
    office.SendOrdinaryMail();
    // Counted on from the planned time, not from now, so that slow sending does not shift the
    // later mails.
    next += period;
  }
  const double time = seconds();
  const std::vector<ULONGLONG> waits = office.waits();
  // The best time is worked out again with the ordinary mails, since they use up the same limits.
  std::printf("%-30s %5zu of %zu in %7.1f s, best %7.1f; %5zu refusals, %zu returned", name, office.arrived(), mails,
              time, best_of(mails + waits.size()), server.refusals(), office.returned());
  if (!waits.empty()) {
    std::printf("; ordinary mail waits %.1f s, at most %.1f", double(waits[waits.size() / 2]) / 1000,
                double(waits.back()) / 1000);
  }
  std::printf("\n");
  std::fflush(stdout);
}

// How often a server is asked that puts a single mail off.
void CountQuestions() {
  const Relay relay(kPutsOff);
  Office office(relay.address());
  office.Send("ann@here", {"eve@there"});
  sys::Sleep(6 * kMinute);
  std::printf("%-30s asked %zu times in 6 minutes\n", kPutsOff.name, relay.refusals());
}

// At 30 recipients a mail, 100 need at least four mails. An hour without success ends the wait.
void MeasureRecipients() {
  constexpr size_t kRecipients = 100;
  const Relay relay(kFewRecipients);
  Office office(relay.address());
  std::vector<std::string> recipients;
  for (size_t i = 0; i < kRecipients; ++i) recipients.push_back(std::to_string(i) + "@there");
  office.Send("ann@here", recipients);
  const ULONGLONG start = sys::Uptime();
  while (relay.recipients() < kRecipients && sys::Uptime() - start < kHour) sys::Sleep(50);
  std::printf("%-30s %5zu of %zu recipients in %7.1f s\n", kFewRecipients.name, relay.recipients(), kRecipients,
              double(sys::Uptime() - start) / 1000);
}

// Bytes that this process, and so the service inside it, has caused to be written to storage. The
// file holds pairs of name and number; the loop stops with the number of the wanted name in hand.
ULONGLONG WrittenBytes() {
  std::ifstream numbers("/proc/self/io");
  ULONGLONG bytes = 0;
  for (std::string name; numbers >> name >> bytes && name != "write_bytes:";) continue;
  return bytes;
}

// What the mail for a dead server costs the disk.
void MeasureDisk() {
  constexpr size_t kMails = 5000;
  const testing_support::ReservedPort port;
  Office office("127.0.0.1:" + std::to_string(port.number()));
  for (size_t i = 0; i < kMails; ++i) office.Send("ann@here", {std::to_string(i) + "@there"});
  // The first ten minutes, with the arrival of the mails and the early tries, stay out of the
  // measurement.
  sys::Sleep(10 * kMinute);
  const ULONGLONG start = sys::Uptime(), written = WrittenBytes();
  sys::Sleep(2 * kHour);
  // Bytes per millisecond are the same as thousands of bytes per second. The time is that of the
  // fast clock.
  std::printf("%-30s %.1f KB/s on the disk\n", "5,000 mails for a dead server",
              double(WrittenBytes() - written) / double(sys::Uptime() - start));
}

}  // namespace

int main(int count, char** arguments) {
  const size_t mails = count > 1 ? std::atoi(arguments[1]) : 500;
  const int speed = count > 2 ? std::atoi(arguments[2]) : 1;
  const std::string chosen = count > 3 ? arguments[3] : "";
  FastClock clock(speed);
  for (const Limits& limits : kCases) {
    // An empty choice fits every name, and a short one may fit several: "3 " runs the cases with 3
    // connections and 3 texts, "3" also the one with 30 mails.
    if (!std::string_view(limits.name).starts_with(chosen) || (limits.period == kHour && speed < 10)) continue;
    Measure(
        limits.name, Relay(limits), limits.newsletter > 0 ? limits.newsletter : mails,
        [&](size_t all) { return BestSeconds(limits, all); }, limits.ordinary_period);
  }
  if (std::string_view(kPutsOff.name).starts_with(chosen)) CountQuestions();
  if (std::string_view(kFewRecipients.name).starts_with(chosen)) MeasureRecipients();
  if (std::string_view("5,000 mails for a dead server").starts_with(chosen) && speed >= 10) MeasureDisk();
  if (speed > 1 || geteuid() != 0 || !sys::FileExists(kPostfix)) return 0;
  // Even at speed 1 the installed clock shows an invented date, while Postfix goes by the
  // system's.
  sys::SetClock(nullptr);
  const struct {
    const char* name;
    const char* settings;
    size_t mails_a_minute;
  } cases[] = {
      {"Postfix", "", 1'000'000},
      {"Postfix, 1 connection", "smtpd_client_connection_count_limit = 1", 1'000'000},
      {"Postfix, 10 connections", "smtpd_client_connection_count_limit = 10", 1'000'000},
      {"Postfix, 30 mails a minute", "smtpd_client_message_rate_limit = 30", 30},
      {"Postfix, 30 recipients a minute", "smtpd_client_recipient_rate_limit = 30", 30},
  };
  for (const auto& c : cases) {
    if (std::string_view(c.name).starts_with(chosen))
      Measure(c.name, Postfix(c.settings), mails,
              [&](size_t all) { return double((all - 1) / c.mails_a_minute * 60); });
  }
}
