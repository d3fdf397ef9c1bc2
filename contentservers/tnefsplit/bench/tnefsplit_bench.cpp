// How long the plug-in takes and how much memory, beside the tool "tnef" and by the size of what it is given.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "contentservers/tnefsplit/bench/hostile.h"
#include "contentservers/tnefsplit/testing/message.h"
#include "contentservers/tnefsplit/testing/msg_writer.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "platform/com/stream.h"
#include "platform/testing/measure.h"

namespace {

namespace fs = std::filesystem;
using outlook::PluginInstallation;
using testing_support::ForgetPeakMemory;
using testing_support::Milliseconds;
using testing_support::PeakMemory;
using testing_support::ProcessorMilliseconds;

constexpr size_t kMegabyte = 1 << 20;
constexpr int kRuns = 9;

// Both start far above the time of a real run, so the first run always replaces them.
struct Times {
  double clock = 1e9;
  double processor = 1e9;  // other programs on the machine matter less for it
};

// One plug-in serves all measurements. Input files and the output of the tool lie beside its
// temporary folder, not in it.
class Bench {
 public:
  std::string File(const std::string& content, size_t number = 0) const {
    const std::string path = installation_.temp_folder() + "/../input" + std::to_string(number);
    // The stream is a temporary, so the file is closed before its path is returned. Files that are
    // measured together need different numbers, as the same number overwrites the earlier file.
    std::ofstream(path, std::ios::binary) << content;
    return path;
  }

  // The best of several runs for each file. They take turns, so that a busy moment is none of one file alone. Taking
  // the unpacked files away again is no part of it.
  std::vector<Times> Measure(const std::vector<std::string>& paths, const outlook::Request& request = {}) const {
    std::vector<Times> best(paths.size());
    for (int run = 0; run < kRuns; ++run) {
      for (size_t i = 0; i < paths.size(); ++i) {
        // Stream and item are made anew for each run and before the clocks start. The item lives
        // to the end of the loop body, so its release comes after both clocks have stopped.
        com::Ptr<IStream> data;
        com::OpenFileStream(paths[i], {}, &data);
        const com::Ptr<IPackedFile> item = outlook::NewItem(data, request);
        // One call gives both times, the clock measured inside the processor time. Each keeps its
        // own minimum, so the two may come from different runs.
        const double processor = ProcessorMilliseconds(
            [&] { best[i].clock = std::min(best[i].clock, Milliseconds([&] { plugin_->GetPFI(item.get()); })); });
        best[i].processor = std::min(best[i].processor, processor);
      }
    }
    return best;
  }

  double ToolTime(const std::string& path) const {
    const std::string folder = installation_.temp_folder() + "/../tool";
    double best = 1e9;
    for (int run = 0; run < kRuns; ++run) {
      // The folder is emptied outside the measured part. What is measured includes starting the
      // process and waiting for its end.
      fs::remove_all(folder);
      fs::create_directory(folder);
      best = std::min(best, Milliseconds([&] { RunTool(path, folder); }));
    }
    return best;
  }

 private:
  static void RunTool(const std::string& path, const std::string& folder) {
    const char* const arguments[] = {"tnef", "-f", path.c_str(), "-C", folder.c_str(), nullptr};
    pid_t child = 0;
    // Stays at -1 when the tool cannot be started, so that a missing tool is reported just like
    // one that ends with an error.
    int status = -1;
    if (posix_spawnp(&child, "tnef", nullptr, nullptr, const_cast<char**>(arguments), environ) == 0) {
      waitpid(child, &status, 0);
    }
    if (status != 0) std::puts("tnef failed");
  }

