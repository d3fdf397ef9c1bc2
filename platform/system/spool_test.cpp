// Tests of the spool, which holds content in memory or in a file.
#include "platform/system/spool.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

using sys::Spool;

// Asks for ten bytes more than there are, so Read has to stop at the end by itself.
std::string Content(Spool& spool) {
  std::string content(spool.size() + 10, '?');
  content.resize(spool.Read(0, content.data(), content.size()).value());
  return content;
}

// The same steps in memory and, behind enough bytes in front, in a file.
TEST(SpoolTest, HoldsWhatWasWrittenInMemoryAndInAFile) {
  const testing_support::TestInstallation installation;
  // With nothing in front all steps stay in memory. With 65536 bytes the limit is just reached,
  // and the next write moves the content to a file.
  for (const size_t front : {size_t(0), Spool::kMemoryLimit}) {
    Spool spool;
    std::string expected(front, 'f');
    EXPECT_TRUE(spool.Write(0, expected.data(), expected.size()));
    EXPECT_TRUE(spool.Write(front + 3, "abc", 3));
    EXPECT_TRUE(spool.Write(front + 4, "X", 1));
    // The write at 3 leaves a gap of three zeros, and the X then replaces the b of "abc".
    EXPECT_EQ(Content(spool), expected + std::string("\0\0\0aXc", 6));
    EXPECT_EQ(spool.memory().size() == spool.size(), front == 0);
    EXPECT_TRUE(spool.SetSize(front + 4));
    // Growing again must bring zeros, not the "Xc" that was cut off.
    EXPECT_TRUE(spool.SetSize(front + 6));
    EXPECT_EQ(Content(spool), expected + std::string("\0\0\0a\0\0", 6));
    EXPECT_TRUE(spool.SetSize(0));
    EXPECT_TRUE(spool.Write(0, "new", 3));
    EXPECT_EQ(Content(spool), "new");
    EXPECT_TRUE(std::filesystem::is_empty(sys::TempFolder()));
  }
}

TEST(SpoolTest, NeedsItsFolderOnlyForLargeContent) {
  // The folder doesn't exist, which goes unnoticed up to the limit; one byte more needs the file
  // and fails.
  Spool spool("/no/such/folder");
  const std::string content(Spool::kMemoryLimit, 'x');
  EXPECT_TRUE(spool.Write(0, content.data(), content.size()));
  EXPECT_FALSE(spool.Write(content.size(), "x", 1));
  EXPECT_EQ(sys::LastError(), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(Content(spool), content);
  // The end would wrap around to 1 and seem to fit into memory.
  EXPECT_FALSE(spool.Write(~0ull, "xx", 2));
}

TEST(SpoolTest, KeepsItsContentOnAFullDisk) {
  const testing_support::TestInstallation installation;
  Spool spool;
  std::string expected(Spool::kMemoryLimit + 1, 'a');
  EXPECT_TRUE(spool.Write(0, expected.data(), expected.size()));
  {
    // Leaves room for ten more bytes, so a part of the write below can arrive before it fails.
    const testing_support::FullDisk full(expected.size() + 10);
    EXPECT_FALSE(spool.Write(expected.size(), expected.data(), 100));
    EXPECT_EQ(sys::LastError(), ERROR_DISK_FULL);
  }
  EXPECT_EQ(Content(spool), expected);
  // Those bytes would show here as letters if the failed write had not cut them off.
  EXPECT_TRUE(spool.SetSize(expected.size() + 20));
  EXPECT_EQ(Content(spool), expected + std::string(20, '\0'));
}

}  // namespace
