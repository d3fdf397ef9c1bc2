/*
 * Work runs on the thread that brings it when nothing runs or waits, or else on the turnstile's
 * own thread while the bringer sleeps. Both ways go through Run, which marks the running thread
 * under the lock and releases the lock for the work itself. Pass throws again, in the bringer's
 * thread, what the work has thrown.
 */
#include "mta/turnstile.h"

// It lies on the stack of the thread that waits for it.
struct Turnstile::Turn {
  const std::function<void()>& work;
  const std::shared_ptr<sys::Effort> effort = sys::Effort::Current();
  std::exception_ptr failure = {};
  bool is_over = false;
  std::condition_variable ended = {};
};

Turnstile::~Turnstile() {
  std::unique_lock hold(lock_);
  ends_ = true;
  changed_.notify_one();
  hold.unlock();
  thread_.join();
}

void Turnstile::Pass(const std::function<void()>& work, bool is_long) {
  std::unique_lock hold(lock_);
  if (passing_ == std::this_thread::get_id()) {
    hold.unlock();
    return work();
  }
  Turn turn{work};
  if (is_free() && waiting_.empty()) {
    Run(&turn, &hold);
    // Work that arrived meanwhile has told nobody, so the own thread must be woken here or it
    // would sleep on.
    if (!waiting_.empty()) changed_.notify_one();
  } else {
    waiting_.emplace(is_long, &turn);
    turn.ended.wait(hold, [&] { return turn.is_over; });
  }
  if (turn.failure) std::rethrow_exception(turn.failure);
}

void Turnstile::ServeWaiting() {
  std::unique_lock hold(lock_);
  for (int i = 1;; ++i) {
    changed_.wait(hold, [this] { return ends_ || (is_free() && !waiting_.empty()); });
    if (ends_) return;
    // The key false sorts before true, so begin() is the oldest short work. On the turns 20, 40
    // and so on the oldest long one goes first.
    auto next = i % kTurnsForLong == 0 ? waiting_.lower_bound(true) : waiting_.begin();
    if (next == waiting_.end()) next = waiting_.begin();
    Turn* const turn = waiting_.extract(next).mapped();
    Run(turn, &hold);
    turn->is_over = true;
    turn->ended.notify_one();
  }
}

void Turnstile::Run(Turn* turn, std::unique_lock<std::mutex>* hold) {
  passing_ = std::this_thread::get_id();
  hold->unlock();
  try {
    const sys::Effort::Part part(turn->effort);
    turn->work();
  } catch (...) {
    turn->failure = std::current_exception();
  }
  hold->lock();
  passing_ = {};
}
