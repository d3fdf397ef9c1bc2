// One bag in the hands of several threads.
#include <thread>

#include "msgobjects/valuebag/bag_testing.h"

namespace {

using namespace valuebag_testing;

// Every text in the bag consists of one letter; half an old and half a new one would show.
bool IsWhole(const Variant& value) {
  const std::u16string text = value.Text();
  return !text.empty() && text.find_first_not_of(text[0]) == std::u16string::npos;
}

TEST(SharedBag, ServesManyThreads) {
  const auto bag = NewBag();
  const char16_t* const kNames[] = {u"a", u"b", u"c"};
  for (const char16_t* name : kNames) Put(bag, name, Variant(u"ssss"));
  // Taken before the threads start, so that step 4 can bring back the names that step 2 removes.
  const std::string saved = Saved(bag);

  std::atomic<int> faults = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    // `i` is captured by value, as the loop changes it while the threads run.
    threads.emplace_back([&, i] {
      for (int round = 0; round < 1000; ++round) {
        const char16_t* name = kNames[round % 3];
        Variant value;
        char16_t found[8];
        Ptr<IPropertyBag> copy;
        std::string bytes;
        // In the same round the six threads take six different steps, so that unlike calls meet:
        // in round 0, thread 0 writes while thread 4 loads.
        switch ((round + i) % 6) {
          case 0:
            faults += Put(bag, name, Variant(std::u16string(1 + round % 300, char16_t(u'a' + i)))) != S_OK;
            break;
          case 1:
            // A failure is no fault here: another thread may have removed the name.
            if (SUCCEEDED(bag->Read(name, &value, nullptr))) faults += !IsWhole(value);
            break;
          case 2:
            faults += FAILED(bag->Write(name, nullptr));
            break;
          case 3:
            faults += SaveTo(bag, &bytes) != S_OK || LoadFrom(NewBag(), bytes) != S_OK;
            break;
          case 4:
            faults += LoadFrom(bag, saved) != S_OK;
            break;
          case 5:
            // The enumeration is shared, so other threads may move it between Reset and Next.
            // S_FALSE is therefore no fault, but a mixed text is.
            bag.As<IEnumProperties>()->Reset();
            if (bag.As<IEnumProperties>()->Next(found, 8, &value) == S_OK) faults += !IsWhole(value);
            faults += CopyPropertyHolder(bag.get(), copy.Out()) != S_OK;
            break;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(faults, 0);
}

}  // namespace
