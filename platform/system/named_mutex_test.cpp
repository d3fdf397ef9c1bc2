// Tests of the mutexes that processes share by name.
#include "platform/system/named_mutex.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

using sys::NamedMutex;
using testing_support::Child;

// Each test runs in an installation folder of its own, so the name "a" that several tests use does
// not meet locks left elsewhere.
class NamedMutexTest : public testing::Test {
 private:
  testing_support::TestInstallation installation_;
};

// Asks from a new thread, since the lock is recursive and the calling thread would get one it
// already owns. A lock won here is free again by the time join returns, so the probe leaves
// nothing behind.
bool IsFreeForAnotherThread(std::u16string_view name) {
  bool free = false;
  std::thread([&] { free = NamedMutex(name).Lock(0); }).join();
  return free;
}

// Memory that child processes share with the test.
template <class Value>
Value& Shared() {
  // Anonymous pages start as zeros, which serve as false or 0, since no constructor runs.
  // MAP_SHARED keeps the memory common to parent and child after a fork.
  return *static_cast<Value*>(mmap(nullptr, sizeof(Value), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
}

void WaitUntil(const std::atomic<bool>& flag) {
  while (!flag) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

TEST_F(NamedMutexTest, BelongsToOneThreadThroughAnyHandle) {
  NamedMutex mutex(u"a");
  NamedMutex second(u"a");
  EXPECT_TRUE(mutex.Lock());
  // Both handles share one State, so this raises its depth from 1 to 2, and the lock needs two
  // Unlock calls through whichever handle.
  EXPECT_TRUE(second.Lock(0));
  EXPECT_FALSE(IsFreeForAnotherThread(u"a"));
  EXPECT_TRUE(mutex.Unlock());
  EXPECT_FALSE(IsFreeForAnotherThread(u"a"));
  EXPECT_TRUE(mutex.Unlock());
  EXPECT_TRUE(IsFreeForAnotherThread(u"a"));
  EXPECT_FALSE(mutex.Unlock());
}

TEST_F(NamedMutexTest, TellsNamesApart) {
  // Longer than the 255 bytes that common Linux file systems allow for a file name, so two names
  // that differ in their first letter must still get different files.
  const std::u16string filler(300, u'x');
  const struct {
    std::u16string locked, other;
    bool same;
  } cases[] = {
      {u"Global\\a", u"a", true},
      {u"name", u"Name", false},
      {u"/opt/mail/log", u"/opt/mail_log", false},
      {u"a" + filler, u"b" + filler, false},
      {u"\xD800", u"\xD801", false},
      {u"", u"", false},
  };
  for (const auto& [locked, other, same] : cases) {
    NamedMutex mutex(locked, true);
    ASSERT_TRUE(mutex.is_valid());
    EXPECT_EQ(IsFreeForAnotherThread(other), !same) << testing::PrintToString(other);
  }
}

TEST_F(NamedMutexTest, IsFreeWhenItsOwnerEndsOrClosesIt) {
  NamedMutex mutex(u"a");
  // The handle outlives the thread, so it is the thread's end, not the closing of a handle, that
  // must free the lock.
  std::thread([&] { mutex.Lock(); }).join();
  EXPECT_TRUE(mutex.Lock(0)) << "after the end of a thread";
  mutex.Unlock();

  { NamedMutex closed(u"b", true); }
  EXPECT_TRUE(IsFreeForAnotherThread(u"b")) << "after closing";

  std::atomic<bool>& locked = Shared<std::atomic<bool>>();
  Child owner([&] {
    NamedMutex lock(u"a", true);
    locked = true;
    // pause returns only after a signal handler has run, and then with -1, so the child holds the
    // lock until it is killed.
    return pause() == 0;
  });
  WaitUntil(locked);
  EXPECT_FALSE(mutex.Lock(0));
  // Unlike a time-out of 0, this one sleeps between attempts: 20, 40, 80 and so on up to 1280
  // microseconds, then at most 2000, with the last pause cut to the time left.
  EXPECT_FALSE(mutex.Lock(5));
  EXPECT_EQ(sys::LastError(), ERROR_TIMEOUT);
  owner.Kill();
  EXPECT_TRUE(mutex.Lock(0)) << "after killing a process";
}

TEST_F(NamedMutexTest, StaysWithTheParentOfAForkedProcess) {
  NamedMutex mutex(u"a", true);
  EXPECT_TRUE(Child([&] { return !mutex.Unlock() && !mutex.Lock(0); }).Succeeds());
  // The second child must still find the lock taken: the first one closed its inherited copy of
  // the file without unlocking what it shares with the parent.
  EXPECT_TRUE(Child([&] { return !NamedMutex(u"a").Lock(0); }).Succeeds()) << "the first child freed it";
  mutex.Unlock();
  EXPECT_TRUE(Child([&] { return mutex.Lock(0); }).Succeeds());
}

TEST_F(NamedMutexTest, GuardsWhatThreadsOfSeveralProcessesChange) {
  constexpr int kProcesses = 3, kThreads = 3, kRounds = 300;
  // Volatile keeps the read and the write of each step real memory accesses. They stay two
  // separate steps, so an increment is lost whenever the lock fails to exclude somebody.
  volatile int& counter = Shared<int>();
  const auto count = [&](DWORD milliseconds) {
    NamedMutex mutex(u"counter");
    for (int i = 0; i < kRounds; ++i) {
      if (!mutex.Lock(milliseconds)) return;
      counter = counter + 1;
      mutex.Unlock();
    }
  };
  std::vector<std::unique_ptr<Child>> children;
  for (int i = 0; i < kProcesses; ++i) {
    children.push_back(std::make_unique<Child>([&] {
      std::vector<std::thread> threads;
      // One thread of each process takes the polling way with a time-out, the others block, so
      // both ways of locking compete for the same file.
      for (int j = 0; j < kThreads; ++j) threads.emplace_back(count, j == 0 ? 60000 : sys::kInfinite);
      for (std::thread& thread : threads) thread.join();
      return true;
    }));
  }
  for (const auto& child : children) EXPECT_TRUE(child->Succeeds());
  // 3 processes of 3 threads with 300 rounds make 2700. A lost update or a lock that timed out
  // makes it less.
  EXPECT_EQ(counter, kProcesses * kThreads * kRounds);
}

TEST_F(NamedMutexTest, ThatCannotBeMadeIsNotValid) {
  sys::SetInstallationFolder("/nowhere/at/all");
  NamedMutex mutex(u"a");
  // Checked before the call of Lock below, which sets ERROR_INVALID_HANDLE on a mutex without
  // state.
  EXPECT_EQ(sys::LastError(), ERROR_PATH_NOT_FOUND);
  EXPECT_FALSE(mutex.is_valid());
  EXPECT_FALSE(mutex.Lock(0));
}

}  // namespace
