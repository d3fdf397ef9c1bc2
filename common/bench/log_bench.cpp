// What a log line costs, beside spdlog's file logger that flushes each line, and what a line above the level costs.
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>

#include <chrono>
#include <cstdio>
#include <thread>

#include "common/log/log.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"

namespace {

using testing_support::Median;

constexpr int kLines = 200'000;
// A hundred times as many as the written lines, for a dropped one takes so little time that fewer
// would be hard to measure.
constexpr int kDroppedLines = 20'000'000;
// An odd number, so that one round lies in the middle.
constexpr int kRounds = 7;

// Nanoseconds a line, when `threads` threads share `lines` of them.
template <class Write>
double Measure(int threads, int lines, const Write& write) {
  // The clock also covers the start and the end of the threads, a cost that is spread over all
  // lines.
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::thread> writers;
  for (int t = 0; t < threads; ++t) {
    writers.emplace_back([&] {
      // `lines` should be a multiple of `threads`, since the division drops a rest that the result
      // still counts. Eight threads write 25000 of 200000 lines each; if that takes 0.1 seconds,
      // the result is 500 ns.
      for (int i = 0; i < lines / threads; ++i) write(i);
    });
  }
  for (std::thread& writer : writers) writer.join();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / lines;
}

// A figure of 250 beside 100 has the ratio 2.5 and meets a target of 3, since 250 is not above
// 300.
void Print(const char* what, double figure, double beside, double target) {
  printf("%-40s %9.1f ns %9.1f ns  ratio %6.4f, target %6.4f: %s\n", what, figure, beside, figure / beside, target,
         figure <= beside * target ? "met" : "MISSED");
}

}  // namespace

int main() {
  const testing_support::TestInstallation installation;
  // Both logs write to the same folder, so neither gains from a faster disk.
  const std::string folder = sys::JoinPath(installation.folder(), "log");

  LogContext* log = nullptr;
  if (!LogInitA(&log, "%Source; %Output Type; %Log Level; %CSV Log Path; %Locking; %CSV Limit", "bench", kLogToFile, 1,
                sys::JoinPath(folder, "bench.txt"), 1, 0x500000)) {
    fprintf(stderr, "The log could not be opened.\n");
    // The exit code tells only of this failure; a missed target is just printed.
    return 1;
  }
  // Level 2 lets the lines of write through and drops those of write_dropped, which have level 3.
  LogSetLevel(log, 2);
  const auto other = spdlog::basic_logger_mt("bench", sys::JoinPath(folder, "spdlog.txt"));
  // Trace is the lowest level, so each line is flushed; buffered lines would make spdlog look
  // cheaper.
  other->flush_on(spdlog::level::trace);

  const char* const recipient = "ann@example.com";
  const auto write = [&](int i) {
    LogWriteA(log, kLogInfo, 2, nullptr, 0, "this[0x%X],CEngine::Scan,message %ld for %s took %u ms", log, i, recipient,
              i % 100);
  };
  const auto write_dropped = [&](int i) {
    LogWriteA(log, kLogInfo, 3, nullptr, 0, "this[0x%X],CEngine::Scan,message %ld for %s took %u ms", log, i, recipient,
              i % 100);
  };
  const auto write_other = [&](int i) {
    other->info("this[{}],CEngine::Scan,message {} for {} took {} ms", static_cast<void*>(log), i, recipient, i % 100);
  };

  printf("%-40s %12s %12s\n", "", "log", "spdlog");
  double written = 0;
  for (const int threads : {1, 8}) {
    std::vector<double> own, others;
    // The two logs take turns, so that a passing load on the machine touches both.
    for (int round = 0; round < kRounds; ++round) {
      own.push_back(Measure(threads, kLines, write));
      others.push_back(Measure(threads, kLines, write_other));
    }
    if (threads == 1) written = Median(own);
    Print(threads == 1 ? "A line, one thread" : "A line, eight threads", Median(own), Median(others), 3);
  }
  // Dropped lines may cost a hundredth of written ones: 15 ns if those take 1500. Both figures
  // come from one thread.
  Print("A line above the level, beside a written", Measure(1, kDroppedLines, write_dropped), written, 0.01);
  LogClose(log);
}
