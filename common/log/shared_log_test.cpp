// One log under many hands: threads and processes write it while it is rotated and while one of them is killed.
#include <unistd.h>

#include <list>
#include <thread>

#include "common/log/log_test.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"

namespace logging {
namespace {

using testing::ElementsAre;
using testing_support::Child;

class SharedLog : public LogTest {
 protected:
  LogContext* Open(const std::string& name, DWORD size_limit) {
    LogContext* log = nullptr;
    EXPECT_TRUE(LogInitA(&log, "%source;%csvlogpath;%locking;%csvlimit", "A1", Path(name), 1, size_limit));
    return log;
  }
};

constexpr int kProcesses = 4;
constexpr int kThreads = 3;
constexpr int kEntries = 200;  // of each thread, and at most of the process that is killed
constexpr DWORD kWriters = kProcesses * kThreads + 1;
constexpr DWORD kRowSize = 74;  // every entry is "writer number" in fixed widths

bool WriteAll(LogContext* log, DWORD writer) {
  int written = 0;
  for (int i = 0; i < kEntries; ++i) written += LogWriteA(log, kLogError, 1, nullptr, 0, "%02d %04d", writer, i);
  return written == kEntries;
}

bool WriteWithThreads(LogContext* log, DWORD first_writer) {
  std::atomic<int> good = 0;
  std::vector<std::thread> threads;
  for (DWORD i = 0; i < kThreads; ++i) threads.emplace_back([&, i] { good += WriteAll(log, first_writer + i); });
  for (std::thread& thread : threads) thread.join();
  return good == kThreads;
}

// How many entries each writer has in a file or two. They have to be whole and in order.
std::vector<int> CountInOrder(std::string_view content) {
  std::vector<int> next(kWriters);
  int torn = 0;
  for (size_t end; (end = content.find("\r\n")) != content.npos; content.remove_prefix(end + 2)) {
    const std::string_view row = content.substr(0, end);
    if (row.empty() || row.ends_with("Description")) continue;
    if (row.size() != kRowSize) {
      ++torn;
      continue;
    }
    const std::string entry(row.substr(row.size() - 8, 7));
    EXPECT_EQ(std::stoi(entry.substr(3)), next.at(std::stoi(entry))++) << entry;
  }
  EXPECT_LE(torn, 1) << "only the killed writer may leave half a row";
  EXPECT_TRUE(content.empty());
  return next;
}

// The limit is above half of what is written altogether: the log is rotated once and its backup never replaced.
TEST_F(SharedLog, LosesNoEntryWhileItIsRotatedAndAWriterIsKilled) {
  constexpr DWORD kLimit = kWriters * kEntries * kRowSize * 6 / 10;
  for (int round = 0; round < 10; ++round) {
    const std::string name = text::Format("round%d", round);
    const auto open = [&] { return Open(name + ".txt", kLimit); };
    Child killed([&] { return WriteAll(open(), kWriters - 1) && pause(); });
    std::list<Child> writers;
    for (int i = 0; i < kProcesses; ++i)
      writers.emplace_back([&, i] { return WriteWithThreads(open(), i * kThreads); });
    while (sys::FileSize(Path(name + ".txt")).value_or(0) < DWORD(round + 1) * 1000) usleep(100);
    killed.Kill();
    for (Child& writer : writers) EXPECT_TRUE(writer.Succeeds());

    std::vector<int> counts = CountInOrder(Read(Path(name + ".bak")) + Read(Path(name + ".txt")));
    counts.pop_back();
    EXPECT_THAT(counts, testing::Each(kEntries));
  }
}

TEST_F(SharedLog, IsFollowedWhereAnotherProgramHasRotatedIt) {
  LogContext* const one = Open("x.txt", 0);
  LogContext* const other = Open("x.txt", 200);
  EXPECT_TRUE(LogWriteA(one, kLogError, 1, nullptr, 0, "1"));
  EXPECT_TRUE(LogWriteA(other, kLogError, 1, nullptr, 0, "2"));
  EXPECT_TRUE(LogWriteA(one, kLogError, 1, nullptr, 0, "3"));
  EXPECT_THAT(Entries(Path("x.bak")), ElementsAre("1", "2"));
  EXPECT_THAT(Entries(Path("x.txt")), ElementsAre("3"));
  LogClose(one);
  LogClose(other);
}

TEST_F(SharedLog, KeepsItsContentOnAFullDisk) {
  LogContext* const log = Open("x.txt", 400);
  for (const char* entry : {"1", "2", "3", "4", "5", "6"}) EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, entry));
  const std::string backup = Read(Path("x.bak"));
  const std::string before = Read(Path("x.txt"));
  constexpr size_t kRoom = 10;
  {
    const testing_support::FullDisk full(before.size() + kRoom);
    EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, "no room"));
    EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, "no room"));
  }
  EXPECT_EQ(Read(Path("x.bak")), backup);
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "%02d %04d", 1, 2));
  // The half row that found room has a line to itself.
  const std::string after = Read(Path("x.txt"));
  EXPECT_THAT(after, testing::StartsWith(before));
  EXPECT_EQ(after.substr(before.size() + kRoom, 4), "\r\n20");
  EXPECT_EQ(after.size(), before.size() + kRoom + 2 + kRowSize + 2);
  LogClose(log);
}

// There is room for the entry, but not for the head of a new log.
TEST_F(SharedLog, IsNotRotatedOnAFullDisk) {
  Write(Path("x.txt"), "");
  Write(Path("x.bak"), "the backup");
  LogContext* const log = Open("x.txt", 10);
  {
    const testing_support::FullDisk full(kRowSize + 2);
    EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "1"));
  }
  EXPECT_THAT(Entries(Path("x.txt")), ElementsAre("1"));
  EXPECT_EQ(Read(Path("x.bak")), "the backup");
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "2"));
  EXPECT_THAT(Entries(Path("x.bak")), ElementsAre("1", "2"));
  LogClose(log);
}

}  // namespace
}  // namespace logging
