// Tests of writing and unpacking ZIP archives, also damaged ones.
#include "platform/zip/archive.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/server_process.h"
#include "platform/zip/testing.h"

namespace zipfile {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::FilesIn;

class ArchiveTest : public testing::Test {
 protected:
  ArchiveTest() { sys::MakeFolder(out_); }
  std::string Path(const std::string& name) const { return sys::JoinPath(tools_.folder(), name); }
  // Gives nothing when `run` succeeds, which equals no cause and so fails the comparison.
  // Exceptions of other types pass through.
  static std::optional<Error::Cause> CauseOf(const std::function<void()>& run) {
    try {
      run();
      return std::nullopt;
    } catch (const Error& error) {
      return error.cause();
    }
  }

  // Has to come before out_, which Path() derives from the folder of this member.
  const testing_support::ServerProcess tools_;
  const std::string out_ = Path("out");
  // These 200,003 bytes are more than three blocks of 65,536, so reading takes a fourth round, and
  // "end" is lost if the last piece is.
  const std::string text_ = std::string(200'000, 'a') + "end";
};

TEST_F(ArchiveTest, UnzipAcceptsOurs) {
  Archive::Create(Path("out/a.zip"), {tools_.Write("in/long.xml", text_), tools_.Write("in/empty", "")});
  // A single small file shows both that the content was compressed and that no draft was left
  // beside the archive.
  EXPECT_THAT(FilesIn(out_), ElementsAre(testing::SizeIs(testing::Lt(2000))));
  // The mode is that of the draft, which libzip has taken over.
  EXPECT_EQ(std::filesystem::status(Path("out/a.zip")).permissions(), std::filesystem::perms(0600));
  tools_.Run({"/usr/bin/unzip", "-t", "out/a.zip"});
  tools_.Run({"/usr/bin/unzip", "out/a.zip", "-d", "back"});
  EXPECT_THAT(FilesIn(Path("back")), ElementsAre("", text_));
}

TEST_F(ArchiveTest, ReadsThoseOfZipAndWritesThroughNoLink) {
  tools_.Write("in/long", text_);
  const std::string other = tools_.Write("other", "untouched");
  for (const std::string method : {"store", "deflate", "bzip2"}) {
    tools_.Run({"/usr/bin/zip", "-r", "-Z", method, method + ".zip", "in"});
    Archive archive(Path(method + ".zip"));
    // The recursive run also stores the folder "in/" itself, as entry 0; the file comes after it.
    ASSERT_EQ(archive.count(), 2u);
    EXPECT_TRUE(archive.IsFolder(0));
    EXPECT_EQ(archive.Name(1), "in/long");
    // A limit of exactly the entry's size must not count as exceeded.
    EXPECT_EQ(archive.Test(1, text_.size()), text_.size());
    // The name to extract to is already a link to `other`. The link has to be replaced; writing
    // through it would change the other file.
    std::filesystem::create_symlink(other, Path("out/" + method));
    archive.Extract(1, out_, method);
  }
  EXPECT_THAT(FilesIn(out_), ElementsAre(text_, text_, text_));
  EXPECT_EQ(sys::ReadWholeFile(other), "untouched");
}

TEST_F(ArchiveTest, NothingComesOutOfADamagedOne) {
  const std::string sound = Zipped({{"a", "content"}});
  EXPECT_EQ(Archive(tools_.Write("a.zip", sound)).Test(0), 7u);
  // Cutting 10 bytes breaks the record of 22 that ends the archive. The size errors make the entry
  // of 7 bytes declare 6 and 8, one for each of the two comparisons in Read.
  const std::pair<const char*, std::string> kCases[] = {
      {"empty", ""},
      {"a page", "<html>Not found</html>"},
      {"cut", sound.substr(0, sound.size() - 10)},
      {"checksum", Zipped({{.name = "a", .content = "content", .checksum_error = 1}})},
      {"longer than declared", Zipped({{.name = "a", .content = "content", .size_error = -1}})},
      {"shorter than declared", Zipped({{.name = "a", .content = "content", .size_error = 1}})},
      {"a link", Zipped({{"a", "/etc/passwd", S_IFLNK}})},
  };
  // Test and Extract both have to refuse, and the folder is looked at only after all cases, so a
  // piece left by any of them would show.
  for (const auto& [what, bytes] : kCases) {
    const std::string path = tools_.Write("a.zip", bytes);
    EXPECT_EQ(CauseOf([&] { Archive(path).Test(0); }), Error::kDamaged) << what;
    EXPECT_EQ(CauseOf([&] { Archive(path).Extract(0, out_, "a"); }), Error::kDamaged) << what;
  }
  EXPECT_THAT(FilesIn(out_), IsEmpty());
}

TEST_F(ArchiveTest, WhatFailsHalfwayLeavesNothing) {
  // The entry's own name leads out of the folder, but its content is sound, so the later cases can
  // extract it as "a" and fail for their own reasons.
  const std::string path = tools_.Write("a.zip", Zipped({{"../a", text_}}));
  const std::string file = tools_.Write("file", text_);
  const std::string made = Path("out/a.zip");
  // Signalled from the start and used by two calls, so the first wait must not reset it.
  sys::Event stop(true, true);
  EXPECT_EQ(CauseOf([&] { Archive(path).Extract(0, out_, Archive(path).Name(0)); }), Error::kDamaged);
  // One byte too few: three blocks, 196,608 bytes, are written before the fourth goes over the
  // limit, so a partial file has to be removed.
  EXPECT_EQ(CauseOf([&] { Archive(path).Extract(0, out_, "a", text_.size() - 1); }), Error::kTooLarge);
  EXPECT_EQ(CauseOf([&] { Archive(path, &stop).Extract(0, out_, "a"); }), Error::kStopped);
  EXPECT_EQ(CauseOf([&] { Archive missing(Path("missing")); }), Error::kSystem);
  EXPECT_EQ(CauseOf([&] { Archive::Create(made, {file}, &stop); }), Error::kStopped);
  // The first file can be packed and the second cannot, so the failure comes with work already
  // begun.
  EXPECT_EQ(CauseOf([&] { Archive::Create(made, {file, Path("missing")}); }), Error::kSystem);
  EXPECT_EQ(CauseOf([&] { Archive::Create(made, {}); }), Error::kSystem);
  // Stays in force until the end of the test, so the cases that need room on the disk have to come
  // before it.
  const testing_support::FullDisk full(100);
  EXPECT_EQ(CauseOf([&] { Archive(path).Extract(0, out_, "a"); }), Error::kSystem);
  EXPECT_EQ(CauseOf([&] { Archive::Create(made, {file}); }), Error::kSystem);
  EXPECT_THAT(FilesIn(out_), IsEmpty());
}

}  // namespace
}  // namespace zipfile
