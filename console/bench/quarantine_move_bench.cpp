// What the move of the quarantine costs beside cp and sync, and how long a mail waits meanwhile. Each figure is the
// median of several rounds.
#include <cstdio>
#include <filesystem>
#include <thread>

#include "outside/scanfw/quarantine_file.h"
#include "outside/scanfw/quarantine_move.h"
#include "outside/scanfw/quarantine_testing.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/format.h"

namespace {

using testing_support::Milliseconds;

// Odd, so that the median is a real figure: after sorting, index 5 / 2 = 2 is the middle of 0 to
// 4.
constexpr int kRounds = 5;
constexpr int kMailSize = 20'000;
constexpr auto kPauseBetweenMails = std::chrono::milliseconds(20);

enum Figure { kCopy, kMove, kWaitInMove, kWaitAtRest, kFigures };
constexpr const char* kNames[kFigures] = {"cp and sync", "move", "longest wait", "same, no move"};
using Times = std::array<double, kFigures>;

// The longest time that one of the mails takes which come during the work.
double LongestWait(const std::function<void()>& work) {
  double longest = 0;
  const std::string mail(kMailSize, 'x');
  std::jthread sender([&](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(kPauseBetweenMails))
      longest = std::max(longest, Milliseconds([&] { scanfw_testing::Quarantine("new", mail); }));
  });
  work();
  // Assigning an empty thread asks the old one to stop and joins it. The mail under way is thus
  // still counted, and the return doesn't read the figure while it is being written.
  sender = {};
  return longest;
}

void Fill(int megabytes) {
  scanfw_testing::Quarantine("first", "");
  // The query counts from 1 to the number of mails: 100 MB make 5'000 of them, 1'000 MB make
  // 50'000. The product is an int, so the size has to stay below 2'148 MB.
  sqlite::Execute(
      scanfw::store::Database(scanfw::QuarantineFolder() + "/quarantine.edb"),
      text::Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                   "INSERT INTO mails (emailid, processtime, sender, recipients, subject, content) SELECT "
                   "hex(randomblob(16)), 46000, 'eve@example.net', 'bob@localhost', i, randomblob(%d) FROM n",
                   megabytes * 1'000'000 / kMailSize, kMailSize));
}

Times Measure(int megabytes) {
  const testing_support::TestInstallation installation;
  Fill(megabytes);
  std::array<std::vector<double>, kFigures> rounds;
  for (int round = 0; round < kRounds; ++round) {
    const std::string folder = installation.folder() + "/" + std::to_string(round), copy = folder + "/copy";
    std::filesystem::create_directory(folder);
    // Built anew in each round, since the round before has moved the quarantine. The sync is part
    // of the figure, for cp alone may return before the data is on the disk.
    const std::string command =
        text::Format("cp '%s/quarantine.edb' '%s' && sync '%s'", scanfw::QuarantineFolder(), copy, copy);
    rounds[kCopy].push_back(Milliseconds([&] {
      if (std::system(command.c_str()) != 0) throw std::runtime_error("cp has failed");
    }));
    // Goes before the move, which gets the same folder as its target.
    std::filesystem::remove(copy);
    double move = 0;
    rounds[kWaitInMove].push_back(LongestWait([&] { move = Milliseconds([&] { scanfw::MoveQuarantine(folder); }); }));
    rounds[kMove].push_back(move);
    // The wait at rest is taken over as long a time as the move took, because a longer time sees
    // more mails and so tends to a higher maximum.
    rounds[kWaitAtRest].push_back(
        LongestWait([&] { std::this_thread::sleep_for(std::chrono::milliseconds(int(move))); }));
  }
  Times medians;
  for (int figure = 0; figure < kFigures; ++figure) {
    std::ranges::sort(rounds[figure]);
    medians[figure] = rounds[figure][kRounds / 2];
  }
  return medians;
}

}  // namespace

int main() {
  const Times small = Measure(100), large = Measure(1000);
  std::printf("%-14s %9s %9s\n", "ms for", "100 MB", "1 GB");
  for (int figure = 0; figure < kFigures; ++figure)
    std::printf("%-14s %9.1f %9.1f\n", kNames[figure], small[figure], large[figure]);
  std::printf("move / cp of 1 GB: %.1f (at most 3)\ngrowth of the longest wait: %.1f (at most 2)\n",
              large[kMove] / large[kCopy], large[kWaitInMove] / small[kWaitInMove]);
}
