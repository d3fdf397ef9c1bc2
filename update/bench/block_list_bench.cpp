// How the time of a block-list update grows with the list and with the number of revisions, against lighttpd on the
// loopback address. Each update runs in a process of its own; a time is the best of several rounds, on the clock.
#include <sys/mman.h>

#include <cstdio>
#include <random>

#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "update/phishupdate/block_list_update.h"
#include "update/testing/update_server.h"
#include "update/updfetch/testing.h"

namespace {

constexpr int kRounds = 5;
// All these revisions are published once; the number published before each update tells how many
// of them it has to apply.
constexpr DWORD kRevisions = 50;

// Keys and values have the sizes of real records.
std::string Records(size_t count) {
  // Has the default seed and lives on between calls: each run of the program gets the same lists,
  // yet no two calls in it repeat one another.
  static std::mt19937_64 random;
  std::vector<std::string> lines;
  while (lines.size() < count) {
    // 32 hexadecimal digits, a tab, 48 letters and a line end make 83 bytes, so a million records
    // take 83 MB.
    lines.push_back(text::Format("%016I64X%016I64X\t%s\r\n", random(), random(), std::string(48, 'v')));
  }
  // The keys have a fixed width, so the order of the lines is the order of the keys.
  std::ranges::sort(lines);
  std::string list;
  for (const std::string& line : lines) list += line;
  return list;
}

class Scene {
 public:
  Scene() {
    // Ten records each, 500 in all, so the revisions hardly change the size of the list.
    for (DWORD revision = 1; revision <= kRevisions; ++revision) server_.PublishRevision(revision, Records(10));
  }

  // The first call counts as a round. The minimum leaves out rounds that other work on the machine
  // has slowed down.
  double BestTime(const std::string& list, DWORD revisions) const {
    double best = Update(list, revisions);
    for (int round = 1; round < kRounds; ++round) best = std::min(best, Update(list, revisions));
    return best;
  }

 private:
  double Update(const std::string& list, DWORD revisions) const {
    server_.PublishNumber(std::to_string(revisions));
    const std::string path = installation_.folder() + "/Data/blocklist.txt";
    // Puts the original list back, since the round before has updated the file.
    sys::ReplaceFile(path, list);
    testing_support::Child child([&] {
      const phishupdate::UpdateRequest request = {text::FromUtf8(path), u"phishlist", u"phishrev",
                                                  text::FromUtf8(installation_.folder() + "/updates")};
      const updconfig::Config config = updfetch::TestOrder{{{server_.port()}}}.NewConfig();
      // Nobody sets it, so the update is not stopped early.
      sys::Event never(true);
      phishupdate::Outcome outcome = {};
      *time_ = testing_support::Milliseconds([&] { outcome = UpdateBlockList(*config, request, never); });
      return outcome == phishupdate::kApplied;
    });
    if (!child.Succeeds()) throw std::runtime_error("The update has failed");
    return *time_;
  }

  const testing_support::TestInstallation installation_;
  const update_testing::UpdateServer server_;
  // Shared with the child, which writes its time here. In ordinary memory it would write to its
  // own copy and the parent would never see the result.
  double* const time_ =
      static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
};

}  // namespace

int main() {
  const Scene scene;
  const double small = scene.BestTime(Records(100'000), 1);
  const std::string large_list = Records(1'000'000);
  const double large = scene.BestTime(large_list, 1), many = scene.BestTime(large_list, kRevisions);
  std::printf("100,000 entries, one revision:    %6.0f ms\n", small);
  // The list is ten times as long, so a factor of 10 would be growth in step with its length.
  std::printf("1,000,000 entries, one revision:  %6.0f ms, %.1f times as long (target: 13)\n", large, large / small);
  std::printf("1,000,000 entries, 50 revisions:  %6.0f ms, %.2f times as long as one (target: 1.5)\n", many,
              many / large);
}
