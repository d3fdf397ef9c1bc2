/*
 * Blocks the ending signals and reads them from a descriptor instead, so that one thread can wait
 * for them together with events. That thread waits first for a signal or a request, then for the
 * owner's end, the time limit or another signal. If the owner is gone in time, it returns quietly;
 * otherwise it gives up and breaks off the process.
 */
#include "command/ending.h"

#include <sys/signalfd.h>
#include <unistd.h>

#include <system_error>

#include "platform/system/break_off.h"

Ending::Signals::Signals() {
  sigemptyset(&numbers_);
  for (const int number : {SIGINT, SIGTERM}) {
    signal(number, SIG_DFL);  // a shell's script lets its background programs ignore Ctrl-C
    sigaddset(&numbers_, number);
  }
  struct sigaction hang_up = {};
  sigaction(SIGHUP, nullptr, &hang_up);
  if (hang_up.sa_handler != SIG_IGN) sigaddset(&numbers_, SIGHUP);  // it is, under nohup
  pthread_sigmask(SIG_BLOCK, &numbers_, nullptr);
  arrived_ = sys::Socket(signalfd(-1, &numbers_, SFD_CLOEXEC | SFD_NONBLOCK));
  if (!arrived_.is_open()) throw std::system_error(errno, std::generic_category(), "signalfd");
}

bool Ending::Signals::Take() {
  signalfd_siginfo signal;
  // The descriptor does not block, so this is false when no signal is pending.
  return read(descriptor(), &signal, sizeof signal) == sizeof signal;
}

void Ending::Signals::LetNextOneKill() const {
  signal(SIGTERM, SIG_DFL);  // reporting as a service has brought a handler for it
  pthread_sigmask(SIG_UNBLOCK, &numbers_, nullptr);
}

Ending::Ending(DWORD milliseconds, std::function<void()> give_up)
    : thread_([this, milliseconds, give_up = std::move(give_up)] {
        if (sys::WaitForAny({&is_over_, &request_, &signals_}) == 0u) return;
        // A signal becomes a request here, so whoever waits for request() sees both alike.
        request_.Set();
        if (sys::WaitForAny({&is_over_, &signals_}, milliseconds) == 0u) return;
        signals_.LetNextOneKill();
        give_up();
        sys::BreakOff(0);
      }) {}
