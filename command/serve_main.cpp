// ./quillon serve: the mail server and the suite's services, in the foreground until Ctrl-C. Each thing that happens to
// a mail is one line of its output.
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>

#include "command/checked_users.h"
#include "command/ending.h"
#include "command/front_servers.h"
#include "command/list_addresses.h"
#include "command/output.h"
#include "command/own_domains.h"
#include "command/product.h"
#include "command/robot_mail.h"
#include "command/scan_notes.h"
#include "command/service_keeper.h"
#include "command/settings_notice.h"
#include "command/start_check.h"
#include "command/vouching.h"
#include "listrouting/list_folder.h"
#include "platform/com/ending_servers.h"
#include "platform/com/own_servers.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/service.h"
#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/local_socket.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/service.h"
#include "platform/system/service_keeping.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace {

// Milliseconds from Ctrl-C on, and then for the services.
constexpr DWORD kTimeToEnd = 6000;
constexpr DWORD kLastTimeForServices = 1500;
constexpr DWORD kEndLookPeriod = 10;

constexpr int kTimeToRead = 2000;  // milliseconds

// Strangers choose much of what is told. The system's journal breaks longer lines, and what follows would look like one
// of ours.
constexpr size_t kLongestLine = 2000;  // characters

std::string Shortened(std::string_view line) {
  if (line.size() <= kLongestLine) return std::string(line);
  return text::ToUtf8(text::FromUtf8(Printable(line)).substr(0, kLongestLine - 3)) + "...";
}

// No mail waits for whoever reads the output, and may have stopped at a page or with Ctrl-S: he misses lines then.
void Tell(std::string_view line) {
  static std::mutex output_lock;
  static DWORD missing = 0;
  const auto can_write = [](int milliseconds) {
    pollfd output = {STDOUT_FILENO, POLLOUT, 0};
    return poll(&output, 1, milliseconds) != 0;
  };
  const std::lock_guard hold(output_lock);
  if (missing > 0 && can_write(0))
    Say(text::Format("Lines that nobody has read in time: %lu.", std::exchange(missing, 0)));
  if (missing == 0 && can_write(kTimeToRead)) {
    Say(Shortened(line));
  } else {
    ++missing;
  }
}

// If systemd has started this process, its "systemctl start" waits for that, and fails when the process ends before.
// Somebody at a terminal hears how to end it.
void TellOfStart() {
  constexpr std::string_view kReady = "READY=1";
  const char* const path = std::getenv("NOTIFY_SOCKET");
  if (!path) return Tell("Ctrl-C ends the service.");
  const sys::Socket socket = sys::NewLocalSocket(SOCK_DGRAM);
  if (sys::ConnectTo(socket, path)) send(socket.descriptor(), kReady.data(), kReady.size(), MSG_NOSIGNAL);
}

void SayWhatIsScanned(const smtp::EventHandlers& handlers) {
  std::string moments;
  const auto add = [&](bool is_bound, std::string_view moment) {
    if (is_bound) moments.append(moments.empty() ? "" : ", ").append(moment);
  };
  add(bool(handlers.data), "while its sender waits (smtpinbounddata)");
  add(bool(handlers.submission), "after it was accepted (inboundsink)");
  add(bool(handlers.outbound), "before it leaves (outsink)");
  Tell(moments.empty() ? "Mail is not scanned: no filter is configured." : "Mail is scanned " + moments + ".");
}

void SayWhereMailGoes(const smtp::ServiceSettings& settings) {
  Tell("Mail for your domains goes to " +
       (settings.mail_server.empty() ? smtp::AllMailboxesFolder() : smtp::WithoutAccount(settings.mail_server)) +
       ", other mail " +
       (settings.next_hop.empty() ? "is refused: no next hop is set."
                                  : "to " + smtp::WithoutAccount(settings.next_hop) + "."));
}

constexpr sys::ServiceStatus kStopping = {.state = SERVICE_STOP_PENDING,
                                          .wait_hint = kTimeToEnd + kLastTimeForServices};

std::atomic<bool> is_restarting = false;

// As the same process, for whoever has started this one goes on waiting for it. Returns only if that is not asked.
void StartAgainIfAsked() {
  if (!is_restarting) return;
  Tell("The service starts again.");
  const std::string program = sys::ProgramPath();
  execl(program.c_str(), program.c_str(), nullptr);
  _exit(Fail("serve", program + " can't be started again: " + std::strerror(errno)));
}

