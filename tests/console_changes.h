// The table "a setting changes the next mail". A row says what a person does in the console, names a mail, and what
// must become of it before and after; ./quillon serve runs meanwhile. Any file tests/console_*_test.cpp may bring rows:
//
//   const Change kChanges[] = {{.name = "...", .change = [](Scene& scene) { ... }, .before = Refused, .after = Clean}};
//   INSTANTIATE_TEST_SUITE_P(Lists, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());
#pragma once

#include <gmock/gmock.h>

#include <any>

#include "console/testing/console_driver.h"
#include "tests/served_suite.h"

namespace suite_testing {

// The server, and the console with all its pages.
class Scene : public ServedSuite, public console::ConsoleDriver {
 public:
  // The scene's one object of a kind, such as a DNS server; made at the first call.
  template <class Helper>
  Helper& The() {
    for (const std::any& kept : helpers_)
      if (const auto* helper = std::any_cast<std::shared_ptr<Helper>>(&kept)) return **helper;
    return *std::any_cast<std::shared_ptr<Helper>>(helpers_.emplace_back(std::make_shared<Helper>()));
  }

 private:
  std::vector<std::any> helpers_;
};

// Sends the mail, and expects what becomes of it.
using Fate = std::function<void(Scene&, const Letter&)>;
void Refused(Scene& scene, const Letter& letter);
void Clean(Scene& scene, const Letter& letter);  // it arrives as it was sent
void Tagged(Scene& scene, const Letter& letter);
Fate ArrivesWith(std::string text);

struct Change {
  const char* name;
  std::function<void(Scene&)> prepare = {};  // before the server starts
  std::function<void(Scene&)> change;        // sheets that it leaves open are closed with OK
  Letter mail = {};
  Fate before, after;
};
inline void PrintTo(const Change& change, std::ostream* out) {
  *out << change.name;
}

class ConsoleChangeTest : public testing::TestWithParam<Change> {};

}  // namespace suite_testing
