// Tests of the helpers for paths and files.
#include "common/util/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>

#include "common/util/file.h"
#include "common/util/file_list.h"
#include "common/util/path.h"
#include "common/util/unique_names.h"
#include "platform/system/installation.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

using namespace util;
using testing::MatchesRegex;

namespace {

class Files : public testing::Test {
 protected:
  std::string Path(const std::string& name) { return installation_.folder() + "/" + name; }
  std::string Make(const std::string& name, const std::string& content = "") {
    sys::File file;
    EXPECT_TRUE(file.Open(Path(name), {.disposition = sys::Disposition::kCreateAlways, .write = true}));
    EXPECT_TRUE(file.Write(content));
    return Path(name);
  }

  testing_support::TestInstallation installation_;
};

TEST(Paths, Texts) {
  const auto changed = [](std::string path, auto change) {
    std::u16string wide = text::FromUtf8(path);
    change(path);
    change(wide);
    EXPECT_EQ(text::ToUtf8(wide), path);
    return path;
  };
  const auto folder_of = [](auto& path) { HlpFolderOfPath(path); };
  EXPECT_EQ(changed("/a/b", folder_of), "/a/");
  EXPECT_EQ(changed("/a/b/", folder_of), "/a/");
  EXPECT_EQ(changed("/a", folder_of), "/");
  EXPECT_EQ(changed("a", folder_of), "a/");
  EXPECT_EQ(changed("/a", [](auto& path) { HlpAddBackslash(path); }), "/a/");
  EXPECT_EQ(changed("/a/", [](auto& path) { HlpAddBackslash(path); }), "/a/");
  EXPECT_EQ(changed("/a/", [](auto& path) { HlpRemoveBackslash(path); }), "/a");

  const auto to_bak = [](auto& path) { HlpReplaceExtension(path, "x.bak"); };
  EXPECT_EQ(changed("/mail.d/a.b.txt", to_bak), "/mail.d/a.b.bak");
  EXPECT_EQ(changed("/mail.d/scanhost", to_bak), "/mail.d/scanhost");

  EXPECT_TRUE(HlpHasExtension("file.TXT", ".txt"));
  EXPECT_TRUE(HlpHasExtension(u"file.TXT", u"txt"));
  EXPECT_TRUE(HlpHasExtension("file.txt"));
  EXPECT_FALSE(HlpHasExtension("/mail.d/file"));
  EXPECT_FALSE(HlpHasExtension("txt", "txt"));
  EXPECT_EQ(HlpFileNamePart(u"/a/b.c"), u"b.c");
  EXPECT_EQ(HlpFileNamePart("b.c"), "b.c");
  EXPECT_EQ(HlpExtensionPart("/a/b.c"), "c");
  EXPECT_EQ(HlpExtensionPart("/a.d/b"), "/a.d/b");
}

TEST_F(Files, BesideAModule) {
  const std::string folder = installation_.folder() + "/";
  const std::string program = folder + HlpFileNamePart(sys::ProgramPath());
  const struct {
    const char* file_name;
    const char* extension;
    const char* module;
    std::string path;
  } cases[] = {
      {"registrykey.ini", nullptr, "", folder + "registrykey.ini"},
      {"registrykey.ini", "bak", "", folder + "registrykey.bak"},
      {"", nullptr, "", folder},
      {nullptr, "bak", "", program + ".bak"},
      {nullptr, "bak", "simplelog.dll", folder + "simplelog.bak"},
  };
  for (const auto& [file_name, extension, module, path] : cases) {
    std::string found;
    EXPECT_TRUE(GetModuleSiblingPathA(file_name, extension, found, module));
    EXPECT_EQ(found, path);
  }
  std::u16string wide = u"unchanged";
  EXPECT_TRUE(GetModuleSiblingPathW(u"ä", nullptr, wide));
  EXPECT_EQ(wide, text::FromUtf8(folder + "ä"));
  EXPECT_FALSE(GetModuleSiblingPathW(nullptr, nullptr, wide));
}

TEST_F(Files, OpensByMode) {
  CHlpFile file, other;
  char data[4];
  size_t done = 0;
  EXPECT_FALSE(file.OpenA(Path("missing"), false, kReadFile | kShareAll));
  EXPECT_FALSE(file.OpenW(u"", false, kReadFile | kShareAll));
  ASSERT_TRUE(file.CreateW(text::FromUtf8(Path("ä")), kReadWriteFile));
  EXPECT_FALSE(other.OpenA(Path("ä"), false, kReadFile | kShareAll));
  EXPECT_TRUE(file.Write("abcdef", 6));
  EXPECT_TRUE(file.SeekFromEnd(-2));
  EXPECT_FALSE(file.Read(data, 3));
  EXPECT_TRUE(file.SeekFromCurrent(-3));
  EXPECT_EQ(file.Position(), 3);
  EXPECT_TRUE(file.Read(data, 4, &done));
  EXPECT_EQ(std::string_view(data, done), "def");
  EXPECT_FALSE(file.SeekFromStart(-1));

  ASSERT_TRUE(file.OpenA(Path("ä"), true, kWriteFile | kShareAll));
  EXPECT_EQ(file.Position(), 6);
  EXPECT_FALSE(file.Read(data, 1));
  file.Close();
  EXPECT_EQ(HlpGetFileSize(Path("ä")), 6);
}

template <class File>
class TextFiles : public Files {};
using Widths = testing::Types<char, char16_t>;
TYPED_TEST_SUITE(TextFiles, Widths);

TYPED_TEST(TextFiles, Lines) {
  using String = std::basic_string<TypeParam>;
  const auto text = [](std::string_view ascii) { return String(ascii.begin(), ascii.end()); };
  const std::string long_line(1000, 'x');
  TextFile<TypeParam> file;
  ASSERT_TRUE(file.CreateA(this->Path("lines"), kReadWriteFile));
  const LONGLONG unit = sizeof(TypeParam);
  EXPECT_EQ(file.WriteLine(text("first")), 5 * unit);
  EXPECT_EQ(file.WriteLine({}), -1);
  file.WriteLine(text(long_line));
  file.WriteLine(text("a\rb\nc"));
  file.WriteLine(text(""));
  const String rest = text("last");
  file.Write(rest.data(), rest.size() * unit);

  String line;
  file.SeekFromStart(0);
  EXPECT_EQ(file.ReadLine(line, 3), 3);
  EXPECT_EQ(file.ReadLine(line), 2);
  EXPECT_EQ(line, text("st"));
  EXPECT_EQ(file.LinePosition(), 3 * unit);
  EXPECT_EQ(file.Position(), 7 * unit);
  EXPECT_EQ(file.ReadLine(line), 1000);
  const LONGLONG third = file.Position();
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(file.ReadLine(line), 5);
    EXPECT_EQ(line, text("a\rb\nc"));
    EXPECT_EQ(file.LinePosition(), third);
    if (i == 0) file.SeekFromStart(third);
  }
  EXPECT_EQ(file.ReadLine(line), 0);
  EXPECT_EQ(file.ReadLine(line), 4);
  EXPECT_EQ(line, text("last"));
  EXPECT_EQ(file.ReadLine(line), -1);

