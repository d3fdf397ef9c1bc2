// The timer queue, which calls back once or periodically.
#include <chrono>
#include <condition_variable>
#include <thread>

#include "platform/system/clock.h"
#include "platform/system/threads.h"

namespace sys {
namespace {

struct Timer {
  std::function<void()> callback;
  ULONGLONG due;
  DWORD period;
};

}  // namespace

struct TimerQueue::State {
  using Timers = std::map<DWORD, Timer>;

  void Run();
  void WaitForChange(std::unique_lock<std::mutex>& hold, ULONGLONG milliseconds);
  void CallBack(std::unique_lock<std::mutex>& hold, Timers::iterator timer);
  ULONGLONG Now();

  std::mutex lock;
  std::condition_variable changed;
  Timers timers;
  DWORD last_id = 0;
  DWORD running = 0;  // the timer whose callback runs, or 0
  bool ends = false;
  DWORD last_tick = TickCount();
  ULONGLONG now = 0;
  std::thread thread;
};

// Milliseconds since the queue was made; the tick count alone wraps.
ULONGLONG TimerQueue::State::Now() {
  const DWORD tick = TickCount();
  now += DWORD(tick - std::exchange(last_tick, tick));
  return now;
}

void TimerQueue::State::Run() {
  std::unique_lock hold(lock);
  while (!ends) {
    const auto next = std::min_element(timers.begin(), timers.end(),
                                       [](const auto& a, const auto& b) { return a.second.due < b.second.due; });
    if (next == timers.end()) {
      changed.wait(hold);  // without a look at the clock: a test's one may have gone
    } else if (const ULONGLONG time = Now(); next->second.due > time) {
      WaitForChange(hold, next->second.due - time);
    } else {
      CallBack(hold, next);
    }
  }
}

void TimerQueue::State::WaitForChange(std::unique_lock<std::mutex>& hold, ULONGLONG milliseconds) {
  // A test's clock doesn't tell when it is put forward.
  changed.wait_for(hold, std::chrono::milliseconds(HasTestClock() ? 1 : milliseconds));
}

void TimerQueue::State::CallBack(std::unique_lock<std::mutex>& hold, Timers::iterator entry) {
  auto& [id, timer] = *entry;
  running = id;
  std::function<void()> callback = timer.callback;
  if (timer.period == 0) {
    timers.erase(entry);
  } else {
    timer.due += timer.period * (1 + (now - timer.due) / timer.period);
  }
  hold.unlock();
  try {
    callback();
  } catch (const std::bad_alloc&) {
    // Memory may be short for a moment only, and a periodic callback has its next turn.
  }
  callback = nullptr;
  hold.lock();
  running = 0;
  changed.notify_all();
}

TimerQueue::TimerQueue() : state_(std::make_unique<State>()) {
  state_->thread = std::thread(&State::Run, state_.get());
}

TimerQueue::~TimerQueue() {
  {
    const std::lock_guard hold(state_->lock);
    state_->ends = true;
    state_->changed.notify_all();
  }
  state_->thread.join();
}

DWORD TimerQueue::Add(std::function<void()> callback, DWORD first_milliseconds, DWORD period_milliseconds) {
  const std::lock_guard hold(state_->lock);
  const DWORD id = ++state_->last_id;
  state_->timers[id] = {std::move(callback), state_->Now() + first_milliseconds, period_milliseconds};
  state_->changed.notify_all();
  return id;
}

void TimerQueue::Remove(DWORD timer) {
  std::unique_lock hold(state_->lock);
  state_->timers.erase(timer);
  if (std::this_thread::get_id() == state_->thread.get_id()) return;
  state_->changed.wait(hold, [&] { return state_->running != timer; });
}

}  // namespace sys
