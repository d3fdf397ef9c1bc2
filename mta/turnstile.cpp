#include "mta/turnstile.h"

Turnstile::~Turnstile() {
  std::unique_lock hold(lock_);
  ends_ = true;
  changed_.notify_one();
  hold.unlock();
  thread_.join();
}

void Turnstile::Pass(const std::function<void()>& work) {
  Task task(std::cref(work));
  std::future<void> done = task.get_future();
  std::unique_lock hold(lock_);
  if (passing_ == std::this_thread::get_id()) {
    hold.unlock();
    return work();
  }
  if (is_free() && waiting_.empty()) {
    Run(&task, &hold);
    if (!waiting_.empty()) changed_.notify_one();
  } else {
    waiting_.push_back(std::move(task));
  }
  hold.unlock();
  done.get();
}

void Turnstile::ServeWaiting() {
  std::unique_lock hold(lock_);
  while (true) {
    changed_.wait(hold, [this] { return ends_ || (is_free() && !waiting_.empty()); });
    if (ends_) return;
    Task task = std::move(waiting_.front());
    waiting_.pop_front();
    Run(&task, &hold);
  }
}

void Turnstile::Run(Task* task, std::unique_lock<std::mutex>* hold) {
  passing_ = std::this_thread::get_id();
  hold->unlock();
  (*task)();
  hold->lock();
  passing_ = {};
}
