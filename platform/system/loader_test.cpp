// Tests of how libraries are found and loaded.
#include "platform/system/loader.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/system/error.h"
#include "platform/testing/installation.h"

namespace {

using sys::Module;

class LoaderTest : public testing::Test {
 protected:
  // Both libraries lie beside the test program; only the first belongs to the installation.
  LoaderTest() {
    std::filesystem::create_symlink(Built("loader_test_a"), installation_.folder() + "/loader_test_a.so");
  }

  static std::string Built(const std::string& library) {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / (library + ".so");
  }

  testing_support::TestInstallation installation_;
};

TEST_F(LoaderTest, FindsLibrariesByAnySpelling) {
  const std::string path = installation_.folder() + "/loader_test_a.so";
  for (const std::string& name : {std::string("loader_test_a"), std::string("loader_test_a.dll"),
                                  std::string("Loader_Test_A.DLL"), installation_.folder() + "/loader_test_a.dll"}) {
    EXPECT_EQ(Module::Load(name).path(), path) << name;
  }
}

TEST_F(LoaderTest, TellsTheLinkersTextForAMissingLibrary) {
  std::string error;
  const Module module = Module::Load("loader_test_b", &error);
  EXPECT_FALSE(module.is_loaded());
  EXPECT_EQ(sys::LastError(), ERROR_MOD_NOT_FOUND);
  EXPECT_THAT(error, testing::HasSubstr("loader_test_b.so: cannot open shared object file"));
  EXPECT_EQ(module.Find("CountCall"), nullptr);
  EXPECT_EQ(module.Version(), nullptr);
}

TEST_F(LoaderTest, ReadsWhatALibrarySaysAboutItself) {
  const Module module = Module::Load("loader_test_a");
  ASSERT_TRUE(module.is_loaded());
  EXPECT_NE(module.Find("CountCall"), nullptr);
  EXPECT_EQ(module.Find(3), module.Find("CountCall"));
  EXPECT_EQ(module.Find(4), module.Find("CountCall"));
  EXPECT_EQ(module.Find(5), nullptr);
  EXPECT_EQ(module.Find("malloc"), nullptr) << "another library's function";
  EXPECT_EQ(module.Text(7), R"(Says "%s"; [a\b] and ${c})");
  EXPECT_EQ(module.Text(12), "");
  EXPECT_EQ(module.Text(13), "An open [ and an ellipsis…");
  EXPECT_EQ(module.Text(14), "Behind it");
  EXPECT_EQ(module.Text(8), std::nullopt);
  EXPECT_THAT(std::vector<WORD>(module.Version(), module.Version() + 4), testing::ElementsAre(2, 1, 0, 65535));
}

TEST_F(LoaderTest, KeepsClassesOfOneNameApart) {
  const Module a = Module::Load("loader_test_a");
  const Module b = Module::Load(Built("loader_test_b"));
  ASSERT_TRUE(a.is_loaded() && b.is_loaded());
  EXPECT_STREQ(a.Find<const char*()>("NameFromCaughtObject")(), "loader_test_a");
  EXPECT_STREQ(b.Find<const char*()>("NameFromCaughtObject")(), "loader_test_b");
  const int calls = b.Find<int()>("CountCall")();
  a.Find<int()>("CountCall")();
  EXPECT_EQ(b.Find<int()>("CountCall")(), calls + 1);
}

}  // namespace
