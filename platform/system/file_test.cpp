// Tests of how files are opened, shared and replaced.
#include "platform/system/file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "platform/system/error.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

using sys::Disposition;
using sys::File;
using sys::LastError;
using sys::OpenOptions;
using testing::ElementsAre;
using testing::IsEmpty;

// GoogleTest builds a new fixture for each test. Tests that list the folder count on finding only
// what they made themselves.
class FileTest : public testing::Test {
 protected:
  std::string Path(const std::string& name) const { return installation_.folder() + "/temp/" + name; }
  // Replaces a file that is there already, so a second call with the same name resets its content.
  std::string Make(const std::string& name, std::string_view content = "") const {
    EXPECT_TRUE(sys::ReplaceFile(Path(name), content));
    return Path(name);
  }
  std::vector<std::string> Find(std::string_view pattern) const {
    std::vector<std::string> names;
    // When the folder cannot be read, value() throws and the test fails, instead of passing for an
    // empty folder.
    const auto found = sys::FindFiles(Path(""), pattern);
    for (const sys::FoundFile& file : found.value()) names.push_back(file.name);
    return names;
  }

  testing_support::TestInstallation installation_;
};

TEST_F(FileTest, OpensByDisposition) {
  const struct {
    Disposition disposition;
    // 0 stands for an open that succeeds.
    DWORD missing;  // error when there is no file
    DWORD existing;
    const char* content;  // of an existing file afterwards
  } cases[] = {
      {Disposition::kCreateNew, 0, ERROR_FILE_EXISTS, "old"},        {Disposition::kCreateAlways, 0, 0, ""},
      {Disposition::kOpenExisting, ERROR_FILE_NOT_FOUND, 0, "old"},  {Disposition::kOpenAlways, 0, 0, "old"},
      {Disposition::kTruncateExisting, ERROR_FILE_NOT_FOUND, 0, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(int(c.disposition));
    const OpenOptions options{.disposition = c.disposition, .write = true};
    // The existing file is written anew for each case, since kCreateAlways and kTruncateExisting
    // leave it empty.
    const std::string missing = Path("missing"), existing = Make("existing", "old");
    File file;
    EXPECT_EQ(file.Open(missing, options) ? 0 : LastError(), c.missing);
    // Deleting succeeds only if the open made a file, and it also clears the name for the next
    // case.
    EXPECT_EQ(file.is_open(), sys::DeleteFile(missing));
    EXPECT_EQ(file.Open(existing, options) ? 0 : LastError(), c.existing);
    // Reading works while `file` is still open, because both opens share.
    EXPECT_EQ(sys::ReadWholeFile(existing), c.content);
  }
  File file;
  EXPECT_FALSE(file.Open(Path("no/folder"), {.disposition = Disposition::kOpenAlways, .write = true}));
  EXPECT_EQ(LastError(), ERROR_PATH_NOT_FOUND);
  // This path is the folder itself. The system opens it for reading, but Lock refuses folders with
  // EISDIR, which becomes ERROR_ACCESS_DENIED.
  EXPECT_FALSE(file.Open(Path(""), {}));
  EXPECT_EQ(LastError(), ERROR_ACCESS_DENIED);
}

TEST_F(FileTest, GivesTheAccessThatWasAskedFor) {
  const std::string path = Make("a", "old");
  char byte;
  File file;
  ASSERT_TRUE(file.Open(path, {.read = true, .write = false}));
  // The system answers EBADF both here and on a closed file. FailTransfer tells them apart by the
  // descriptor: one that is open means denied access, -1 an invalid handle.
  EXPECT_FALSE(file.Write("x"));
  EXPECT_EQ(LastError(), ERROR_ACCESS_DENIED);
  ASSERT_TRUE(file.Open(path, {.read = false, .write = true}));
  EXPECT_FALSE(file.Read(&byte, 1));
  EXPECT_EQ(LastError(), ERROR_ACCESS_DENIED);
  file.Close();
  EXPECT_FALSE(file.Read(&byte, 1));
  EXPECT_EQ(LastError(), ERROR_INVALID_HANDLE);
}

TEST_F(FileTest, SharesWithAllOrNobodyWhateverTheProcess) {
  const std::string path = Make("a", "precious");
  // With kCreateAlways a refused open would show at once if it emptied the file before it held the
  // lock; "precious" must survive.
  const OpenOptions alone{.disposition = Disposition::kCreateAlways, .write = true, .share = false};
  const OpenOptions shared{.disposition = Disposition::kOpenExisting};
  const auto result = [&](const OpenOptions& options) {
    // Closed on return, so an open that succeeds leaves no lock behind for the next check.
    File other;
    return other.Open(path, options) ? 0 : LastError();
  };
  const auto result_elsewhere = [&](const OpenOptions& options, DWORD expected) {
    // The comparison is made in the child, because the error number belongs to the thread that
    // failed there.
    return testing_support::Child([&] { return result(options) == expected; }).Succeeds();
  };
  File file;
  ASSERT_TRUE(file.Open(path, shared));
  EXPECT_EQ(result(shared), 0);
  EXPECT_EQ(result(alone), ERROR_SHARING_VIOLATION);
  EXPECT_TRUE(result_elsewhere(alone, ERROR_SHARING_VIOLATION));
  EXPECT_EQ(sys::ReadWholeFile(path), "precious");

  // Open closes the file first and so gives up its own shared lock, which would otherwise stand in
  // the way of the exclusive one.
  ASSERT_TRUE(file.Open(path, {.share = false}));
  EXPECT_EQ(result(shared), ERROR_SHARING_VIOLATION);
  EXPECT_TRUE(result_elsewhere(shared, ERROR_SHARING_VIOLATION));
  // A copy of the descriptor in another process doesn't hold the file any longer than its owner.
  int pipe_ends[2];
  ASSERT_EQ(pipe(pipe_ends), 0);
  // The child waits for a byte that is sent only after the next check, so its copy of the
  // descriptor is still open then. Closing alone would leave the lock with that copy; the LOCK_UN
  // in File::Close releases it for both.
  testing_support::Child child([&] { return read(pipe_ends[0], pipe_ends, 1) == 1; });
  file.Close();
  EXPECT_EQ(result(alone), 0);
  EXPECT_EQ(write(pipe_ends[1], "", 1), 1);
  close(pipe_ends[0]);
  close(pipe_ends[1]);
}

// Each holder creates the lock file and removes it again, the moment at which another may just have opened it.
TEST_F(FileTest, AFileDeletedOnCloseStillKeepsOthersOut) {
  const OpenOptions options{
      .disposition = Disposition::kOpenAlways, .write = true, .share = false, .delete_on_close = true};
  std::atomic<int> holders = 0, held = 0;
  std::atomic<bool> overlap = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      // The count is checked before the lock is taken, so all four threads may pass at 499 and the
      // total may end at 503.
      while (held < 500) {
        File file;
        // Failing is normal here while another thread holds the lock; the loop just tries again.
        if (!file.Open(Path("lock"), options)) continue;
        if (++holders > 1) overlap = true;
        std::this_thread::sleep_for(std::chrono::microseconds(10));
        ++held;
        // Must come before `file` is destroyed at the end of the block. Counted down after the
        // unlocking, the next holder could be seen beside this one without any overlap.
        --holders;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_FALSE(overlap);
  EXPECT_FALSE(sys::FileExists(Path("lock")));
}

TEST_F(FileTest, NewOnesArePrivateUnlessAGroupSharesThem) {
  // Lets the group's bits through: 0660 stays 0660, while a mask of 0022 would make it 0640. The
  // mask belongs to the whole process and is put back at the end.
  const mode_t before = umask(0007);
  File file;
  // Asks by path and not by descriptor, so after ReplaceFile it sees the new file, although `file`
  // still has the old one open.
  const auto mode = [&] { return std::filesystem::status(file.path()).permissions(); };
  ASSERT_TRUE(file.Open(Path("a"), {.disposition = Disposition::kCreateNew, .write = true}));
  EXPECT_EQ(mode(), std::filesystem::perms(0600));
  ASSERT_TRUE(file.Open(Path("b"), {.disposition = Disposition::kCreateNew, .write = true, .mode = sys::kGroupFile}));
  EXPECT_EQ(mode(), std::filesystem::perms(0660));
  EXPECT_TRUE(sys::ReplaceFile(file.path(), "new version"));
  EXPECT_EQ(mode(), std::filesystem::perms(0660));
  EXPECT_TRUE(sys::MakeFolder(Path("c")));
  EXPECT_EQ(std::filesystem::status(Path("c")).permissions(), std::filesystem::perms(0700));
  umask(before);
}

TEST_F(FileTest, AFullDiskCostsNoOldContent) {
  const std::string path = Make("a", "old");
  {
    // The block ends the shortage before the old content is read and the folder listed.
    const testing_support::FullDisk full(1000);
    EXPECT_FALSE(sys::ReplaceFile(path, std::string(2000, 'x')));
    EXPECT_EQ(LastError(), ERROR_DISK_FULL);
  }
  EXPECT_EQ(sys::ReadWholeFile(path), "old");
  // Hidden files would be listed too, so this also shows that no half-written file was left beside
  // the old one.
  EXPECT_THAT(Find("*"), ElementsAre("a"));
}

TEST_F(FileTest, MovesOverAnotherOnlyWhenTold) {
  const std::string a = Make("a", "a"), b = Make("b", "b");
  EXPECT_FALSE(sys::MoveFile(a, b, false));
  EXPECT_EQ(LastError(), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(sys::ReadWholeFile(b), "b");
  EXPECT_TRUE(sys::MoveFile(a, b, true));
  EXPECT_EQ(sys::ReadWholeFile(b), "a");
  // The move before has taken `a` away, so now the source is missing; in the next one it is the
  // target's folder.
  EXPECT_FALSE(sys::MoveFile(a, b, true));
  EXPECT_EQ(LastError(), ERROR_FILE_NOT_FOUND);
  EXPECT_FALSE(sys::MoveFile(b, Path("no/folder"), true));
  EXPECT_EQ(LastError(), ERROR_PATH_NOT_FOUND);
}

TEST_F(FileTest, MovesToAnotherDiskWhole) {
  // mkdtemp writes the name it chose over the X's. The test needs a file system other than that of
  // the installation, so that a mere rename cannot do the move.
  std::string folder = "/dev/shm/quillon-XXXXXX";
  ASSERT_TRUE(mkdtemp(folder.data())) << "/dev/shm is no second disk";
  const std::string content(600'000, 'x');
  const std::string from = Make("a", content), to = folder + "/a";
  const auto written = sys::LastWriteTime(from);
  {
    // Of the 600,000 bytes only part fits, so the copying breaks off midway: the original must
    // stay and no partial copy may be left.
    const testing_support::FullDisk full(500'000);
    EXPECT_FALSE(sys::MoveFile(from, to, false));
  }
  EXPECT_TRUE(sys::FileExists(from));
  EXPECT_THAT(*sys::FindFiles(folder, "*"), IsEmpty());
  EXPECT_TRUE(sys::MoveFile(from, to, false));
  EXPECT_FALSE(sys::FileExists(from));
  EXPECT_EQ(sys::ReadWholeFile(to), content);
  // A copy would by itself bear the time of the copying, so the move has to carry the old time
  // over.
  EXPECT_EQ(sys::LastWriteTime(to), written);
  EXPECT_FALSE(sys::MoveFile(Make("a"), to, false));
  EXPECT_EQ(LastError(), ERROR_ALREADY_EXISTS);
  std::filesystem::remove_all(folder);
}

TEST_F(FileTest, FindsRoomOnTheDisk) {
  // Even one byte asks for the reserve: 16,777,216 / 3 + 1 = 5,592,406, times 3 is 16,777,218
  // bytes that must be free in /tmp.
  EXPECT_TRUE(sys::HasRoomFor(1, "/tmp"));
  EXPECT_FALSE(sys::HasRoomFor(ULONGLONG(1) << 60, "/tmp"));
  EXPECT_FALSE(sys::HasRoomFor(0, "/proc"));  // where nothing is free
}

TEST_F(FileTest, IsFoundByPattern) {
  for (const char* name : {"b.TXT", "a.txt", "C", ".hidden", "É.txt"}) Make(name);
  ASSERT_TRUE(sys::MakeFolder(Path("folder")));
  // The target is relative to the folder that holds the link, not to the working directory.
  std::filesystem::create_symlink("folder", Path("link"));
  // Sorting by folded name puts "b.TXT" before "C". "C" and "folder" match although they have no
  // dot.
  EXPECT_THAT(Find("*.*"), ElementsAre(".hidden", "a.txt", "b.TXT", "C", "folder", "link", "É.txt"));
  // The É takes two bytes in UTF-8 and still counts as one character for the question mark.
  EXPECT_THAT(Find("?.txt"), ElementsAre("a.txt", "b.TXT", "É.txt"));
  EXPECT_THAT(Find("é.*"), ElementsAre("É.txt"));
  const sys::FoundFile link = sys::FindFiles(Path(""), "link")->at(0);
  EXPECT_TRUE(link.is_link && link.is_folder);
  EXPECT_FALSE(sys::FindFiles(Path("none"), "*"));
  EXPECT_EQ(LastError(), ERROR_PATH_NOT_FOUND);
}

// Among the cases, "*ab" on "abab" needs the star to go on past the first "ab", "a*?b" needs a
// character between the two letters, and a bracket is an ordinary character.
TEST(PatternTest, Matches) {
  const struct {
    const char *name, *pattern;
    bool matches;
  } cases[] = {
      {"abc", "*", true},     {"abc", "*.*", true},  {"abc", "A?C", true},     {"abc", "a?", false},
      {"a.b.c", "*.c", true}, {"abab", "*ab", true}, {"aXbXc", "a*x*c", true}, {"abc", "abc*", true},
      {"abc", "", false},     {"", "*", true},       {"a😀b", "a?b", true},     {"a[b", "a[b", true},
      {"ab", "a*?b", false},  {"x*y", "x*y", true},
  };
  for (const auto& c : cases)
    EXPECT_EQ(sys::MatchesPattern(c.name, c.pattern), c.matches) << c.name << " " << c.pattern;
  // Ten stars each followed by an "a" can be spread over 250 letters in more than 10^17 ways, and
  // no "b" ever comes. A matcher that tried them all would not finish.
  EXPECT_FALSE(sys::MatchesPattern(std::string(250, 'a'), "*a*a*a*a*a*a*a*a*a*a*b"));
}

TEST_F(FileTest, TimesKeepTheirFractions) {
  const std::string path = Make("a");
  // The first is the time of access, the second that of writing. Counted from 1601 in steps of 100
  // ns, the latter is (11,644,473,600 + 1,000,000,000) * 10,000,000 + 1,234,567.
  const timespec times[] = {{0, 0}, {1'000'000'000, 123'456'700}};
  ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
  // 2001-09-09 01:46:40.1234567
  EXPECT_EQ(sys::LastWriteTime(path), 126'444'736'001'234'567u);
  EXPECT_EQ(sys::FindFiles(Path(""), "a")->at(0).written, 126'444'736'001'234'567u);
}

}  // namespace
