// Saved bags that were cut, altered or made up: each ends in a result code, and takes no memory that it did not bring.
#include <sys/resource.h>

#include <random>

#include "msgobjects/valuebag/bag_testing.h"

namespace {

using namespace valuebag_testing;
using namespace std::string_literals;

const std::string kEntry = "\1\0\0\0\2\0\0\0\0\0"s;  // one entry with the empty name; its value follows

struct Case {
  const char* what;
  std::string bytes;
  HRESULT result;
};

TEST(DamagedBag, EndsInTheRightCode) {
  const Case kCases[] = {
      {"no count", "\1\0"s, E_FAIL},
      {"a count without entries", "\1\0\0\0"s, E_FAIL},
      {"an empty value", kEntry + "\0\0\2\0\0\0\0\0"s, DISP_E_TYPEMISMATCH},
      {"an object", kEntry + "\x0D\0\0\0\0\0\0\0\0\0"s, DISP_E_TYPEMISMATCH},
      {"an array of reals of four bytes", kEntry + "\4\x20\0\0\0\0"s, DISP_E_TYPEMISMATCH},
      {"an odd length", kEntry + "\10\0\3\0\0\0a\0\0"s, E_FAIL},
      {"a text of 4 GB", kEntry + "\10\0\xFE\xFF\xFF\xFF"s + "a\0"s, E_FAIL},
      {"an array of 4 GB", kEntry + "\x11\x20\xFF\xFF\xFF\x7F\1\0\0\0\xFF\xFF\xFF\x7F\0\0\0\0abc"s, E_FAIL},
      {"four dimensions", kEntry + "\3\x20\0\0\0\0\4\0\0\0"s, E_UNEXPECTED},
      {"no dimensions", kEntry + "\3\x20\1\0\0\0\0\0\0\0\1\0\0\0"s, E_FAIL},
      {"more elements than the bounds say", kEntry + "\x11\x20\2\0\0\0\1\0\0\0\1\0\0\0\0\0\0\0ab"s, E_FAIL},
      {"a product of 2 to the 64th",
       kEntry + "\x11\x20\0\0\0\0\3\0\0\0\0\0\0\x80\0\0\0\0\0\0\0\x80\0\0\0\0\4\0\0\0\0\0\0\0"s, E_FAIL},
  };
  for (const Case& row : kCases) {
    SCOPED_TRACE(row.what);
    const auto bag = NewBag();
    Put(bag, u"old", Variant(1));
    EXPECT_EQ(LoadFrom(bag, row.bytes), row.result);
    EXPECT_EQ(Saved(bag), "\0\0\0\0"s);
  }
}

TEST(DamagedBag, KeepsWhatCameBefore) {
  const auto bag = NewBag();
  const std::string number = "\2\0\0\0\4\0\0\0a\0\0\0\3\0\5\0\0\0"s;
  EXPECT_EQ(LoadFrom(bag, number), E_FAIL);
  EXPECT_EQ(Get(bag, u"a").Number(), 5);

  // Of two values with one name the later one counts. A name ends at its first zero, a text may lack its last one.
  EXPECT_EQ(LoadFrom(bag, number + "\6\0\0\0a\0\0\0b\0\10\0\2\0\0\0x\0"s), S_OK);
  EXPECT_EQ(Get(bag, u"a").Text(), u"x");
}

TEST(DamagedBag, NeverHarmsTheProcess) {
  const std::string sound = Saved(BagOfEverything());
  std::mt19937 random(20261226);
  int loaded = 0;
  for (int round = 0; round < 5000; ++round) {
    std::string bytes = sound;
    for (ULONG changes = 1 + random() % 4; changes > 0 && !bytes.empty(); --changes) {
      const size_t at = random() % bytes.size();
      switch (random() % 4) {
        case 0:
          bytes[at] = char(random());
          break;
        case 1:
          bytes.replace(at, 4, "\xFE\xFF\xFF\xFF");
          break;
        case 2:
          bytes.erase(at, 1 + random() % 8);
          break;
        case 3:
          bytes.resize(at + 1);
          break;
      }
    }
    const auto bag = NewBag();
    loaded += SUCCEEDED(LoadFrom(bag, bytes));
    std::string again;
    EXPECT_EQ(SaveTo(bag, &again), S_OK);
  }
  EXPECT_GT(loaded, 0);
  EXPECT_LT(loaded, 5000);
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  EXPECT_LT(usage.ru_maxrss, 1024 * 1024);  // KB
}

}  // namespace