// No mail passes unscanned: when its scan host is ended, it waits for a new one, which never starts.
void GiveUp() {
  Tell("The service waits no longer for what it has begun. Accepted mail stays in the queue until the next start.");
  sys::KillWhatIsStarting();
  const auto end_host = [](const GUID& place) {
    com::EndLocalServer(CLSID_ScanEngine, "The scan host is ended.", place);
  };
  std::ranges::for_each(kSharedPlaces, end_host);
  for (const CLSID& sink : {CLSID_DataSink, CLSID_SubmissionSink, CLSID_OutboundSink}) end_host(sink);
  EndServices(kLastTimeForServices, Tell);
  StartAgainIfAsked();
}

// Where a list's mail, a setting, a command to the robot, a trainer or an update leaves a hidden file when its process
// is killed.
constexpr const char* kSweptFolders[] = {listroute::kIncomingFolder, "", "DirrobotProcessed", "Data", "spamscore/core",
                                         "spamscore/updates"};

// The other services outlast the last scan, which may need them.
void ServeMail(sys::ServiceHost* status, sys::Event* stop) {
  std::optional<ServiceKeeper> services;
  smtp::ServiceSettings settings = smtp::ReadServiceSettings(sys::ProductKey() + u"\\Smtp");
  for (const char* folder : kSweptFolders) {
    settings.swept_folders.push_back(sys::JoinPath(sys::InstallationFolder(), folder));
  }
  const smtp::EventHandlers handlers = smtp::LoadEventHandlers(sys::ProductKey() + kEventBindings, Tell);
  const OwnDomains domains(Tell);
  const RobotAddress robot(Tell);
  ListAddresses lists(Tell);
  CheckedUsers users(Tell);
  const FrontServers front_servers(Tell);
  SenderVouching vouching(Tell);
  const SettingsNotice settings_notice(Tell);
  smtp::Service service(settings, WithScanNotes(handlers, Tell),
                        {.is_local = [&](std::string_view address) { return domains.Has(address); },
                         .journal = Tell,
                         .is_for_handler = [&](std::string_view address) { return robot.Is(address); },
                         .is_list = [&](std::string_view address) { return lists.Has(address); },
                         .has_user = [&](std::string_view address) { return users.Has(address); },
                         .hands_on = [&](std::string_view client) { return front_servers.Has(client); },
                         .vouches = [&](const smtp::Bringer& bringer,
                                        std::string_view header) { return vouching.Ask(bringer, header); }});
  status->Report({.state = SERVICE_RUNNING});

  Tell("Quillon listens at " + service.address() + ", and for this machine's own users on " +
       sys::JoinPath(sys::RunFolder(), "submit.sock") + ".");
  SayWhatIsScanned(handlers);
  SayWhereMailGoes(settings);
  TellOfStart();
  services.emplace(stop, Tell);
  sys::WaitFor(*stop);
  status->Report(kStopping);
  Tell("The service takes no more mail and ends what it has begun.");
  service.Stop();
}

// Whoever has started this process kills what is left, and systemd tells of each.
void AwaitScanHosts() {
  for (DWORD waited = 0; waited < kTimeToEnd && sys::HasRunningLaunches(); waited += kEndLookPeriod) {
    sys::Sleep(kEndLookPeriod);
  }
}

int Serve() {
  TellOfMissingFilters(Tell);
  if (const std::string damage = FindDamagedConfiguration(); !damage.empty()) return Fail("serve", damage);
  Ending ending(kTimeToEnd, GiveUp);
  sys::ServiceHost status(kMailService, [&](DWORD control) {
    if (control == kRestartControl && !sys::WaitFor(ending.request(), 0)) {
      is_restarting = true;
      status.Report(kStopping);
    }
    if (control == SERVICE_CONTROL_STOP || control == kRestartControl) ending.request().Set();
  });
  if (!status.is_valid()) {
    const DWORD error = sys::LastError();
    return Fail("serve", error == ERROR_SERVICE_ALREADY_RUNNING ? "it runs already for " + sys::InstallationFolder()
                                                                : text::ToUtf8(sys::ErrorText(error)));
  }
  SetDamagedGreylistingAside(Tell);
  TellOfMissingLearntAddresses(Tell);
  TellOfUnreadableTags(Tell);
  TellOfUnknownUserMode(Tell);
  TellOfScoringFaults(Tell);
  com::TellOfEndedServers(Tell);
  com::UseOnlyOwnServers();  // a scan host that a command has started runs under its caller's account
  ServeMail(&status, &ending.request());
  AwaitScanHosts();
  Tell("The service has ended.");
  return 0;
}

}  // namespace

int main(int count, char**) {
  if (count != 1) {
    std::fputs("usage: quillon-serve\n", stderr);
    return 2;
  }
  const int result = RunCommand("serve", Serve);
  AwaitScanHosts();  // of a start that has failed
  StartAgainIfAsked();
  return result;
}
