// Tests of the flush of a folder that several threads share.
#include "platform/system/folder_flush.h"

#include <gtest/gtest.h>

#include <list>

#include "platform/system/error.h"
#include "platform/system/threads.h"
#include "platform/testing/installation.h"

namespace {

TEST(FolderFlushTest, AllWhoShareAFlushLearnHowItEnded) {
  const testing_support::TestInstallation installation;
  std::list<sys::Thread> threads;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20; ++round) {
        EXPECT_TRUE(sys::FlushFolder(installation.folder()));
        // Clearing the error first proves that the failing call sets it in this very thread, even
        // if another thread did the flush.
        sys::SetLastError(ERROR_SUCCESS);
        EXPECT_FALSE(sys::FlushFolder(installation.folder() + "/missing"));
        // The missing folder already fails to open, and that error must reach all threads that
        // joined.
        EXPECT_EQ(sys::LastError(), ERROR_FILE_NOT_FOUND);
      }
    });
  }
}

}  // namespace
