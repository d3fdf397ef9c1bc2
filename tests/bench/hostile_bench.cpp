// Mails of hostile shapes go through ./quillon serve of a new installation, small and ten times as large, tagged and
// not. Time has to grow with the size and no faster, and the scan host has to stay small.
//
//   hostile_bench [WORD]   only the shapes whose name holds the word
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <functional>

#include "platform/smtp/mailbox.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/testing/processes.h"
#include "platform/testing/smtp_client.h"
#include "tests/programs.h"

namespace {

using suite_testing::Service;

constexpr size_t kSmall = 5'000'000, kLarge = 50'000'000;
constexpr int kRuns = 3;  // of which the fastest counts
constexpr double kMostGrowth = 13, kMostMemory = 5;

std::string Fill(std::string_view piece, size_t size) {
  std::string text;
  while (text.size() < size) text += piece;
  return text;
}

std::string Multipart(const std::string& boundary) {
  return "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
}

std::string Nested(size_t size) {
  std::string text;
  for (int depth = 0; text.size() < size; ++depth) text += Multipart("b" + std::to_string(depth));
  return text;
}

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
};

struct Run {
  double milliseconds = 1e9;  // from MAIL until the first recipient has it
  double host_megabytes = 0;
  bool is_whole = true;
};

// The size of the mail in the mailbox; 0 when none came.
size_t Deliver(const Service& service, int recipients, const std::string& mail) {
  std::vector<std::string> addresses = {"bob@localhost"};
  for (int i = 1; i < recipients; ++i) addresses.push_back("r" + std::to_string(i) + "@localhost");
  if (!testing_support::SmtpClient(service.address()).SendMail("ann@localhost", addresses, mail).starts_with("250")) {
    return 0;
  }
  const std::string folder = sys::JoinPath(smtp::MailboxFolder(addresses[0]), "new");
  for (int waits = 0; waits < 200'000; ++waits, usleep(1000)) {
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(folder, missing)) {
      const size_t size = file.file_size();
      std::filesystem::remove(file);
      return size;
    }
  }
  return 0;
}

double HostMegabytes(const std::string& folder) {
  for (const pid_t process : testing_support::ProcessesOf(folder)) {
    const std::string command = sys::ReadWholeFile("/proc/" + std::to_string(process) + "/cmdline").value_or("");
    if (command.find("scanhost") != command.npos) return double(testing_support::PeakMemory(process)) * 1024 / 1e6;
  }
  throw std::runtime_error("no scan host runs");
}

// A mail without a sender in its header is tagged.
Run Measure(const Shape& shape, size_t size, bool is_tagged) {
  const testing_support::TestInstallation installation;
  Service::Set(u"Listen", u"127.0.0.1:0");
  const std::string header = std::string(is_tagged ? "" : "From: ann@localhost\r\n") + "Message-ID: <1@localhost>\r\n";
  const std::string mail = header + shape.rest(size);
  Run run;
  {
    Service service;
    Deliver(service, 1, header + "\r\nThe modules are loaded now.\r\n");
    for (int i = 0; i < kRuns; ++i) {
      size_t arrived = 0;
      const auto deliver = [&] { arrived = Deliver(service, shape.recipients, mail); };
      run.milliseconds = std::min(run.milliseconds, testing_support::Milliseconds(deliver));
      run.is_whole &= arrived > mail.size() - (is_tagged ? 400'000 : 0);  // less the requests for a receipt
    }
    run.host_megabytes = HostMegabytes(installation.folder());
    service.End(SIGINT);
  }
  for (int i = 0; i < 1000 && !testing_support::ProcessesOf(installation.folder()).empty(); ++i) usleep(10'000);
  return run;
}

}  // namespace

int main(int count, char** arguments) {
  std::printf("%-22s %-7s %9s %9s %7s %13s %13s\n", "", "", "5 MB", "50 MB", "growth", "host at 5 MB", "at 50 MB");
  bool is_all_met = true;
  for (const Shape& shape : kShapes) {
    if (count > 1 && !std::strstr(shape.name, arguments[1])) continue;
    for (const bool is_tagged : {false, true}) {
      const Run small = Measure(shape, kSmall, is_tagged), large = Measure(shape, kLarge, is_tagged);
      const double growth = large.milliseconds / small.milliseconds;
      const bool is_whole = small.is_whole && large.is_whole;
      const bool is_met = growth <= kMostGrowth && small.host_megabytes * 1e6 < kMostMemory * kSmall &&
                          large.host_megabytes * 1e6 < kMostMemory * kLarge;
      std::printf("%-22s %-7s %6.0f ms %6.0f ms %7.1f %10.0f MB %10.0f MB%s%s\n", shape.name, is_tagged ? "tagged" : "",
                  small.milliseconds, large.milliseconds, growth, small.host_megabytes, large.host_megabytes,
                  is_met ? "" : "  missed", is_whole ? "" : "  not delivered whole");
      std::fflush(stdout);
      is_all_met &= is_met && is_whole;
    }
  }
  return is_all_met ? 0 : 1;
}
