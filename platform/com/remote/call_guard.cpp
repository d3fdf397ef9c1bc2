#include "platform/com/remote/call_guard.h"

#include <signal.h>
#include <unistd.h>

#include "platform/com/local_server.h"
#include "platform/system/break_off.h"
#include "platform/system/clock.h"

namespace com {
namespace {

constexpr DWORD kLookPeriod = 100;  // milliseconds
// With the one that has overdrawn, those go that would do so next: each end costs all others a new beginning.
constexpr double kSuspectShare = 0.5;
constexpr unsigned kMostSecondsToEnd = 1;  // a caller may not listen
constexpr int kCrashSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

// Of a crash. What its thread has done to the heap or holds locked is unknown, so another one tells the callers.
struct Crash {
  std::atomic<bool> has_happened = false;
  std::atomic<const sys::Effort*> culprit = nullptr;
  sys::Event noticed{true};
  std::atomic<bool> is_told = false;
};
Crash& TheCrash() {
  static Crash& crash = *new Crash;
  return crash;
}

// When it returns, the process ends as it would have without it.
void OnCrash(int signal) {
  constexpr timespec kPause = {.tv_sec = 0, .tv_nsec = 1'000'000};
  Crash& crash = TheCrash();
  if (!crash.has_happened.exchange(true)) {
    crash.culprit = sys::Effort::CurrentAddress();
    crash.noticed.Set();
  }
  for (unsigned i = 0; i < kMostSecondsToEnd * 1000 && !crash.is_told; ++i) nanosleep(&kPause, nullptr);
  ::signal(signal, SIG_DFL);
  raise(signal);
}

// Not where somebody else wants to hear of crashes, as the sanitizers do.
void ListenForCrashes() {
  TheCrash();
  sys::Effort::GiveSignalStacks();
  for (const int signal : kCrashSignals) {
    struct sigaction known = {}, own = {};
    own.sa_handler = OnCrash;
    own.sa_flags = SA_ONSTACK;
    if (sigaction(signal, nullptr, &known) == 0 && known.sa_handler == SIG_DFL) sigaction(signal, &own, nullptr);
  }
}

}  // namespace

CallGuard::CallGuard() {
  ListenForCrashes();
}

CallGuard::~CallGuard() {
  ends_.Set();
}

CallGuard::Call::Call(CallGuard* guard, std::shared_ptr<Caller> caller) : guard_(*guard), caller_(std::move(caller)) {
  const std::lock_guard hold(guard_.lock_);
  entry_ = guard_.calls_.insert(guard_.calls_.end(), this);
  if (!guard_.ends_process_) caller_->TellLongWait(false);  // from here on it may be the culprit
}

CallGuard::Call::~Call() {
  const std::lock_guard hold(guard_.lock_);
  guard_.calls_.erase(entry_);
}

void CallGuard::Watch() {
  Crash& crash = TheCrash();
  while (true) {
    const std::optional<size_t> event = sys::WaitForAny({&ends_, &crash.noticed}, kLookPeriod);
    if (event == 0u) return;
    if (event == 1u) {
      FreeOthers(crash.culprit);
      crash.is_told = true;
      return;
    }
    EndIfOverdrawn();
  }
}

void CallGuard::EndIfOverdrawn() {
  {
    const std::lock_guard hold(lock_);
    if (std::ranges::none_of(calls_, [](const Call* call) { return call->effort_->Share() > 1; })) return;
  }
  FreeOthers(nullptr);
  sys::BreakOff(1);
}

// Without a culprit it is who has taken much of what he may.
void CallGuard::FreeOthers(const sys::Effort* culprit) {
  alarm(kMostSecondsToEnd);
  const std::lock_guard hold(lock_);
  ends_process_ = true;
  for (const Call* call : calls_) {
    if (culprit ? call->effort_.get() != culprit : call->effort_->Share() < kSuspectShare) {
      call->caller_->TellLongWait(true);
    } else {
      call->caller_->Answer(culprit ? RPC_S_CALL_CRASHED : RPC_S_CALL_OVERDRAWN);
    }
  }
}

}  // namespace com
