// The process's pool: a thread for each job that would otherwise wait.
#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <list>
#include <thread>

#include "platform/system/threads.h"

namespace sys {
namespace {

constexpr std::chrono::seconds kIdleTime{10};

class Pool {
 public:
  void Queue(std::function<void()> work);
  void Finish();

 private:
  using Threads = std::list<std::thread>;
  void Run(Threads::iterator self);

  std::mutex lock_;
  std::condition_variable changed_;  // there is work, or it is time to end
  std::condition_variable all_ended_;
  std::deque<std::function<void()>> work_;
  Threads threads_;
  size_t idle_ = 0;
  bool finishing_ = false;
  std::thread ended_;  // the last that ended; the next one joins it
};

void Pool::Queue(std::function<void()> work) {
  const std::lock_guard hold(lock_);
  if (idle_ <= work_.size()) {
    const auto thread = threads_.emplace(threads_.end());
    try {
      *thread = std::thread(&Pool::Run, this, thread);
    } catch (...) {
      threads_.erase(thread);
      throw;
    }
  }
  work_.push_back(std::move(work));
  changed_.notify_one();
}

void Pool::Run(Threads::iterator self) {
  std::unique_lock hold(lock_);
  while (true) {
    ++idle_;
    changed_.wait_for(hold, kIdleTime, [&] { return finishing_ || !work_.empty(); });
    --idle_;
    if (work_.empty()) break;
    std::function<void()> work = std::move(work_.front());
    work_.pop_front();
    hold.unlock();
    work();
    work = nullptr;
    hold.lock();
  }
  std::thread previous = std::exchange(ended_, std::move(*self));
  threads_.erase(self);
  if (threads_.empty()) all_ended_.notify_all();
  hold.unlock();
  if (previous.joinable()) previous.join();
}

void Pool::Finish() {
  std::unique_lock hold(lock_);
  finishing_ = true;
  changed_.notify_all();
  all_ended_.wait(hold, [&] { return threads_.empty(); });
  finishing_ = false;
  std::thread last = std::move(ended_);
  hold.unlock();
  if (last.joinable()) last.join();
}

// Never destroyed: objects that outlive it may still queue work. A forked process has none of its parent's threads and
// goes on with a pool of its own.
Pool& ThePool() {
  static std::list<Pool>& pools = *[] {
    static auto* const made = new std::list<Pool>(1);
    pthread_atfork(nullptr, nullptr, [] { made->emplace_back(); });
    std::atexit(FinishWork);
    return made;
  }();
  return pools.back();
}

}  // namespace

void QueueWork(std::function<void()> work) {
  ThePool().Queue(std::move(work));
}

void FinishWork() {
  ThePool().Finish();
}

}  // namespace sys
