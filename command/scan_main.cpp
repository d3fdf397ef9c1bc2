// ./quillon scan: the file with the mail stays as it is.
#include <getopt.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/asio/ip/address.hpp>
#include <cstdio>
#include <cstring>

#include "command/output.h"
#include "command/scan.h"
#include "platform/com/ending_servers.h"
#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/suite_access.h"
#include "platform/text/address.h"
#include "platform/text/format.h"

namespace {

constexpr char kUsage[] =
    "usage: ./quillon scan MAIL.eml [OPTIONS]\n"
    "  --from ADDRESS   who sends it; \"\" for a mail without a sender\n"
    "  --to ADDRESS     who gets it; may be repeated\n"
    "  --ip ADDRESS     of the client that delivers it\n"
    "  --helo NAME      what that client calls itself\n"
    "  --save FILE      write the mail to a file, as it would be delivered\n"
    "What is not given comes from the mail's header.\n";

// Nothing when the command line is no request.
std::optional<ScanRequest> ReadRequest(int count, char** arguments) {
  // The letters are only what getopt_long returns for each long option. The empty entry at the end
  // tells it where the table stops.
  static constexpr option kOptions[] = {
      {"from", required_argument, nullptr, 'f'}, {"to", required_argument, nullptr, 't'},
      {"ip", required_argument, nullptr, 'i'},   {"helo", required_argument, nullptr, 'h'},
      {"save", required_argument, nullptr, 's'}, {},
  };
  ScanRequest request;
  // The empty string allows no short options, so -f ends in the default case and the usage text,
  // like an unknown option or one without its value.
  for (int option; (option = getopt_long(count, arguments, "", kOptions, nullptr)) != -1;) {
    switch (option) {
      case 'f':
        // With --from "" the sender is set but empty, which means a mail without a sender. Without
        // the option it stays unset and comes from the header.
        request.sender = text::Address(std::string_view(optarg)).utf8();
        break;
      case 't':
        request.recipients.push_back(text::Address(std::string_view(optarg)).utf8());
        break;
      case 'i':
        request.address = optarg;
        break;
      case 'h':
        request.helo_name = optarg;
        break;
      case 's':
        request.save_as = optarg;
        break;
      default:
        return std::nullopt;
    }
  }
  if (optind + 1 != count) return std::nullopt;
  request.file = arguments[optind];
  return request;
}

// Empty without one.
std::string FaultIn(const ScanRequest& request) {
  sys::File file;
  // Asked before the file is opened, for on POSIX systems a folder can be opened for reading as
  // well.
  if (sys::FolderExists(request.file)) return request.file + " is a folder";
  if (!file.Open(request.file, {})) {
    return text::Format("%s cannot be read: %S", request.file, sys::ErrorText(sys::LastError()));
  }
  // True for an empty list, so a request without --to passes.
  const bool has_addresses = std::all_of(request.recipients.begin(), request.recipients.end(), smtp::IsAddress);
  if (!has_addresses) return "--to needs an address such as bob@localhost";
  if (request.sender && !request.sender->empty() && !smtp::IsAddress(*request.sender)) {
    return "--from needs an address such as ann@example.org";
  }
  // Stays without an error when --ip is not given. The overload that takes it reports a bad
  // address here and doesn't throw.
  boost::system::error_code error;
  if (request.address) boost::asio::ip::make_address(*request.address, error);
  return error ? "--ip needs an address such as 192.0.2.7" : "";
}

// In a process of its own, for a mail may end whoever reads it.
int ScanApart(const ScanRequest& request) {
  // Only time on the processor counts, not time spent waiting for filters. After 120 seconds the
  // kernel sends SIGXCPU, which ends the process unless it is handled, and after 180 SIGKILL,
  // which can't be.
  constexpr rlimit kProcessorTime = {.rlim_cur = 2 * 60, .rlim_max = 3 * 60};  // seconds
  const pid_t reader = fork();
  if (reader == 0) {
    // Set in the child alone; the parent has to outlive it to tell what happened.
    setrlimit(RLIMIT_CPU, &kProcessorTime);
    // The child must end here, or it would go on into the parent's code below. std::exit also
    // flushes what it has printed.
    std::exit(RunCommand(
        "scan", [&] { return ScanMail(request); }, "the mail was not scanned: "));
  }
  int status = 0;
  if (reader < 0 || waitpid(reader, &status, 0) < 0) return Fail("scan", std::strerror(errno));
  // A child that ended by itself has already told its errors, so its result is passed on. Past
  // this line a signal ended it, as at the limit of processor time.
  if (WIFEXITED(status)) return WEXITSTATUS(status);
  return Fail("scan",
              "the mail was not scanned: it ends the program that reads it. When such a mail comes by SMTP, it "
              "counts as spam");
}

}  // namespace

int main(int count, char** arguments) {
  std::optional<ScanRequest> request = ReadRequest(count, arguments);
  if (!request) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  // Faults in the request are found before the fork, so a signal that ends the child isn't the
  // answer to a mistyped option.
  const std::string fault = FaultIn(*request);
  if (!fault.empty()) return Fail("scan", fault);
  request->file = sys::KeptReadable(request->file);
  // The filters may wait for an answer of this process, and other mail for them. So Ctrl-Z does nothing.
  signal(SIGTSTP, SIG_IGN);
  // Set before the fork, like the ignored signal, so that the child, which does the scan, inherits
  // both.
  com::TellOfEndedServers(Say);
  return ScanApart(*request);
}
