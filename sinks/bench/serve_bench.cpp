// How fast ./quillon serve takes and delivers mail, with and without the event sinks, by the number of connections and
// the size of the mails. The sinks' engines have one filter, which finds nothing.
//
//   serve_bench [MEGABYTES]   how much is sent in each run, 20 unless told
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <list>

#include "mta/mta.h"
#include "platform/smtp/events.h"
#include "platform/system/threads.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "scanhost/testing/host_installation.h"
#include "sinks/sinks.h"
#include "tests/programs.h"

namespace {

using suite_testing::Service;
using testing_support::Milliseconds;

// The verdicts at the end of main look up some of these counts and sizes. One that was not
// measured would give a Run of zeros there, without an error.
constexpr int kConnections[] = {1, 10, 50, 200};
constexpr size_t kSizes[] = {2'000, 20'000, 1'000'000, 10'000'000};
constexpr size_t kMostMails = 1000;
constexpr char16_t kProduct[] = u"SOFTWARE\\Orvel\\QL15";

// The counter is atomic because the client threads call this at once, and it gives each mail its
// own Message-ID. Lines of 72 bytes are added until the size is reached, so a mail may be up to 71
// bytes longer than asked.
std::string NewMail(size_t size) {
  static std::atomic<int> last = 0;
  std::string mail =
      "Message-ID: <" + std::to_string(++last) + "@example.com>\r\nFrom: ann@example.com\r\nSubject: x\r\n\r\n";
  while (mail.size() < size) mail.append(70, 'x').append("\r\n");
  return mail;
}

struct Run {
  double mails_a_second = 0;                 // until the last one is delivered
  double median = 0, slowest_hundredth = 0;  // milliseconds from MAIL to the last answer
  long memory = 0;                           // of the service, in kilobytes
};

class Bench {
 public:
  // Port 0 lets the system choose a free one, so Measure asks the service for its address.
  explicit Bench(size_t bytes) : bytes_(bytes) { Service::Set(u"Listen", u"127.0.0.1:0"); }

  void Bind(bool is_bound) const {
    // Removes what the run before has bound, so each run starts from nothing. Call this before
    // Measure, which starts the service.
    sys::DeleteRegTree(sys::RegRoot::kLocalMachine, std::u16string(kProduct) + kEventBindings);
    if (!is_bound) return;
    sys::RegKey bindings;
    bindings.Create(sys::RegRoot::kLocalMachine, std::u16string(kProduct) + kEventBindings);
    bindings.SetText(smtp::kDataEvent, sys::GuidText(CLSID_DataSink));
    bindings.SetText(smtp::kSubmissionEvent, sys::GuidText(CLSID_SubmissionSink));
  }

  Run Measure(int connections, size_t size) const {
    Service service;
    // With 20 MB, mails of 2,000 bytes would be 10,000 and are capped at 1,000. Those of 10 MB
    // would be 2, but 200 connections raise that to 200, one for each, and so send 2 GB.
    const size_t mails = std::max<size_t>(connections, std::min(kMostMails, bytes_ / size));
    std::vector<double> times(mails);
    std::atomic<size_t> next = 0;
    const double all = Milliseconds([&] {
      {
        // The block ends the clients before the queue is watched. An empty queue seen earlier
        // could mean that mails were still to come.
        std::list<sys::Thread> clients;
        for (int i = 0; i < connections; ++i) {
          clients.emplace_back([&] { Send(service.address(), size, &next, &times); });
        }
      }
      while (!IsQueueEmpty()) usleep(5000);
    });
    std::sort(times.begin(), times.end());
    // The indexes need sorted times and at least one mail. Of 1,000 mails these are numbers 500
    // and 990, counted from 0; of 2 mails both are the slower one.
    Run run = {double(mails) * 1000 / all, times[mails / 2], times[mails * 99 / 100],
               testing_support::PeakMemory(service.id())};
    service.End(SIGTERM);
    // Delivered mail would otherwise pile up from run to run.
    std::filesystem::remove_all(installation_.folder() + "/mailboxes");
    return run;
  }