  // What is written after a read follows the line, not what the buffer holds.
  file.SeekFromStart(0);
  file.ReadLine(line);
  file.WriteLine(text("second"));
  file.SeekFromStart(7 * unit);
  file.ReadLine(line);
  EXPECT_EQ(line, text("second"));
}

TEST_F(Files, Dumps) {
  constexpr size_t kPage = 4096;
  char* const pages =
      static_cast<char*>(mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(pages, MAP_FAILED);
  ASSERT_EQ(mprotect(pages + kPage, kPage, PROT_NONE), 0);
  char* const last_bytes = pages + kPage - 2;
  last_bytes[0] = '\n';
  last_bytes[1] = '\xE9';

  CHlpTextFile file;
  ASSERT_TRUE(file.CreateA(Path("dump"), kWriteFile));
  EXPECT_TRUE(file.WriteDump("ABCDEFGHIJKLMNOPabc", 19));
  EXPECT_TRUE(file.WriteDump(last_bytes, 3));
  EXPECT_FALSE(file.WriteDump(nullptr, 3));
  file.Close();
  munmap(pages, 2 * kPage);
  EXPECT_EQ(sys::ReadWholeFile(Path("dump")),
            " 00000000  41 42 43 44 45 46 47 48  49 4A 4B 4C 4D 4E 4F 50  ABCDEFGHIJKLMNOP\r\n"
            " 00000010  61 62 63 .. .. .. .. ..  .. .. .. .. .. .. .. ..  abc\r\n"
            " 00000000  0A E9 ?? .. .. .. .. ..  .. .. .. .. .. .. .. ..  .\u00E9 \r\n");
}

TEST_F(Files, ReadsBytes) {
  std::string content(5000, 'x');
  content[4096] = '\xFF';
  CHlpFile file;
  ASSERT_TRUE(file.OpenA(Make("bytes", content), false, kReadFile));
  CHlpByteReader reader;
  EXPECT_EQ(reader.NextByte(), -1);
  reader.Attach(file);
  std::string read;
  for (int byte; (byte = reader.PeekByte()) >= 0;) {
    EXPECT_EQ(reader.NextByte(), byte);
    read += static_cast<char>(byte);
  }
  EXPECT_EQ(read, content);
}

TEST_F(Files, AnswersAboutFiles) {
  const std::string file = Make("a.txt", "12345");
  ASSERT_TRUE(HlpCreateFolder(text::FromUtf8(Path("empty/"))));
  EXPECT_FALSE(HlpCreateFolder(Path("no/parent")));
  EXPECT_TRUE(HlpFileExists(file));
  EXPECT_TRUE(HlpFileExists(Path("*.TXT")));
  EXPECT_FALSE(HlpFileExists(Path("*.doc")));
  EXPECT_TRUE(HlpFolderExists(Path("empty")));
  EXPECT_FALSE(HlpFolderExists(file));
  EXPECT_EQ(HlpGetFileSize(Path("missing")), -1);
  EXPECT_GT(HlpGetDiskFreeSpace(Path("not/there/yet")), 0);
  EXPECT_EQ(HlpGetDiskFreeSpace(""), -1);

  const struct {
    LONGLONG distance;
    DWORD mode;
    bool done;
    LONGLONG size;
  } cases[] = {{3, kShrinkBy, true, 2},
               {3, kShrinkBy, false, 2},
               {8, kGrowBy, true, 10},
               {4, kResizeTo, true, 4},
               {9, 7, true, 4}};
  for (const auto& [distance, mode, done, size] : cases) {
    EXPECT_EQ(HlpResizeFile(file, distance, mode), done);
    EXPECT_EQ(HlpGetFileSize(file), size);
  }
  CHlpFile user;
  ASSERT_TRUE(user.OpenA(file, false, kReadFile | kShareAll));
  EXPECT_FALSE(HlpResizeFile(file, 0, kResizeTo));
}

TEST_F(Files, DeletesATreeAndNothingElse) {
  Make("kept");
  for (const char* folder : {"outside", "tree", "tree/.hidden", "tree/sub"}) ASSERT_TRUE(HlpCreateFolder(Path(folder)));
  for (const char* file : {"outside/kept", "tree/.file", "tree/.hidden/file", "tree/sub/file"}) Make(file);
  ASSERT_EQ(symlink(Path("outside").c_str(), Path("tree/link").c_str()), 0);
  ASSERT_EQ(symlink(Path("outside").c_str(), Path("link").c_str()), 0);

  EXPECT_TRUE(HlpDeleteTree(Path("tree/")));
  EXPECT_FALSE(HlpFileExists(Path("tree")));
  EXPECT_TRUE(HlpDeleteTree(Path("link/")));
  EXPECT_FALSE(HlpFileExists(Path("link")));
  EXPECT_TRUE(HlpFileExists(Path("outside/kept")));
  EXPECT_FALSE(HlpDeleteTree(Path("kept")));
  EXPECT_FALSE(HlpDeleteTree(""));
}

TEST_F(Files, DeletesTheFilesOfAFolder) {
  for (const char* folder : {"f", "f/sub"}) ASSERT_TRUE(HlpCreateFolder(Path(folder)));
  Make("f/a");
  Make("f/sub/b");
  EXPECT_TRUE(HlpDeleteFiles(Path("f"), false));
  EXPECT_FALSE(HlpFileExists(Path("f/a")));
  EXPECT_TRUE(HlpFileExists(Path("f/sub/b")));
  EXPECT_FALSE(HlpDeleteFiles(Path("f"), true));
  EXPECT_TRUE(HlpDeleteFiles(Path("f/sub"), true));
  EXPECT_FALSE(HlpFolderExists(Path("f/sub")));
}

TEST_F(Files, WaitsForAFile) {
  testing_support::TestClock clock;
  EXPECT_FALSE(HlpWaitForFile(Path("late"), 1200));
  EXPECT_GE(clock.Milliseconds(), 1200u);
  Make("late");
  EXPECT_TRUE(HlpWaitForFile(Path("late"), 0));
}

TEST_F(Files, UniqueNames) {
  std::string name, other, path;
  std::u16string wide;
  EXPECT_TRUE(HlpMakeUniqueFileName(installation_.folder(), "report.xml", &name, &path, "Q"));
  EXPECT_THAT(name, MatchesRegex("Q[0-9A-F]{8}\\.xml"));
  EXPECT_EQ(path, Path(name));
  EXPECT_TRUE(HlpMakeUniqueFileName(installation_.folder(), "xml", &other, nullptr, "Quillon"));
  EXPECT_THAT(other, MatchesRegex("Qui[0-9A-F]{8}\\.xml"));
  EXPECT_NE(name.substr(1), other.substr(3));
  EXPECT_TRUE(HlpMakeUniqueFileName("", "a.b/../../evil", nullptr, &path));
  EXPECT_EQ(path.find('/'), path.npos);
  EXPECT_FALSE(HlpMakeUniqueFileName("", "", &name, nullptr));
  EXPECT_FALSE(HlpMakeUniqueFileName("", "xml", nullptr, nullptr));

  EXPECT_TRUE(HlpMakeTempFileName(&wide, {}, u"mail.eml"));
  EXPECT_EQ(HlpExtensionPart(wide), u"eml");
  EXPECT_EQ(wide.find(text::FromUtf8(sys::TempFolder() + "/")), 0u);
  EXPECT_TRUE(HlpMakeTempFileName(&path, {}, "mail"));
  EXPECT_EQ(HlpExtensionPart(path), "TMP");
}

TEST_F(Files, NumberedNames) {
  const std::string file = Make("abcdefgh.txt");
  const auto numbered = [](std::string path, bool long_names) {
    return HlpMakeNumberedFileName(path, long_names) ? path : "failed";
  };
  EXPECT_EQ(numbered(file, false), Path("abcdefg1.txt"));
  EXPECT_EQ(numbered(file, true), Path("abcdefgh1.txt"));
  for (int i = 1; i < 10; ++i) Make("abcdefg" + std::to_string(i) + ".txt");
  EXPECT_EQ(numbered(file, false), Path("abcdef10.txt"));
  EXPECT_EQ(numbered(Path("free.txt"), false), Path("free.txt"));
  EXPECT_EQ(numbered(Make("none"), false), "failed");
}

TEST_F(Files, UniqueFolderNames) {
  const auto unique = [&](std::string_view wanted, bool long_names) {
    std::string name, path;
    if (!HlpMakeUniqueFolderName(installation_.folder(), wanted, &name, &path, long_names))
      return std::string("failed");
    EXPECT_EQ(path, Path(name));
    return name;
  };
  EXPECT_EQ(unique("a:b", true), "a_b");
  EXPECT_EQ(unique("../a", true), ".._a");
  EXPECT_EQ(unique("", true), "dir");
  EXPECT_EQ(unique("long-name", false), "long-nam");
  for (const char* folder : {"long-nam", "long-name"}) ASSERT_TRUE(HlpCreateFolder(Path(folder)));
  EXPECT_EQ(unique("long-name", true), "long-name00");
  EXPECT_EQ(unique("long-name", false), "long-n00");
  for (int i = 0; i < 100; ++i) Make("long-n" + std::string(i < 10 ? "0" : "") + std::to_string(i));
  EXPECT_EQ(unique("long-name", false), "failed");
}

TEST_F(Files, TemporaryFilesGoWithTheirSet) {
  std::string path;
  {
    CHlpTempFiles files(installation_.folder(), "T");
    EXPECT_TRUE(files.MakeFile("txt", &path));
    Make(HlpFileNamePart(path));
    EXPECT_TRUE(HlpFileExists(path));
  }
  EXPECT_FALSE(HlpFileExists(path));
}

std::string Names(CHlpFileList& list) {
  std::string names, path;
  for (int more = list.First(); more; more = list.Next()) {
    EXPECT_TRUE(list.CurrentPath(&path));
    names += HlpFileNamePart(path) + ' ';
  }
  return names;
}

TEST_F(Files, ListsFilesByAge) {
  ASSERT_TRUE(HlpCreateFolder(Path("list")));
  for (const char* name : {"c.txt", "a.txt", "b.txt", "d.doc"}) {
    Make(std::string("list/") + name);
    usleep(20000);  // the file system's clock is coarse
  }
  CHlpFileList list(Path("list"), "*.txt", -1);
  EXPECT_EQ(Names(list), "c.txt a.txt b.txt ");
  EXPECT_EQ(CHlpFileList(Path("list"), "*", 2).Count(), 2);
  EXPECT_TRUE(list.Contains("A.TXT"));
  EXPECT_FALSE(list.Add("elsewhere/missing"));
  EXPECT_TRUE(list.Add("d.doc"));

  std::string path;
  ASSERT_TRUE(list.First());
  EXPECT_TRUE(list.RemoveCurrent());
  EXPECT_FALSE(list.CurrentPath(&path));
  ASSERT_TRUE(list.Next());
  EXPECT_TRUE(list.DeleteCurrentFile());
  EXPECT_EQ(list.Count(), 3);
  list.Prune();
  EXPECT_EQ(Names(list), "b.txt d.doc ");
  list.Clear();
  EXPECT_TRUE(list.IsEmpty());
  EXPECT_FALSE(list.First());
}

}  // namespace
