#include "platform/system/threads.h"

#include <sys/resource.h>
#include <unistd.h>

#include <thread>

namespace sys {
namespace {

// Clearly below normal, yet not idle: such a thread holds a database's write lock at times, and while all processors
// are busy an idle one would keep it for up to a second.
constexpr int kLowestPriority = 10;

}  // namespace

void TakeLowPriority() {
  setpriority(PRIO_PROCESS, gettid(), kLowestPriority);
}

struct Thread::State {
  Event ended{true};
  std::thread thread;
};

Thread::Thread(std::function<void()> run, bool lowest_priority) : state_(std::make_unique<State>()) {
  state_->thread = std::thread([&ended = state_->ended, run = std::move(run), lowest_priority]() mutable {
    if (lowest_priority) TakeLowPriority();
    std::exchange(run, nullptr)();  // what it holds is gone before the end is told
    ended.Set();
  });
}

Thread::~Thread() {
  Join();
}

void Thread::Join() {
  if (state_->thread.joinable()) state_->thread.join();
}

int Thread::descriptor() const {
  return state_->ended.descriptor();
}

bool Thread::Take() {
  return state_->ended.Take();
}

}  // namespace sys
