#include "tests/bench/hostile_hunt.h"

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>

#include "platform/smtp/mailbox.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/bench/hostile_shapes.h"
#include "tests/bench/scan_host.h"
#include "tests/whole_suite.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;

constexpr size_t kSmall = 250'000, kLarge = 1'000'000;
constexpr int kRuns = 3;
constexpr double kMostForMegabyte = 1000, kMostGrowth = 9;  // milliseconds, and how often the small one's
// A small one that takes less takes no second when it is large, though its time grows with the square of its size.
constexpr double kHarmless = kMostForMegabyte * (kSmall * kSmall) / (double(kLarge) * kLarge);

class Hunter {
 public:
  Hunter() {
    suite_.Configure(u"UPDATE edt SET greylist = 0");  // it would refuse strangers' first mails
    suite_.Start();
    WholeSuite::WaitForServices();
    Measure("", "\r\n\r\nThe filters are loaded now.\r\n");
  }

  // `text` makes one of that size. Other programs take time, too, so only what is harmful each time is named.
  template <class Text>
  void Try(const Place& place, const std::string& what, Text text) {
    ++tried_;
    std::string harm;
    for (int run = 0; run < kRuns; ++run) {
      harm = HarmOf([&](size_t size) { return Measure(place.before, text(size) + place.after); });
      if (harm.empty()) return;
    }
    ++found_;
    std::printf("%-24s %-40s %s\n", place.name, what.c_str(), harm.c_str());
    std::fflush(stdout);
  }

  bool Report() const {
    std::printf("%zu shapes tried, %zu named\n", tried_, found_);
    return found_ == 0;
  }

 private:
  struct Cost {
    double milliseconds;  // of the processor, for the service and the scan host
    std::string harm;
  };

  template <class Measured>
  static std::string HarmOf(Measured cost) {
    const Cost small = cost(kSmall);
    if (small.harm.empty() && small.milliseconds < kHarmless) return "";
    const Cost large = cost(kLarge);
    const bool is_slow = large.milliseconds > kMostForMegabyte;
    const bool grows =
        large.milliseconds > kMostGrowth * small.milliseconds && large.milliseconds > kMostForMegabyte / 4;
    const std::string harm = small.harm.empty() ? large.harm : small.harm;
    if (!is_slow && !grows && harm.empty()) return "";
    return text::Format("%5d ms at 0.25 MB, %5d at 1 MB%s%s%s", int(small.milliseconds), int(large.milliseconds),
                        is_slow ? "  slow" : "", grows ? "  grows" : "", harm);
  }

  // As a stranger's mail comes, behind the server in front.
  Cost Measure(const std::string& before, const std::string& rest) {
    const pid_t service = suite_.service().id(), host = is_warm_ ? ScanHost(suite_.folder()) : 0;
    const double start = ProcessorMilliseconds(service) + ProcessorMilliseconds(host);
    const std::string trace = WholeSuite::Inbound({}).fields,
                      from = before.starts_with("From:") ? "" : "From: eve@example.com\r\n";
    testing_support::SmtpClient client(suite_.service().address(), WholeSuite::kGate);
    const std::string answer = client.SendMail("eve@example.com", {"bob@localhost"}, trace + from + before + rest);
    bool is_there = !answer.starts_with("250");
    ServedSuite::Within([&] { return is_there = is_there || TakeMail(); });
    const double end = ProcessorMilliseconds(service) + ProcessorMilliseconds(host);
    const bool has_host = !is_warm_ || ScanHost(suite_.folder()) == host;
    is_warm_ = true;
    return {end - start, !has_host ? "  ends the scan host" : is_there ? "" : "  never arrives"};
  }

  // Out of the inbox or the folder for junk.
  static bool TakeMail() {
    bool is_there = false;
    std::error_code none;
    for (const auto& file : fs::recursive_directory_iterator(smtp::MailboxFolder("bob@localhost"), none)) {
      if (file.is_regular_file(none) && file.path().parent_path().filename() == "new")
        is_there |= fs::remove(file.path(), none);
    }
    return is_there;
  }

  WholeSuite suite_;
  bool is_warm_ = false;
  size_t tried_ = 0, found_ = 0;
};

bool Holds(const Place& place, const std::string& what, const std::string& word) {
  return (std::string(place.name) + ": " + what).find(word) != word.npos;
}

void TryEach(Hunter* hunter, const std::string& word) {
  for (const Place& place : Places()) {
    for (const std::string& piece : Pieces()) {
      if (!Holds(place, Shown(piece), word)) continue;
      hunter->Try(place, Shown(piece), [&](size_t size) { return Fill(piece, size); });
    }
  }
}

void TryPairs(Hunter* hunter, const std::string& word, double minutes, unsigned seed) {
  std::mt19937 random(seed);
  const auto any = [&](const auto& all) -> const auto& {
    return all[random() % all.size()];
  };
  const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double, std::ratio<60>>(minutes);
  while (std::chrono::steady_clock::now() < end) {
    const Place& place = any(Places());
    const std::string &one = any(Pieces()), &other = any(Pieces());
    if (!Holds(place, "", word)) continue;
    const std::string names = Shown(one) + " and " + Shown(other);
    hunter->Try(place, names + ", in turn", [&](size_t size) { return Fill(one + other, size); });
    hunter->Try(place, names, [&](size_t size) { return Fill(one, size / 2) + Fill(other, size / 2); });
  }
}

}  // namespace

bool Hunt(const std::string& word, double minutes, unsigned seed) {
  Hunter hunter;
  minutes > 0 ? TryPairs(&hunter, word, minutes, seed) : TryEach(&hunter, word);
  return hunter.Report();
}

}  // namespace suite_testing
