#include "platform/system/effort.h"

#include <pthread.h>
#include <signal.h>
#include <time.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

namespace sys {
namespace {

constinit thread_local Effort::Part* innermost = nullptr;

std::atomic<bool> gives_signal_stacks = false;

class SignalStack {
 public:
  SignalStack() {
    const stack_t stack = {.ss_sp = room_.get(), .ss_flags = 0, .ss_size = kSize};
    sigaltstack(&stack, nullptr);
  }
  ~SignalStack() {
    constexpr stack_t kNone = {.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    sigaltstack(&kNone, nullptr);
  }

 private:
  static constexpr size_t kSize = 32 * 1024;
  const std::unique_ptr<char[]> room_ = std::make_unique_for_overwrite<char[]>(kSize);
};

Effort::Time Read(clockid_t clock) {
  timespec time = {};
  clock_gettime(clock, &time);  // 0 for a thread that has just ended
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

clockid_t OwnClock() {
  clockid_t clock = CLOCK_THREAD_CPUTIME_ID;
  pthread_getcpuclockid(pthread_self(), &clock);
  return clock;
}

// Steps through a table as a search through text does: each depends on the one before.
Effort::Time TimeOfSample() {
  constexpr int kSteps = 300'000;
  static std::array<uint16_t, 32 * 1024> table;
  for (size_t i = 0; i < table.size(); ++i) table[i] = uint16_t(i * 40503 + 12345);
  const Effort::Time start = Read(CLOCK_THREAD_CPUTIME_ID);
  size_t place = 1;
  for (int i = 0; i < kSteps; ++i) place = (table[place] + (place & 1 ? 3 : size_t(i))) % table.size();
  static std::atomic<size_t> result;
  result = place;  // else there would be nothing to do
  return Read(CLOCK_THREAD_CPUTIME_ID) - start;
}

// How many times slower than the machines on which the suite is measured, 1 for a faster one. Of several tries the best
// counts, for others may use the same core.
double Slowness() {
  constexpr std::chrono::duration<double> kUsual = std::chrono::microseconds(1000);
  static const double slowness = [&] {
    const std::chrono::duration<double> best = std::min({TimeOfSample(), TimeOfSample(), TimeOfSample()});
    return std::max(1., best / kUsual);
  }();
  return slowness;
}

}  // namespace

std::shared_ptr<Effort> Effort::Current() {
  return innermost ? innermost->effort_ : nullptr;
}

const Effort* Effort::CurrentAddress() {
  return innermost ? innermost->effort_.get() : nullptr;
}

void Effort::Allow(Time time) {
  const Time allowed = std::chrono::duration_cast<Time>(time * Slowness());
  const std::lock_guard hold(lock_);
  allowed_ = allowed;
}

double Effort::Share() {
  const std::lock_guard hold(lock_);
  Time taken = taken_;
  for (const AtWork& thread : threads_) taken += std::max(Time(0), Read(thread.clock) - thread.start);
  return double(taken.count()) / double(allowed_.count());
}

void Effort::GiveSignalStacks() {
  gives_signal_stacks = true;
}

void Effort::Begin() {
  if (gives_signal_stacks) thread_local const SignalStack stack;
  const AtWork thread = {OwnClock(), Read(CLOCK_THREAD_CPUTIME_ID)};
  const std::lock_guard hold(lock_);
  threads_.push_back(thread);
}

void Effort::End() {
  const clockid_t clock = OwnClock();
  const Time now = Read(CLOCK_THREAD_CPUTIME_ID);
  const std::lock_guard hold(lock_);
  const auto thread = std::ranges::find(threads_, clock, &AtWork::clock);
  taken_ += now - thread->start;
  threads_.erase(thread);
}

Effort::Part::Part(std::shared_ptr<Effort> effort)
    : effort_(std::move(effort)), outer_(std::exchange(innermost, this)) {
  Hand(outer_ ? outer_->effort_.get() : nullptr, effort_.get());
}

Effort::Part::~Part() {
  Hand(effort_.get(), outer_ ? outer_->effort_.get() : nullptr);
  innermost = outer_;
}

void Effort::Part::Hand(Effort* from, Effort* to) const {
  if (from == to) return;
  if (from) from->End();
  if (to) to->Begin();
}

}  // namespace sys
