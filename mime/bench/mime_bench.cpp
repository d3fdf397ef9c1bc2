// Compares the MIME library with GMime 3 on folders of generated mails, and shows how its time and memory grow with the
// size of a mail. Each time is the best of five runs. The mails lie in TMPDIR.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "mime/bench/libraries.h"
#include "mime/bench/mails.h"
#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace fs = std::filesystem;

namespace {

using namespace mime_bench;

constexpr int kRuns = 5;
constexpr size_t kMegabyte = 1 << 20;
constexpr size_t kBytesPerKind = 40 * kMegabyte;
constexpr size_t kMailBytesPerMegabyte = kMegabyte / 57 * 78;  // of an attachment, as Base64 lines

void Print(const char* figure, double value, double target) {
  std::printf("%-60s %5.2f, target %.1f: %s\n", figure, value, target, value <= target ? "met" : "MISSED");
}

// False when GMime reads another tree, or not the new subject, from a mail that was written anew; or when writing that
// one once more changes it.
bool IsRewrittenWell(const fs::path& mail, const fs::path& target) {
  const std::string once = target / "once", twice = target / "twice";
  RewriteWithOurs(mail, once);
  RewriteWithOurs(once, twice);
  const Description before = Describe(mail), after = Describe(once);
  if (after.parts == before.parts && after.subject == kSubject &&
      sys::ReadWholeFile(once) == sys::ReadWholeFile(twice)) {
    return true;
  }
  std::fprintf(stderr, "%s became %s. GMime reads\n%s\n%sinstead of\n%s", mail.c_str(), once.c_str(),
               after.subject.c_str(), after.parts.c_str(), before.parts.c_str());
  return false;
}

// The time that a library takes to rewrite all mails of a folder.
struct Measurement {
  void (*rewrite)(const std::string& from, const std::string& to);
  fs::path mails;
  double seconds = 1e9;

  void Run(const fs::path& target) {
    fs::remove_all(target);
    fs::create_directory(target);
    const auto start = std::chrono::steady_clock::now();
    for (const fs::directory_entry& mail : fs::directory_iterator(mails)) {
      rewrite(mail.path(), target / mail.path().filename());
    }
    seconds = std::min(seconds, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
};

class Bench {
 public:
  explicit Bench(const fs::path& folder) : mails_(folder / "mails"), target_(folder / "target") {
    for (const Kind kind : kKinds) WriteMails(kind, kBytesPerKind, NewFolder(NameOf(kind)));
    fs::create_directory(target_);
  }

  bool AllMailsAreRewrittenWell() {
    for (const fs::directory_entry& mail : fs::recursive_directory_iterator(mails_)) {
      if (mail.is_regular_file() && !IsRewrittenWell(mail, target_)) return false;
    }
    return true;
  }

  void PrintMemory() {
    const double small = PeakMemory(1);
    const double large = PeakMemory(100);
    Print("peak memory, attachment of 100 MB / of 1 MB", large / small, 1.1);
  }

  // Both sides do the same work: ten small mails, or one that is ten times as large.
  void PrintGrowth() {
    for (int i = 0; i < 10; ++i) {
      const std::string name = std::to_string(i);
      WriteMailWithAttachment(10 * kMegabyte, NewFolder("10 MB") / name);
      WriteMailOfParts(1000, NewFolder("1,000 parts") / name);
    }
    WriteMailWithAttachment(100 * kMegabyte, NewFolder("100 MB") / "0");
    WriteMailOfParts(10000, NewFolder("10,000 parts") / "0");
    std::vector<Measurement> all;
    for (const char* name : {"10 MB", "100 MB", "1,000 parts", "10,000 parts"}) {
      all.push_back({RewriteWithOurs, mails_ / name});
    }
    RunInTurn(all);
    Print("time for each MB, mail of 100 MB / of 10 MB", all[1].seconds / all[0].seconds, 1.3);
    Print("time for each part, mail of 10,000 parts / of 1,000 parts", all[3].seconds / all[2].seconds, 1.3);
  }

  void PrintComparison() {
    std::vector<Measurement> all;
    for (const Kind kind : kKinds) {
      all.push_back({RewriteWithOurs, mails_ / NameOf(kind)});
      all.push_back({RewriteWithGMime, mails_ / NameOf(kind)});
    }
    RunInTurn(all);
    double ours = 0, gmime = 0;
    for (size_t i = 0; i < all.size(); i += 2) {
      ours += all[i].seconds;
      gmime += all[i + 1].seconds;
      std::printf("  %-20s ours %6.1f ms, GMime %6.1f ms: %.2f\n", all[i].mails.filename().c_str(),
                  all[i].seconds * 1e3, all[i + 1].seconds * 1e3, all[i].seconds / all[i + 1].seconds);
    }
    Print("time for the whole folder, ours / GMime", ours / gmime, 1.0);
  }

 private:
  fs::path NewFolder(const char* name) {
    fs::create_directories(mails_ / name);
    return mails_ / name;
  }

  // What else the machine does disturbs all of them alike.
  void RunInTurn(std::vector<Measurement>& all) {
    for (int run = 0; run < kRuns; ++run) {
      for (Measurement& measurement : all) measurement.Run(target_);
    }
  }

  // Of a process that rewrites one mail.
  double PeakMemory(size_t megabytes) {
    const fs::path mail = mails_ / "mail";
    WriteMailWithAttachment(megabytes * kMailBytesPerMegabyte, mail);
    const pid_t child = fork();
    if (child == 0) {
      RewriteWithOurs(mail, target_ / "mail");
      _exit(0);
    }
    rusage usage = {};
    int status = -1;
    if (wait4(child, &status, 0, &usage) != child || status != 0) throw std::runtime_error("a mail was not rewritten");
    return double(usage.ru_maxrss);
  }

  const fs::path mails_;
  const fs::path target_;
};

}  // namespace

int main() {
  const testing_support::TestInstallation installation;
  Bench bench(installation.folder());
  // In a process of its own: this one has to stay small, since the processes whose memory is measured begin as it is.
  if (!testing_support::Child([&] { return bench.AllMailsAreRewrittenWell(); }).Succeeds()) return 1;
  bench.PrintMemory();
  bench.PrintGrowth();
  bench.PrintComparison();
}
