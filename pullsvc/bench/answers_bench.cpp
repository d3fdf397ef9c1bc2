// Providers whose answers say a small thing over and over: what a visit then costs, and whether it comes to an end.
// Prints those that take over a second for each MB or grow faster than their size.
#include <cstdio>

#include "platform/testing/measure.h"
#include "pullsvc/service_test.h"
#include "tests/bench/hostile_shapes.h"

namespace pullsvc {
namespace {

constexpr size_t kSmall = 250'000, kLarge = 1'000'000;
constexpr double kMostForMegabyte = 1000, kHarmless = kMostForMegabyte / 16;  // milliseconds

class AnswersBench : public RoundTest {
 public:
  // Each answer of a visit; "" stands for the greeting.
  bool Run() {
    const struct {
      const char* command;
      const char* before;
      const char* after;
    } answers[] = {
        {"", "+OK ", "\r\n"},
        {"CAPA", "+OK\r\n", "\r\n.\r\n"},
        {"USER ann", "+OK ", "\r\n"},
        {"STAT", "+OK ", "\r\n"},
        {"UIDL", "+OK\r\n1 ", "\r\n.\r\n"},
        {"LIST 1", "+OK 1 ", "\r\n"},
        {"RETR 1", "+OK\r\n", "\r\n.\r\n"},
        {"RETR 1", "+OK\r\nFrom: ", "\r\n\r\ntext\r\n.\r\n"},
        {"RETR 1", "+OK\r\nFrom: ann@example.com\r\nTo: ", "\r\n\r\ntext\r\n.\r\n"},
        {"RETR 1", "-ERR ", "\r\n"},
    };
    bool is_all_harmless = true;
    for (const auto& [command, before, after] : answers) {
      for (const std::string& piece : suite_testing::Pieces()) {
        const auto cost = [&](size_t size) {
          return Visit(command, before + suite_testing::Fill(piece, size) + after);
        };
        const double small = cost(kSmall);
        if (small < kHarmless) continue;
        const double large = cost(kLarge);
        if (large < kMostForMegabyte && large < 7 * small) continue;
        std::printf("%-10s %s%s: %.0f ms at 0.25 MB, %.0f at 1 MB\n", command, before + 3,
                    suite_testing::Shown(piece).c_str(), small, large);
        is_all_harmless = false;
      }
    }
    return is_all_harmless;
  }

 private:
  void TestBody() override {}

  // Milliseconds of the processor, for both sides.
  double Visit(const std::string& command, const std::string& answer) {
    ScriptedPopServer server([&](const std::string& asked, LineSocket& client) {
      if (asked != command) return ScriptedPopServer::kAnswerAsUsual;
      client.Write(answer);
      return ScriptedPopServer::kAnswered;
    });
    server.Put("ann", kMail);
    configuration_.mailboxes.clear();
    Add(server.address());
    const double cost = testing_support::ProcessorMilliseconds([&] { manager_.Run(); });
    TakeSubmitted();
    return cost;
  }
};

}  // namespace
}  // namespace pullsvc

int main() {
  return pullsvc::AnswersBench().Run() ? 0 : 1;
}
