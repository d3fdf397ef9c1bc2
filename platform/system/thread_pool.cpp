// The process's pool: a thread for each job that would otherwise wait.
#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <list>
#include <thread>

#include "platform/system/effort.h"
#include "platform/system/threads.h"

namespace sys {
namespace {

constexpr std::chrono::seconds kIdleTime{10};

class Pool {
 public:
  bool Queue(std::function<void()> work);
  void Finish();

 private:
  using Threads = std::list<std::thread>;
  void Run(Threads::iterator self);
  bool WaitForCall(std::unique_lock<std::mutex>* hold);
  void CallOne();

  std::mutex lock_;
  std::condition_variable all_ended_;
  std::deque<std::function<void()>> work_;  // for each there is a thread that was called or started
  Threads threads_;
  std::vector<std::condition_variable*> idle_;  // a thread each; the last to come is the first to be called
  bool finishing_ = false;
  std::thread ended_;  // the last that ended; the next one joins it
};

bool Pool::Queue(std::function<void()> work) {
  const std::lock_guard hold(lock_);
  if (idle_.empty()) {
    const auto thread = threads_.emplace(threads_.end());
    try {
      *thread = std::thread(&Pool::Run, this, thread);
    } catch (const std::exception&) {
      threads_.erase(thread);
      return false;
    }
  } else {
    CallOne();
  }
  work_.push_back(std::move(work));
  return true;
}

void Pool::Run(Threads::iterator self) {
  std::unique_lock hold(lock_);
  do {
    while (!work_.empty()) {
      std::function<void()> work = std::move(work_.front());
      work_.pop_front();
      hold.unlock();
      work();
      work = nullptr;
      hold.lock();
    }
  } while (!finishing_ && WaitForCall(&hold));
  std::thread previous = std::exchange(ended_, std::move(*self));
  threads_.erase(self);
  if (threads_.empty()) all_ended_.notify_all();
  hold.unlock();
  if (previous.joinable()) previous.join();
}

// False when nobody has called for long. In turns, all threads that a burst of work has needed would stay for good,
// each with a stack and a cache of memory that go on growing.
bool Pool::WaitForCall(std::unique_lock<std::mutex>* hold) {
  std::condition_variable call;
  idle_.push_back(&call);
  call.wait_for(*hold, kIdleTime, [&] { return std::ranges::find(idle_, &call) == idle_.end(); });
  return std::erase(idle_, &call) == 0;
}

void Pool::CallOne() {
  idle_.back()->notify_one();
  idle_.pop_back();
}

void Pool::Finish() {
  std::unique_lock hold(lock_);
  finishing_ = true;
  while (!idle_.empty()) CallOne();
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

bool QueueWork(std::function<void()> work) {
  return ThePool().Queue([effort = Effort::Current(), work = std::move(work)]() mutable {
    const Effort::Part part(std::move(effort));
    std::exchange(work, nullptr)();
  });
}

void FinishWork() {
  ThePool().Finish();
}

}  // namespace sys
