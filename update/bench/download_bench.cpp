// The time and the memory of one download of an archive from a web server on this machine, beside the time of the
// standard tools for the same steps.
#include <algorithm>
#include <filesystem>

#include "platform/system/file.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/testing/web_server.h"
#include "platform/text/format.h"
#include "update/updfetch/testing.h"

namespace {

using testing_support::Median;
using testing_support::Milliseconds;
using testing_support::WebServer;
using updfetch::TestOrder;

// An odd number, so the middle value is a time that was measured.
constexpr int kRounds = 5;

void Run(const std::string& folder, const std::string& command) {
  std::filesystem::create_directories(folder);
  // The && keeps the command from running in the wrong folder when cd fails.
  if (std::system(("cd '" + folder + "' && " + command).c_str()) != 0) throw std::runtime_error(command + " failed");
}

// Its text packs to a little more than half, so the archive has about so many megabytes.
void PublishArchive(const WebServer& server, const std::string& name, int megabytes) {
  server.Publish("quillon/" + name + ".txt", "2030-01-01-00:00:00");
  // 32 random bytes give 64 digits and a line end, so 860 KB become about 1,747 KB of text. The -v
  // stops od from folding repeated lines, and zip -m deletes the text once it is packed.
  Run(server.folder() + "/quillon",
      text::Format("head -c %dK /dev/urandom | od -An -v -tx8 -w32 | tr -d ' ' >tokens && "
                   "zip -qm %s.zip tokens",
                   megabytes * 860, name));
}

void Download(WORD port, const std::string& name) {
  // A default Outcome is the one that stands for success.
  if (updfetch::Fetch({{{port}}, name + ".zip"}) != updfetch::Outcome())
    throw std::runtime_error("The download failed");
}

// In kilobytes, of a process that does nothing else.
long PeakMemoryOf(WORD port, const std::string& name) {
  // Starts this same program with two arguments, which main takes as the order to download. The
  // process number is written out because /proc/self would mean the shell that popen starts.
  const std::string command = text::Format("/proc/%d/exe %d %s", getpid(), port, name);
  const std::unique_ptr<FILE, int (*)(FILE*)> child(popen(command.c_str(), "r"), pclose);
  long peak = 0;
  // A download that throws prints no number, so it ends up here as well.
  if (fscanf(child.get(), "%ld", &peak) != 1) throw std::runtime_error(command + " failed");
  return peak;
}

}  // namespace

int main(int count, char** arguments) {
  // Comes before the installation and the servers are made, so their memory does not count towards
  // the download's peak.
  if (count == 3) {
    Download(WORD(atoi(arguments[1])), arguments[2]);
    return printf("%ld\n", testing_support::PeakMemory()) < 0;
  }
  const testing_support::TestInstallation installation;
  const WebServer server;
  server.Publish("quillon/index.html", "");
  PublishArchive(server, "small", 1);
  PublishArchive(server, "large", 100);

  // The sync makes the tools' time include the writing to disk.
  const std::string tools = "curl -sSf --noproxy '*' -O " + server.Url("quillon/large.zip") +
                            " && unzip -tqq large.zip && unzip -q large.zip && sync large.zip tokens";
  std::vector<double> ours, theirs;
  for (int round = 0; round < kRounds; ++round) {
    theirs.push_back(Milliseconds([&] { Run(TestOrder::folder(), tools); }));
    // Each side starts without files from the other. unzip would otherwise ask before overwriting.
    std::filesystem::remove_all(TestOrder::folder());
    ours.push_back(Milliseconds([&] { Download(server.port(), "large"); }));
    std::filesystem::remove_all(TestOrder::folder());
  }
  const double megabytes = double(*sys::FileSize(server.folder() + "/quillon/large.zip")) / (1 << 20);
  printf("An archive of %.0f MB: %.0f ms; curl, unzip -t, unzip and sync %.0f ms; %.2f times (at most 1.5)\n",
         megabytes, Median(ours), Median(theirs), Median(ours) / Median(theirs));
  // The large archive is about a hundred times the small one, so a ratio near 1 shows that memory
  // does not grow with the archive.
  const long small = PeakMemoryOf(server.port(), "small"), large = PeakMemoryOf(server.port(), "large");
  printf("Peak memory: %ld KB; for 1 MB %ld KB; %.2f times (at most 1.2)\n", large, small,
         double(large) / double(small));
}
