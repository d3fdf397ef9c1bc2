#include "platform/ui/loop.h"

#include <deque>
#include <future>

#include "platform/system/clock.h"
#include "platform/system/threads.h"
#include "platform/system/uptime.h"
#include "platform/ui/host.h"
#include "platform/ui/scope.h"

namespace ui {
namespace {

constexpr DWORD kLookAtTestClock = 10;  // milliseconds; nothing tells when it is put forward

struct Queue {
  std::mutex lock;
  std::deque<std::function<void()>> posted;
  sys::Event wake{true};
};

Queue& queue() {
  static Queue the_queue;
  return the_queue;
}

// One at a time, for the work may run a loop of its own, which has to see the rest.
std::function<void()> TakePosted() {
  const std::lock_guard guard(queue().lock);
  std::function<void()> work;
  if (!queue().posted.empty()) {
    work = std::move(queue().posted.front());
    queue().posted.pop_front();
  }
  if (queue().posted.empty()) queue().wake.Reset();
  return work;
}

size_t CountPosted() {
  const std::lock_guard guard(queue().lock);
  return queue().posted.size();
}

// What is posted meanwhile waits for the next call: a busy worker must not starve the windows.
void Dispatch() {
  for (size_t left = std::max<size_t>(CountPosted(), 1); left > 0; --left) {
    if (const std::function<void()> work = TakePosted()) work();
  }
}

DWORD Until(ULONGLONG moment) {
  const ULONGLONG now = sys::Uptime();
  const DWORD left = moment > now ? DWORD(std::min<ULONGLONG>(moment - now, sys::kInfinite - 1)) : 0;
  return sys::HasTestClock() ? std::min(left, kLookAtTestClock) : left;
}

class Waiting {
 public:
  Waiting() { host().SetWaiting(true); }
  ~Waiting() { host().SetWaiting(false); }
};

}  // namespace

void Loop::Post(std::function<void()> work) {
  const std::lock_guard guard(queue().lock);
  queue().posted.push_back(std::move(work));
  queue().wake.Set();
}

void Loop::Send(std::function<void()> work) {
  const auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
  std::future<void> done = task->get_future();
  Post([task] { (*task)(); });
  done.get();
}

void Loop::Pump() {
  Dispatch();
  host().WaitForEvents({}, 0);
}

void Loop::RunUntil(const std::function<bool()>& over) {
  const int wake = queue().wake.descriptor();
  while (!over()) {
    Dispatch();
    if (!over()) host().WaitForEvents({&wake, 1}, sys::kInfinite);
  }
}

bool Loop::Wait(sys::Waitable& object, DWORD milliseconds) {
  const Waiting waiting;
  const ULONGLONG end = sys::Uptime() + milliseconds;
  const int descriptors[] = {queue().wake.descriptor(), object.descriptor()};
  while (!sys::WaitFor(object, 0)) {
    const DWORD left = milliseconds == sys::kInfinite ? milliseconds : Until(end);
    if (left == 0) return false;
    Dispatch();
    host().WaitForEvents(descriptors, left);
  }
  return true;
}

void Loop::Await(std::function<void()> work) {
  std::exception_ptr fault, meanwhile;
  sys::Thread thread([&] { fault = Caught(work); });
  // The work may be waiting in Send, so the loop has to go on whatever a handler throws.
  while (const std::exception_ptr thrown = Caught([&] { Wait(thread); })) meanwhile = thrown;
  thread.Join();
  if (fault || meanwhile) std::rethrow_exception(fault ? fault : meanwhile);
}

}  // namespace ui
