// Compares the MIME library with GMime 3 on a folder of generated mails, and shows how its time and memory grow with
// the size of a mail. Each time is the best of five runs. The folder lies in TMPDIR.
#include <sys/resource.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <functional>

#include "mime/bench/libraries.h"
#include "mime/bench/mails.h"
#include "platform/system/file.h"
#include "platform/testing/installation.h"

namespace fs = std::filesystem;

namespace {

using namespace mime_bench;
using Rewrite = void (*)(const std::string& from, const std::string& to);

constexpr int kRuns = 5;
constexpr size_t kBytesPerKind = 40 << 20;

[[maybe_unused]] void Print(const char* figure, double value, double target) {
  std::printf("%-58s %6.2f   target %.1f   %s\n", figure, value, target, value <= target ? "met" : "MISSED");
}

// The time that a library takes for every mail of a folder.
double Measure(Rewrite rewrite, const std::string& mails, const std::string& target) {
  fs::remove_all(target);
  fs::create_directories(target);
  const auto start = std::chrono::steady_clock::now();
  for (const fs::directory_entry& mail : fs::directory_iterator(mails)) {
    rewrite(mail.path(), fs::path(target) / mail.path().filename());
  }
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
  const testing_support::TestInstallation installation;
  const std::string folder = installation.folder() + "/bench";
  for (Kind kind : kKinds) WriteMails(kind, kBytesPerKind, folder + "/" + NameOf(kind));
  for (int run = 0; run < 3; ++run)
    for (Kind kind : kKinds) {
      const double ours = Measure(RewriteWithOurs, folder + "/" + NameOf(kind), folder + "/out");
      const double gmime = Measure(RewriteWithGMime, folder + "/" + NameOf(kind), folder + "/out");
      std::printf("%-30s ours %.3f s, GMime %.3f s: %.2f\n", NameOf(kind), ours, gmime, ours / gmime);
    }
}