  // Of one mail in the engine for accepted mail, without any service.
  double MeasureEngine(size_t size) const {
    DWORD engine = 0;
    com::Check(MTA_INTERFACE::MTA_Init(&engine, kSourceSubmission));
    // With 20 MB this gives 100 mails of 20,000 bytes, 20 of 1 MB and 3 of 10 MB, where the
    // division alone would give 2.
    std::vector<double> times(std::clamp<size_t>(bytes_ / size, 3, 100));
    for (double& time : times) {
      const com::Ptr<IStream> mail = com::NewMemoryStream(NewMail(size));
      // The mail is made before the clock starts, while setting up and destroying the message are
      // counted.
      time = Milliseconds([&] {
        MTA_INTERFACE::CMessage message(engine);
        message.SetSender("ann@example.com", 1);
        message.AddRecipient("bob@localhost", 1);
        message.SetIStream(mail.get());
        DWORD flags = 0;
        com::Check(message.ProcessMessage(&flags));
      });
    }
    MTA_INTERFACE::MTA_Uninit(engine);
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
  }

 private:
  static void Send(const std::string& address, size_t size, std::atomic<size_t>* next, std::vector<double>* times) {
    testing_support::SmtpClient client(address);
    // The clients share one counter, so each index goes to a single thread and the times need no
    // lock. The counter runs past the end once for each client, which is how each learns to stop.
    for (size_t i; (i = (*next)++) < times->size();) {
      const std::string mail = NewMail(size);
      std::string answer;
      (*times)[i] = Milliseconds([&] { answer = client.SendMail("ann@example.com", {"bob@localhost"}, mail); });
      if (!answer.starts_with("250")) {
        std::fprintf(stderr, "The service answered: %s\n", answer.c_str());
        // Leaves at once without running destructors, as other clients may still be sending.
        std::_Exit(1);
      }
    }
  }
  bool IsQueueEmpty() const {
    return sys::FindFiles(sys::JoinPath(installation_.folder(), "queue"), "*.mail")->empty();
  }

  const size_t bytes_;
  const scanhost_testing::HostInstallation installation_;
};

// A figure equal to its target is met. A missed one is only printed and leaves the exit status as
// it is.
void Judge(const char* what, double figure, double target) {
  std::printf("%-75s %6.2f, target %.2f: %s\n", what, figure, target, figure >= target ? "met" : "MISSED");
}

}  // namespace

int main(int count, char** arguments) {
  // A megabyte is a million bytes here. An argument that is no number gives 0, and each run then
  // sends one mail for each connection.
  const Bench bench((count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 20) * 1'000'000);
  std::map<std::tuple<bool, int, size_t>, Run> runs;
  std::printf("%9s %6s %6s %10s %12s %12s %10s\n", "bytes", "conn.", "sinks", "mails/s", "median ms", "slowest 1%",
              "memory KB");
  for (const size_t size : kSizes) {
    for (const int connections : kConnections) {
      for (const bool is_bound : {false, true}) {
        bench.Bind(is_bound);
        const Run run = runs[{is_bound, connections, size}] = bench.Measure(connections, size);
        std::printf("%9zu %6d %6s %10.1f %12.1f %12.1f %10ld\n", size, connections, is_bound ? "yes" : "no",
                    run.mails_a_second, run.median, run.slowest_hundredth, run.memory);
        // Shows each line as soon as its run ends, even when the output goes to a file or pipe.
        std::fflush(stdout);
      }
    }
    std::printf("%9zu bytes take the engine alone %.2f ms\n", size, bench.MeasureEngine(size));
  }
  const auto speed = [&](bool is_bound, int connections, size_t size) {
    return runs[{is_bound, connections, size}].mails_a_second;
  };
  Judge("Speed with sinks to that without, 50 connections, 20 KB", speed(true, 50, 20'000) / speed(false, 50, 20'000),
        0.25);
  Judge("Speed at 200 connections to that at 10, 20 KB, with sinks", speed(true, 200, 20'000) / speed(true, 10, 20'000),
        0.8);
  // Mails a second times size makes bytes a second: 2 mails of 10 MB equal 1,000 of 20 KB, a ratio
  // of 1, which just meets the target.
  Judge("Bytes a second at 10 MB to those at 20 KB, one connection, with sinks",
        speed(true, 1, 10'000'000) * 10'000'000 / (speed(true, 1, 20'000) * 20'000), 1);
}
