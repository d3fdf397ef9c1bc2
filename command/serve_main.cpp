// ./quillon serve: the mail server, in the foreground until Ctrl-C. Each thing that happens to a mail is one line of
// its output.
#include <csignal>
#include <cstdio>
#include <mutex>

#include "command/installation_check.h"
#include "command/own_domains.h"
#include "command/product.h"
#include "command/scan_notes.h"
#include "platform/com/error.h"
#include "platform/smtp/service.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/format.h"
#include "sinks/sinks.h"

namespace {

void Say(std::string_view line) {
  static std::mutex lock;
  const std::lock_guard hold(lock);
  std::fwrite(line.data(), 1, line.size(), stdout);
  std::fputc('\n', stdout);
  std::fflush(stdout);
}

// Threads inherit it, so only the one that waits for a signal gets it.
class StopSignals {
 public:
  StopSignals() {
    sigemptyset(&signals_);
    for (const int number : {SIGINT, SIGTERM}) {
      signal(number, SIG_DFL);  // a shell's script lets its background programs ignore Ctrl-C
      sigaddset(&signals_, number);
    }
    struct sigaction hang_up = {};
    sigaction(SIGHUP, nullptr, &hang_up);
    if (hang_up.sa_handler != SIG_IGN) sigaddset(&signals_, SIGHUP);  // it is, under nohup
    pthread_sigmask(SIG_BLOCK, &signals_, nullptr);
  }
  void Wait() const {
    int signal = 0;
    sigwait(&signals_, &signal);
    pthread_sigmask(SIG_UNBLOCK, &signals_, nullptr);  // whoever asks twice doesn't want to wait; no mail is lost
  }

 private:
  sigset_t signals_;
};

void SayWhatIsScanned(const smtp::EventHandlers& handlers) {
  std::string moments;
  const auto add = [&](bool is_bound, std::string_view moment) {
    if (is_bound) moments.append(moments.empty() ? "" : ", ").append(moment);
  };
  add(bool(handlers.data), "while its sender waits (smtpinbounddata)");
  add(bool(handlers.submission), "after it was accepted (inboundsink)");
  add(bool(handlers.outbound), "before it leaves (outsink)");
  Say(moments.empty() ? "Mail is not scanned: no filter is configured." : "Mail is scanned " + moments + ".");
}

void Serve() {
  const StopSignals stop_signals;
  const smtp::ServiceSettings settings = smtp::ReadServiceSettings(ProductKey() + u"\\Smtp");
  const smtp::EventHandlers handlers = smtp::LoadEventHandlers(ProductKey() + kEventBindings, Say);
  const OwnDomains domains(Say);
  smtp::Service service(
      settings, WithScanNotes(handlers, Say), [&](std::string_view address) { return domains.Has(address); }, Say);

  Say("Quillon listens at " + service.address() + ", and for this machine's own users on " +
      sys::JoinPath(sys::RunFolder(), "submit.sock") + ".");
  SayWhatIsScanned(handlers);
  Say("Mail for the domains in DOMAIN_LIST goes to " + sys::JoinPath(sys::InstallationFolder(), "mailboxes") +
      ", other mail " +
      (settings.next_hop.empty() ? "is refused: no next hop is set."
                                 : "to " + smtp::WithoutAccount(settings.next_hop) + "."));
  Say("Ctrl-C ends the service.");
  stop_signals.Wait();
  Say("The service takes no more mail and ends what it has begun.");
  service.Stop();
  Say("The service has ended.");
}

int Fail(const std::string& reason) {
  std::fputs(("quillon serve: " + reason + "\n").c_str(), stderr);
  return 1;
}

}  // namespace

int main(int count, char**) {
  if (count != 1) {
    std::fputs("usage: quillon-serve\n", stderr);
    return 2;
  }
  const std::string unusable = FindUnusableFile();
  if (!unusable.empty()) return Fail(unusable);
  try {
    Serve();
    return 0;
  } catch (const _com_error& error) {
    return Fail(text::Format("%S", error.Description().empty() ? error.ErrorMessage() : error.Description()));
  } catch (const std::exception& error) {
    return Fail(error.what());
  }
}
