// Tests of threads, queued work and the timer queue.
#include "platform/system/threads.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <latch>
#include <set>
#include <thread>

#include "platform/system/effort.h"
#include "platform/system/loader.h"
#include "platform/system/work_group.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"

namespace {

using sys::TimerQueue;

void Queue(std::function<void()> work) {
  EXPECT_TRUE(sys::QueueWork(std::move(work)));
}

TEST(ThreadTest, CanBeWaitedForBesideOtherThings) {
  int priority = 0;
  sys::Event stop(true), go(true);
  sys::Thread thread(
      [&] {
        WaitFor(go);
        priority = getpriority(PRIO_PROCESS, gettid());
      },
      true);
  // The thread is still held by go, so neither object is signalled and the wait runs out after 1
  // ms.
  EXPECT_EQ(sys::WaitForAny({&stop, &thread}, 1), std::nullopt);
  go.Set();
  // Index 1 is the thread. Its end is told only after the function has returned, so the plain int
  // can be read here.
  EXPECT_EQ(sys::WaitForAny({&stop, &thread}), 1u);
  EXPECT_EQ(priority, 10);
}

TEST(ThreadPoolTest, RunsJobsThatWaitForEachOther) {
  constexpr int kJobs = 40;
  std::latch all_run(kJobs);
  std::atomic<int> ended = 0;
  for (int i = 0; i < kJobs; ++i) {
    Queue([&] {
      // Nobody passes until all 40 jobs have arrived, so a pool with fewer threads than jobs would
      // hang here.
      all_run.arrive_and_wait();
      ++ended;
    });
  }
  sys::FinishWork();
  EXPECT_EQ(ended, kJobs);
  // The inner job is queued while the outer one's thread still counts as running, so FinishWork
  // has to wait for both; ended goes from 40 to 0.
  Queue([&] { Queue([&] { ended = 0; }); });
  sys::FinishWork();
  EXPECT_EQ(ended, 0) << "a job that a job queued at the end";
}

// Else none of those that a burst has needed would ever be idle for long enough to end.
TEST(ThreadPoolTest, PrefersThreadsThatHaveJustWorked) {
  constexpr int kJobs = 40;
  std::latch all_run(kJobs);
  // The latch keeps each job on a thread of its own, so the burst leaves 40 threads behind.
  for (int i = 0; i < kJobs; ++i) Queue([&] { all_run.arrive_and_wait(); });
  all_run.wait();
  std::set<pid_t> threads;
  sys::Event has_run(false);
  for (int i = 0; i < kJobs; ++i) {
    Queue([&] {
      // The set needs no lock: the next job is queued only after this one has set has_run, and
      // each wait takes that signal back.
      threads.insert(gettid());
      has_run.Set();
    });
    WaitFor(has_run);
    // Gives the thread time to become idle again, so that it is the last to come and the next to
    // be called.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  sys::FinishWork();
  // Calling the threads in turns would bring the set close to 40; calling the latest one again
  // keeps it to a few.
  EXPECT_LT(threads.size(), kJobs / 2);
}

// As at the limit of a service's tasks. Whoever may not start threads is nobody's but the test's.
TEST(ThreadPoolTest, SaysWhenThereIsNoThreadLeft) {
  testing_support::Child child([] {
    const rlimit none = {0, 0};
    const auto is_queued = [] { return sys::QueueWork([] {}); };
    // The group has to change before the user, who may not change it any more. Root has to go
    // because the limit on processes doesn't bind it.
    return setgid(65534) == 0 && setuid(65534) == 0 && setrlimit(RLIMIT_NPROC, &none) == 0 && !is_queued() &&
           !sys::WorkGroup().Queue([] {});
  });
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody who has no threads";
  EXPECT_TRUE(child.Succeeds());
}

// The library's objects must be there until the work in it is done.
TEST(ThreadPoolTest, EndsBeforeLibrariesWhenTheProcessExits) {
  testing_support::Child child([] {
    // Makes the pool and registers its exit handler before the library is loaded. Handlers run in
    // reverse order, so this is the order in which the library's objects could go too early.
    Queue([] {});
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const sys::Module library = sys::Module::Load(folder + "/loader_test_a.so");
    const auto objects_exist = library.Find<bool()>("ObjectsExist");
    Queue([=] {
      // Keeps the job at work while the process is already exiting.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      // Ends the child at once with a failure status, without any further exit handlers.
      if (!objects_exist()) _exit(2);
    });
    std::exit(0);
    return false;
  });
  EXPECT_TRUE(child.Succeeds());
}

// Goes by processor time of the whole process, so sleeping doesn't count but other threads' work
// does. With a million clocks a second, 20000 of them make 20 ms.
void Burn(std::chrono::milliseconds time) {
  const auto taken = [] { return std::clock() * 1000 / CLOCKS_PER_SEC; };
  for (const auto start = taken(); taken() - start < time.count();) {
  }
}

TEST(EffortTest, CountsAllThreadsThatWorkForIt) {
  const auto effort = std::make_shared<sys::Effort>();
  effort->Allow(std::chrono::seconds(1000));
  sys::WorkGroup group;
  sys::Event has_burnt(true), may_end(true);
  const auto share = [&] { return effort->Share() * 1000; };  // in seconds, or fewer on a slow machine
  {
    const sys::Effort::Part part(effort);
    Burn(std::chrono::milliseconds(20));
    EXPECT_TRUE(group.Queue([&] {
      Burn(std::chrono::milliseconds(20));
      has_burnt.Set();
      // Holds the job so that its thread is still at work when the share is read.
      WaitFor(may_end);
    }));
    WaitFor(has_burnt);
    EXPECT_GT(share(), 0.001) << "also of a thread that is still at work";
    const double before = share();
    {
      // A null effort suspends the outer one: the 50 ms burnt here would break the limit of 0.02
      // if they were counted.
      const sys::Effort::Part nobodys(nullptr);
      EXPECT_EQ(sys::Effort::Current(), nullptr);
      Burn(std::chrono::milliseconds(50));
    }
    EXPECT_LT(share(), before + 0.02);
    EXPECT_EQ(sys::Effort::Current(), effort);
  }
  may_end.Set();
  group.Wait();
  const double after = share();
  Burn(std::chrono::milliseconds(20));
  EXPECT_LT(share(), after + 0.005);
}

class TimerQueueTest : public testing::Test {
 protected:
  // Polls in real time, for about ten seconds at most, because the callbacks come on the queue's
  // thread. One run too many fails as well, since the count has to be equal.
  bool RunsReach(int count) {
    for (int i = 0; i < 10000 && runs_ < count; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return runs_ == count;
  }

  // Stands before queue_ so that the clock is in place when the queue is made and goes only after
  // the queue's thread has ended.
  testing_support::TestClock clock_;
  std::atomic<int> runs_ = 0;
  TimerQueue queue_;
};

TEST_F(TimerQueueTest, CallsBackAtItsMoments) {
  // This timer adds 1 and the next adds 10, so the sum tells which of them ran.
  queue_.Add([&] { runs_ += 1; }, 10000, 60000);
  queue_.Add([&] { runs_ += 10; }, 20000, 0);
  clock_.Sleep(9999);
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(runs_, 0);
  clock_.Sleep(1);
  EXPECT_TRUE(RunsReach(1));
  clock_.Sleep(10000);
  EXPECT_TRUE(RunsReach(11));
  // The time is now 220000 and the timer was due at 70000. Its next moment becomes 70000 + 60000 *
  // (1 + 150000 / 60000) = 250000, which the last step reaches.
  clock_.Sleep(200000);
  EXPECT_TRUE(RunsReach(12)) << "one run makes up for all that were missed";
  clock_.Sleep(30000);
  EXPECT_TRUE(RunsReach(13)) << "the period counts from the first moment";
}

TEST_F(TimerQueueTest, RemovingWaitsForTheCallback) {
  sys::Event started(true);
  const DWORD timer = queue_.Add(
      [&] {
        started.Set();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ++runs_;
      },
      0, 1);
  WaitFor(started);
  // The callback is most likely still asleep; without waiting for it, runs_ would be 0 here. The
  // clock stands still, so the next moment, at 1 ms, doesn't come.
  queue_.Remove(timer);
  EXPECT_EQ(runs_, 1);
  clock_.Sleep(1000);
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(runs_, 1);
}

TEST_F(TimerQueueTest, ACallbackCanRemoveItsOwnTimer) {
  std::atomic<DWORD> timer = 0;
  timer = queue_.Add(
      [&] {
        while (timer == 0) std::this_thread::yield();
        // On the queue's own thread Remove returns without waiting, or it would wait for itself.
        queue_.Remove(timer);
        ++runs_;
      },
      1, 1);
  clock_.Sleep(1);
  EXPECT_TRUE(RunsReach(1));
  clock_.Sleep(1);
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(runs_, 1);
}

}  // namespace