  // Must stand before the plug-in, which is made from it and has to go first.
  const PluginInstallation installation_;
  const com::Ptr<IUnpackingPlugin2> plugin_ = installation_.NewPlugin();
};

std::string Attachments(size_t count, size_t size) {
  outlook::Message message;
  for (size_t i = 0; i < count; ++i) {
    std::string data(size, '\0');
    // Since 7 is odd, the bytes run through all 256 values before they repeat. Each file starts
    // one higher: 0, 7, 14 in the first and 1, 8, 15 in the second.
    for (size_t at = 0; at < size; ++at) data[at] = char(at * 7 + i);
    // Names grow by one x up to 20: "filex", then "filexx". From the twentieth file on they are
    // all equal, which makes 781 of 800.
    message.attachments.push_back(
        {.name = u"file" + std::u16string(i + 1, u'x').substr(0, 20), .data = std::move(data)});
  }
  return outlook::WriteTnef(message);
}

void BesideTheTool(const Bench& bench) {
  std::puts("\nUnpacking, beside tnef        plug-in     tnef   ratio (at most 1.25)");
  for (const size_t count : {1, 10}) {
    for (const size_t megabytes : {10, 20, 40}) {
      // The total stays the same whatever the count: 10 MB are one file of 10 MB or ten of 1 MB.
      const std::string path = bench.File(Attachments(count, megabytes * kMegabyte / count));
      const double plugin = bench.Measure({path})[0].clock, tool = bench.ToolTime(path);
      std::printf("%2zu files, %2zu MB             %6.1f ms %6.1f ms  %.2f\n", count, megabytes, plugin, tool,
                  plugin / tool);
    }
  }
}

// The range holds bytes or a number of things, whichever `make` takes. From 1 to 32 MB it gives
// six files, which are measured in turns.
void Doubled(const Bench& bench, const char* name, size_t from, size_t to,
             const std::function<std::string(size_t)>& make, const outlook::Request& request = {}) {
  std::vector<std::string> paths;
  for (size_t size = from; size <= to; size *= 2) paths.push_back(bench.File(make(size), paths.size()));
  std::printf("%-22s", name);
  double before = 0;
  for (const Times& times : bench.Measure(paths, request)) {
    // The first size has no half to compare with and is printed alone; printf ignores the argument
    // left over. After 5 ms, 10 ms print as 10.0 (2.00).
    std::printf(before > 0 ? " %7.1f (%.2f)" : " %7.1f", times.processor, times.processor / before);
    before = times.processor;
  }
  std::puts("");
}

std::string FileWithRecipients(size_t count) {
  return outlook::WriteMsg({.recipients = std::vector(count, outlook::Recipient{1, u"Ann", u"ann@example.com"})});
}

void BySize(const Bench& bench) {
  // The limits in the headings are for the reader. No code compares the results with them or
  // changes the exit code.
  std::puts("\nDoubled: ms of processor time, and the ratio to the half (at most 2.2)");
  Doubled(bench, "1 to 32 MB", kMegabyte, 32 * kMegabyte, [](size_t size) { return Attachments(1, size); });
  Doubled(bench, "50 to 800 attachments", 50, 800, [](size_t count) { return Attachments(count, 1000); });
  Doubled(bench, "tiny attributes", kMegabyte, 32 * kMegabyte, TinyAttributes);
  Doubled(bench, "tiny properties", kMegabyte, 32 * kMegabyte, TinyProperties);
  Doubled(bench, "tiny recipients", kMegabyte, 32 * kMegabyte, TinyRecipients);
  Doubled(bench, "damaged RTFs", kMegabyte, 32 * kMegabyte, DamagedRtfs);
  Doubled(bench, "repeated entries", kMegabyte, 32 * kMegabyte, RepeatedEntries, {.kind = PACKITEM_TYPE_MSG});
  Doubled(bench, "250 to 4000 recipients", 250, 4000, FileWithRecipients, {.kind = PACKITEM_TYPE_MSG});
  Doubled(bench, "RTF groups", kMegabyte, 32 * kMegabyte, RtfGroups);
  Doubled(bench, "RTF fonts", kMegabyte, 32 * kMegabyte, RtfFonts);
  Doubled(bench, "RTF font changes", kMegabyte, 32 * kMegabyte, RtfFontChanges);
}

void Memory(const Bench& bench) {
  std::puts("\nPeak memory with one attachment");
  for (const size_t megabytes : {1, 40}) {
    const std::string path = bench.File(Attachments(1, megabytes * kMegabyte));
    // Comes after the file is written, so that the memory for building its content does not count.
    ForgetPeakMemory();
    bench.Measure({path});
    std::printf("%2zu MB  %ld KB\n", megabytes, PeakMemory());
  }
}

void False(const Bench& bench) {
  std::puts("\nFalse counts and lengths            honest    false (at most the same)");
  for (const FalseNumber& test : FalseNumbers()) {
    // The honest and the false file take turns in one call, so the numbers 0 and 1 keep the second
    // from overwriting the first.
    const std::vector<Times> times =
        bench.Measure({bench.File(test.honest, 0), bench.File(test.false_one, 1)}, {.kind = test.kind});
    std::printf("%-34s %6.2f ms %6.2f ms\n", test.name.c_str(), times[0].processor, times[1].processor);
  }
}

}  // namespace

int main() {
  // Each row appears as soon as it is complete, even when the output goes to a file or a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  const Bench bench;
  Memory(bench);
  BesideTheTool(bench);
  BySize(bench);
  False(bench);
}
