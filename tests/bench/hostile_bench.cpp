// Mails of hostile shapes go through ./quillon serve of a new installation, small and ten times as large, tagged and
// not. Time has to grow with the size and no faster, and the scan host has to stay small.
//
//   hostile_bench [WORD [SQL...]]   only the shapes whose name holds the word; the statements change config.mdb first
//
// With all filters on, it also looks for such shapes itself (hostile_hunt.h):
//
//   hostile_bench --hunt|--hunt-server [WORD [MINUTES [SEED]]]
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <functional>
#include <span>

#include "platform/ado/open_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "tests/bench/hostile_hunt.h"
#include "tests/bench/hostile_shapes.h"
#include "tests/bench/scan_host.h"
#include "tests/programs.h"

namespace {

using suite_testing::Fill;
using suite_testing::ProcessorMilliseconds;
using suite_testing::ScanHost;
using suite_testing::Service;

constexpr size_t kSmall = 5'000'000, kLarge = 50'000'000;
constexpr int kRuns = 3;  // of which the fastest counts
// For ten times the size, a time that grows in line would be 10 times as long; 13 leaves room for
// chance. The memory is a multiple of the size: 25 MB for the small mail, 250 MB for the large
// one.
constexpr double kMostGrowth = 13, kMostMemory = 5;

// Ends the header and opens the first part, but never closes it, so what is appended belongs to
// that part.
std::string Multipart(const std::string& boundary) {
  return "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
}

// The header of each part is the next multipart, with a boundary of its own. A level takes 52
// bytes at b0 and 60 at b10000, so 5 MB are more than 80,000 levels deep.
std::string Nested(size_t size) {
  std::string text;
  for (int depth = 0; text.size() < size; ++depth) text += Multipart("b" + std::to_string(depth));
  return text;
}

// Each address stands on a folded line of one long field. The header names far more of them than
// the envelope, which has at most the number of recipients in the shape.
std::string ManyAddresses(size_t size) {
  std::string text = "To: bob@localhost";
  for (int i = 0; text.size() < size; ++i) text += ",\r\n r" + std::to_string(i) + "@localhost";
  return text + "\r\n\r\n";
}

struct Shape {
  const char* name;
  std::function<std::string(size_t size)> rest;  // of the mail, behind From and Message-ID
  int recipients = 1;
};

// A shape without an empty line, such as the first, is a mail that is all header.
const Shape kShapes[] = {
    {"many fields", [](size_t size) { return Fill("a:\r\n", size); }},
    {"many fields to remove",
     [](size_t size) { return Fill("a:\r\n", 40'000) + Fill("Disposition-Notification-To:\r\n", size); }},
    {"many Received fields", [](size_t size) { return "Received: from a\r\n" + Fill(" ([192.0.2.1])\r\n", size); }},
    {"many parts", [](size_t size) { return Multipart("b") + Fill("--b\r\n", size); }},
    {"many large parts",
     [](size_t size) { return Multipart("b") + Fill("\r\n" + Fill("some words\r\n", 60'000) + "--b\r\n", size); }},
    {"many uuencoded files", [](size_t size) { return "\r\n" + Fill("begin 644 a\r\n`\r\nend\r\n", size); }},
    {"deep nesting", Nested},
    {"endless line of text", [](size_t size) { return "\r\n" + Fill("word ", size) + "\r\n"; }},
    {"endless line of HTML",
     [](size_t size) { return "Content-Type: text/html\r\n\r\n" + Fill("<a href=x>word ", size) + "\r\n"; }},
    {"endless subject", [](size_t size) { return "Subject: " + Fill("word ", size) + "\r\n\r\n"; }},
    {"many recipients", ManyAddresses, 1000},
    {"dots in an address", [](size_t size) { return "To: a@" + Fill(".", size) + "\xC3\xA9\r\n\r\n"; }},
    {"a broken boundary",
     [](size_t size) {
       // The boundary comes in percent encoding: 25,000 times %0D%0A--, which decodes to 100,000
       // characters of line breaks and dashes, much like the lines of the body.
       return "Content-Type: multipart/mixed; boundary*=''" + Fill("%0D%0A--", 200'000) + "\r\n\r\n" +
              Fill("--\r\n", size);
     }},
    {"long types",
     [](size_t size) {
       // One type has 50,000 parameters whatever the size of the mail; what grows is the number of
       // parts, 20 at 5 MB and 200 at 50 MB.
       return Multipart("b") + Fill("Content-Type: text/plain" + Fill("; a=b", 250'000) + "\r\n\r\n\r\n--b\r\n", size);
     }},
    {"a link of many labels", [](size_t size) { return "\r\nhttp://" + Fill("\xC3\xA9.", size) + "example/\r\n"; }},
};

struct Run {
  double milliseconds = 1e9;                   // from MAIL until the first recipient has it
  double service_work = 1e9, host_work = 1e9;  // milliseconds of the processor, to which other programs matter little
  double host_megabytes = 0;
  bool is_whole = true;
};

// The size of the mail in the mailbox; 0 when none came.
size_t Deliver(const Service& service, int recipients, const std::string& mail) {
  // Bob comes first, and his is the mailbox that is watched; the others, r1 to r999 for 1000
  // recipients, just add to the work.
  std::vector<std::string> addresses = {"bob@localhost"};
  for (int i = 1; i < recipients; ++i) addresses.push_back("r" + std::to_string(i) + "@localhost");
  if (!testing_support::SmtpClient(service.address()).SendMail("ann@localhost", addresses, mail).starts_with("250")) {
    return 0;
  }
  const std::string folder = sys::JoinPath(smtp::MailboxFolder(addresses[0]), "new");
  // Looks every millisecond, for 200 seconds at least, before it gives the mail up. As long as the
  // folder is missing, the loop within has nothing to go through.
  for (int waits = 0; waits < 200'000; ++waits, usleep(1000)) {
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(folder, missing)) {
      const size_t size = file.file_size();
      // The mail is taken away so that the next run doesn't find it and take it for its own.
      std::filesystem::remove(file);
      return size;
    }
  }
  return 0;
}

using Statements = std::span<char*>;

void Configure(Statements statements) {
  const auto connection = ado::OpenConfiguration();
  for (const char* statement : statements) connection->Execute(text::FromUtf8(statement));
}

// A mail without a sender in its header is tagged.
Run Measure(const Shape& shape, size_t size, bool is_tagged, Statements statements) {
  // Each shape and size gets an installation and a service of its own, so the peak memory of the
  // host isn't that of an earlier, larger mail.
  const testing_support::TestInstallation installation;
  Configure(statements);
  Service::Set(u"Listen", u"127.0.0.1:0");
  const std::string header = std::string(is_tagged ? "" : "From: ann@localhost\r\n") + "Message-ID: <1@localhost>\r\n";
  const std::string mail = header + shape.rest(size);
  Run run;
  {
    Service service;
    // This small mail gets the scan host going and its modules loaded. Without it the first run
    // would pay for that, and there might be no host yet to look up in the next line.
    Deliver(service, 1, header + "\r\nThe modules are loaded now.\r\n");
    const pid_t host = ScanHost(installation.folder());
    for (int i = 0; i < kRuns; ++i) {
      const double service_before = ProcessorMilliseconds(service.id()), host_before = ProcessorMilliseconds(host);
      size_t arrived = 0;
      const auto deliver = [&] { arrived = Deliver(service, shape.recipients, mail); };
      // Each minimum is taken for itself, so the three times may come from different runs. They
      // start at 1e9, which the first run replaces.
      run.milliseconds = std::min(run.milliseconds, testing_support::Milliseconds(deliver));
      run.service_work = std::min(run.service_work, ProcessorMilliseconds(service.id()) - service_before);
      run.host_work = std::min(run.host_work, ProcessorMilliseconds(host) - host_before);
      // One run that loses something is enough to fail, unlike the times, where the best run
      // counts. A mail that never came has size 0 and fails too. The mail is at least 5 MB, so the
      // subtraction can't go below zero.
      run.is_whole &= arrived > mail.size() - (is_tagged ? 400'000 : 0);  // less the requests for a receipt
    }
    // The peak comes in units of 1024 bytes: 20,000 of them are 20.48 MB. It is read before the
    // service is told to end, while the host is still there to be asked.
    run.host_megabytes = double(testing_support::PeakMemory(host)) * 1024 / 1e6;
    service.End(SIGINT);
  }
  // Waits up to 10 seconds for the processes to go, since the installation is removed on return
  // and leftovers would take processor time from the next measurement.
  for (int i = 0; i < 1000 && !testing_support::ProcessesOf(installation.folder()).empty(); ++i) usleep(10'000);
  return run;
}

// True when the targets are met.
bool Report(const Shape& shape, bool is_tagged, Statements statements) {
  const Run small = Measure(shape, kSmall, is_tagged, statements),
            large = Measure(shape, kLarge, is_tagged, statements);
  std::printf("%-22s %-6s", shape.name, is_tagged ? "tagged" : "");
  for (const double Run::*time : {&Run::milliseconds, &Run::service_work, &Run::host_work}) {
    std::printf(" | %5.0f %6.0f %5.1f", small.*time, large.*time, large.*time / small.*time);
  }
  // The time until delivery alone decides; the processor times are printed to show where it went.
  // A small mail of 400 ms allows the large one 5200 ms.
  const bool is_linear = large.milliseconds <= kMostGrowth * small.milliseconds;
  const bool is_small =
      small.host_megabytes * 1e6 < kMostMemory * kSmall && large.host_megabytes * 1e6 < kMostMemory * kLarge;
  const bool is_whole = small.is_whole && large.is_whole;
  std::printf(" | %4.0f %4.0f%s%s%s\n", small.host_megabytes, large.host_megabytes, is_linear ? "" : "  too slow",
              is_small ? "" : "  too large", is_whole ? "" : "  not delivered whole");
  std::fflush(stdout);
  return is_linear && is_small && is_whole;
}

}  // namespace

int main(int count, char** arguments) {
  // A missing argument reads as empty text, which atof and atoi turn into 0: without minutes the
  // hunt tries each piece, and the seed is 0.
  const auto argument = [&](int place) { return place < count ? arguments[place] : ""; };
  const std::string task = argument(1);
  if (task.starts_with("--hunt")) {
    const double minutes = std::atof(argument(3));
    return suite_testing::Hunt(argument(2), minutes, unsigned(std::atoi(argument(4))), task != "--hunt") ? 0 : 1;
  }
  std::printf("%-29s | %-18s | %-18s | %-18s | %s\n", "At 5 MB, at 50 MB, the ratio", "ms until delivered",
              "ms of the service", "ms of the host", "MB of the host");
  // The statements begin at the third argument. With fewer arguments both ends meet, and the span
  // is empty.
  const Statements statements(arguments + std::min(count, 2), arguments + count);
  bool is_all_met = true;
  for (const Shape& shape : kShapes) {
    if (count > 1 && !std::strstr(shape.name, arguments[1])) continue;
    // The operator &= has no short circuit, so the remaining shapes are still measured and printed
    // after one has failed.
    for (const bool is_tagged : {false, true}) is_all_met &= Report(shape, is_tagged, statements);
  }
  return is_all_met ? 0 : 1;
}
