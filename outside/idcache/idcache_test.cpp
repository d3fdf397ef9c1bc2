// Tests of the cache of the last ids.
#include "outside/idcache/idcache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

TEST(MessageIdCacheTest, KeepsTheLastIds) {
  CMemMsgTrack ids(3);
  for (const char16_t* id : {u"<a@x>", u"<b@x>", u"<c@x>"}) EXPECT_TRUE(ids.Add(id));
  EXPECT_FALSE(ids.Add(u"<a@x>"));
  EXPECT_FALSE(ids.Find(u"<A@x>"));
  EXPECT_TRUE(ids.Add(u"<d@x>"));
  EXPECT_FALSE(ids.Find(u"<a@x>"));
  for (const char16_t* id : {u"<b@x>", u"<c@x>", u"<d@x>"}) EXPECT_TRUE(ids.Find(id));
}

TEST(MessageIdCacheTest, TakesAnIdFromOneThreadOnly) {
  constexpr int kIds = 2000;
  CMemMsgTrack ids(kIds);
  std::atomic<int> added = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int id = 0; id < kIds; ++id) added += ids.Add(std::u16string(20, char16_t('a' + id)));
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(added, kIds);
}

}  // namespace
