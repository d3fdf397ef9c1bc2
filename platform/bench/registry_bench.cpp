// How long a setting takes to read while the registry grows: settings are polled, so its size must not matter.
#include <cstdio>
#include <cstdlib>

#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

constexpr int kValuesOfAKey = 100;
constexpr int kReads = 100'000;

void Fill(int first_key, int end_key) {
  for (int i = first_key; i < end_key; ++i) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Bench\\Key" + text::FromUtf8(std::to_string(i)));
    for (int value = 0; value < kValuesOfAKey; ++value) {
      key.SetNumber(u"value" + text::FromUtf8(std::to_string(value)), value);
    }
  }
}

double MicrosecondsPerRead() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Bench\\Key0");
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kReads; ++i) {
    if (key.Number(u"value50") != 50u) std::abort();
  }
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() / kReads;
}

}  // namespace

int main() {
  // Filling it is a transaction a value; in memory that takes seconds.
  setenv("TMPDIR", "/dev/shm", 1);
  const testing_support::TestInstallation installation;
  Fill(0, 1);
  const double small = MicrosecondsPerRead();
  Fill(1, 1000);
  const double large = MicrosecondsPerRead();
  std::printf("reading one value: %.2f us among 100 values, %.2f us among 100,000 values\n", small, large);
}
