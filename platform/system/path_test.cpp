// Tests of joining and splitting paths, and of the installation's folder.
#include "platform/system/path.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/system/installation.h"
#include "platform/testing/installation.h"

namespace {

// The folder "/" loses its only separator and gets it back as the one between the parts. An empty
// name still leaves the separator at the end.
TEST(PathTest, JoinsWithOneSeparator) {
  const struct {
    const char *folder, *name, *path;
  } cases[] = {
      {"/a/b", "c", "/a/b/c"}, {"/a/b/", "c", "/a/b/c"}, {"/a//", "/c", "/a/c"}, {"/", "c", "/c"},
      {"", "c", "c"},          {"", "/c", "/c"},         {"/a", "", "/a/"},      {"/a", "b/c.d", "/a/b/c.d"},
  };
  for (const auto& c : cases) EXPECT_EQ(sys::JoinPath(c.folder, c.name), c.path) << c.folder << " + " << c.name;
}

// A path that ends in a separator has an empty file name, and a name that starts with its only
// dot, such as ".exe", is all extension.
TEST(PathTest, Splits) {
  const struct {
    const char *path, *folder, *name, *extension;
  } cases[] = {
      {"/opt/mail.d/scanhost", "/opt/mail.d", "scanhost", ""},
      {"/opt/mail.d/a.tar.gz", "/opt/mail.d", "a.tar.gz", "gz"},
      {"/hosts", "/", "hosts", ""},
      {"hosts.txt", "", "hosts.txt", "txt"},
      {"/a/b/", "/a/b", "", ""},
      {".exe", "", ".exe", "exe"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(sys::FolderOf(c.path), c.folder) << c.path;
    EXPECT_EQ(sys::FileNameOf(c.path), c.name) << c.path;
    EXPECT_EQ(sys::ExtensionOf(c.path), c.extension) << c.path;
  }
}

TEST(PathTest, TakesOnlyAPlainNameFromOutside) {
  // The views with a length hold a zero byte, at which a plain literal would end: 3 bytes for the
  // two dots around it, 10 for "a.exe", the zero and ".txt".
  const struct {
    std::string_view outside, name;
  } cases[] = {
      {"report.pdf", "report.pdf"},
      {"../../etc/passwd", "passwd"},
      {"C:\\temp\\..\\a b.doc", "a b.doc"},
      {"/etc/\\x/y", "y"},
      {"..", ""},
      {std::string_view(".\0.", 3), ""},
      {"a/\n..\x7F", ""},
      {"folder/", ""},
      {std::string_view("a.exe\0.txt", 10), "a.exe.txt"},
      {"Übersicht.xls", "Übersicht.xls"},
  };
  for (const auto& c : cases) EXPECT_EQ(sys::PlainFileName(c.outside), c.name) << c.outside;
}

// Installations nest like scopes: the end of the inner one must bring back the outer one, and the
// end of the outer one what was there before the test.
TEST(InstallationTest, IsThatOfTheTestAndThenTheOneBefore) {
  const std::string before = sys::InstallationFolder();
  // Lives outside the block, so that the folder's removal can be checked after its installation is
  // gone.
  std::string folder;
  {
    const testing_support::TestInstallation outer;
    folder = outer.folder();
    {
      const testing_support::TestInstallation inner;
      EXPECT_EQ(sys::InstallationFolder(), inner.folder());
    }
    EXPECT_EQ(sys::InstallationFolder(), folder);
    // Child programs inherit the environment, so it has to name the same folder as the process's
    // own setting.
    EXPECT_EQ(getenv("QUILLON_HOME"), folder);
    EXPECT_EQ(sys::LogFolder(), folder + "/log");
    // A library may be named without an ending, with that of Windows in either case or with the
    // native one; all four lead to one file.
    for (const char* library : {"simplelog", "simplelog.dll", "simplelog.DLL", "simplelog.so"}) {
      EXPECT_EQ(sys::ModulePath(library), folder + "/simplelog.so");
    }
    EXPECT_EQ(sys::ProgramPath(), folder + "/system_tests");
    EXPECT_TRUE(std::filesystem::exists(sys::ModulePath("platform")));
  }
  EXPECT_EQ(sys::InstallationFolder(), before);
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST(InstallationTest, HoldsTheProgramFileWhenNoneIsNamed) {
  sys::SetInstallationFolder("");
  // The link leads to the running program's file, so its parent is the folder expected when the
  // setting is empty.
  EXPECT_EQ(sys::InstallationFolder(), std::filesystem::read_symlink("/proc/self/exe").parent_path());
}

}  // namespace
