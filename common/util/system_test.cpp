// The helpers for registry, INI files, locks, modules and checksums, and the small ones beside them.
#include <gtest/gtest.h>

#include <filesystem>
#include <set>
#include <thread>

#include "common/util/bit_set.h"
#include "common/util/checksum.h"
#include "common/util/ini_file.h"
#include "common/util/lock.h"
#include "common/util/module.h"
#include "common/util/registry_key.h"
#include "common/util/scramble.h"
#include "common/util/system.h"
#include "common/util/unique_names.h"
#include "platform/system/file.h"
#include "platform/system/machine.h"
#include "platform/testing/installation.h"

using namespace util;

namespace {

class System : public testing::Test {
 protected:
  testing_support::TestInstallation installation_;
};

TEST_F(System, RegistryValues) {
  CHlpRegKey key;
  EXPECT_FALSE(key.OpenW(u"SOFTWARE\\Test\\config", CHlpRegKey::kRead));
  EXPECT_FALSE(key.OpenW(u"SOFTWARE\\Test\\config", 4));
  ASSERT_TRUE(key.OpenA("SOFTWARE\\Test\\config", CHlpRegKey::kAllAccess));
  EXPECT_FALSE(key.OpenA("SOFTWARE", CHlpRegKey::kRead)) << "one key at a time";
  EXPECT_TRUE(key.SetStringA("logdir", "/var/lög"));
  EXPECT_TRUE(key.SetDwordW(u"debug", 1));
  EXPECT_TRUE(key.SetStringW(u"path", u"%HOME%", true));
  EXPECT_TRUE(key.SetBinaryA("raw", "\1\2\0", 3));
  EXPECT_FALSE(key.SetBinaryA("raw", "", 0));

  std::string narrow;
  std::u16string wide;
  DWORD number = 0;
  EXPECT_TRUE(key.QueryValueA("LogDir", narrow));
  EXPECT_EQ(narrow, "/var/lög");
  EXPECT_TRUE(key.QueryValueW(u"logdir", wide));
  EXPECT_EQ(wide, u"/var/lög");
  EXPECT_TRUE(key.QueryValueA("raw", narrow));
  EXPECT_EQ(narrow, std::string("\1\2\0", 3));
  EXPECT_TRUE(key.QueryDwordA("debug", number));
  EXPECT_EQ(number, 1u);
  EXPECT_FALSE(key.QueryDwordA("logdir", number)) << "more than four bytes";
  EXPECT_FALSE(key.QueryValueA("missing", narrow));

  EXPECT_TRUE(key.NextStringValueA(narrow));
  EXPECT_EQ(narrow, "logdir");
  EXPECT_TRUE(key.NextStringValueW(wide, &wide));
  EXPECT_FALSE(key.NextStringValueA(narrow));
  key.ResetEnum();
  EXPECT_TRUE(key.NextDwordValueA(narrow, &number));
  EXPECT_EQ(narrow, "debug");
  EXPECT_TRUE(key.NextBinaryValueA(narrow, &narrow));
  EXPECT_TRUE(key.DeleteValueA("raw"));
  key.ResetEnum();
  std::string names;
  while (key.NextValueNameA(narrow)) names += narrow + ' ';
  EXPECT_EQ(names, "logdir debug path ");
}

TEST_F(System, RegistryTrees) {
  for (const char16_t* path : {u"A\\B\\C", u"A\\D", u"E"}) ASSERT_TRUE(CHlpRegKey().OpenW(path, CHlpRegKey::kWrite));
  CHlpRegKey key;
  std::u16string name;
  ASSERT_TRUE(key.OpenW(u"A", CHlpRegKey::kAllAccess));
  EXPECT_TRUE(key.NextSubKeyW(name));
  EXPECT_TRUE(key.NextSubKeyW(name));
  EXPECT_EQ(name, u"D");
  EXPECT_FALSE(key.NextSubKeyW(name));
  EXPECT_FALSE(key.DeleteTreeW(u"A")) << "while a key is open";
  key.Close();
  EXPECT_FALSE(key.DeleteSubKeyA("A")) << "it has subkeys";
  EXPECT_FALSE(key.DeleteTreeA("\\")) << "that is the root";
  EXPECT_TRUE(key.DeleteTreeA("A"));
  EXPECT_FALSE(key.OpenA("A", CHlpRegKey::kRead));
  EXPECT_TRUE(key.DeleteSubKeyA("E"));
}

TEST_F(System, RegistryOfAnotherMachine) {
  const std::string host = sys::HostName();
  ASSERT_TRUE(CHlpRegKey().OpenA("A", CHlpRegKey::kWrite));
  EXPECT_TRUE(CHlpRegKey().OpenA("A", CHlpRegKey::kRead, " \\" + host + "\\ "));
  EXPECT_FALSE(CHlpRegKey().OpenA("A", CHlpRegKey::kRead, "not-" + host));
}

TEST_F(System, IniFiles) {
  CHlpIniFile file;
  std::string text;
  DWORD number = 0;
  EXPECT_FALSE(file.SetSectionA("registrykey")) << "before the file";
  ASSERT_TRUE(file.SetFileA("test.ini", true));
  EXPECT_FALSE(file.SetFileA("other.ini", true));
  EXPECT_FALSE(file.GetStringA("usekey", "none", text)) << "without a section";
  ASSERT_TRUE(file.SetSectionA("registrykey"));
  EXPECT_TRUE(file.GetStringA("usekey", "none", text));
  EXPECT_EQ(text, "none");
  EXPECT_TRUE(file.SetStringA("usekey", "SOFTWARE\\Test"));
  EXPECT_TRUE(file.SetStringA("empty", ""));
  EXPECT_TRUE(file.SetStringA("level", "level -3"));
  EXPECT_TRUE(file.SetNumberA("limit", 4000000000));
  EXPECT_EQ(sys::ReadWholeFile(installation_.folder() + "/test.ini").value_or("").find("[registrykey]"), 0u);

  EXPECT_TRUE(file.GetStringA("UseKey", "none", text));
  EXPECT_EQ(text, "SOFTWARE\\Test");
  EXPECT_TRUE(file.GetStringA("empty", "none", text));
  EXPECT_EQ(text, "");
  EXPECT_TRUE(file.GetNumberA("level", 7, number));
  EXPECT_EQ(number, 3u);
  EXPECT_TRUE(file.GetNumberA("limit", 7, number));
  EXPECT_EQ(number, 4000000000u);
  EXPECT_TRUE(file.DeleteKeyA("limit"));
  EXPECT_TRUE(file.GetNumberA("limit", 7, number));
  EXPECT_EQ(number, 7u);
  EXPECT_TRUE(file.DeleteSectionA("registrykey"));
  EXPECT_TRUE(file.GetStringA("usekey", "none", text));
  EXPECT_EQ(text, "none");
  file.ClearA();
  EXPECT_FALSE(file.GetStringA("usekey", "none", text));
}

TEST_F(System, MutexBelongsToTheThreadThatFoundItFree) {
  CHlpMutex mutex("lock");
  CHlpMutexLock ours(mutex, false);
  const auto is_busy_elsewhere = [&] {
    int busy = 0;
    std::thread([&] { busy = CHlpMutexLock(mutex, false).IsBusy(); }).join();
    return busy;
  };
  EXPECT_FALSE(is_busy_elsewhere());
  EXPECT_FALSE(ours.IsBusy());
  EXPECT_TRUE(is_busy_elsewhere());
  ours.Unlock();
  EXPECT_FALSE(is_busy_elsewhere());
  mutex.Close();
  EXPECT_FALSE(CHlpMutexLock(mutex).IsBusy()) << "no mutex";
}

TEST_F(System, UniqueNamesDifferBetweenThreads) {
  constexpr int kThreads = 4, kNames = 5000;
  std::vector<std::string> names[kThreads];
  std::vector<std::thread> threads;
  for (auto& own : names) {
    threads.emplace_back([&own] {
      own.resize(kNames);
      for (std::string& name : own) HlpMakeUniqueFileName("", "x", &name, nullptr);
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::set<std::string> all;
  for (const auto& own : names) all.insert(own.begin(), own.end());
  EXPECT_EQ(all.size(), size_t{kThreads * kNames});
}

TEST_F(System, TextsOfAModule) {
  const std::string library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "loader_test_a.so";
  CHlpModule module;
  std::string text;
  EXPECT_FALSE(module.LoadStringA(7, text));
  EXPECT_EQ(text, "No module loaded for resource id '7'");
  EXPECT_FALSE(module.LoadBesideProgramA("missing.dll"));
  ASSERT_TRUE(module.LoadA(library));
  EXPECT_FALSE(module.LoadA(library)) << "one at a time";
  EXPECT_TRUE(module.LoadStringA(7, text));
  EXPECT_EQ(text, "Says \"%s\"; [a\\b] and ${c}");
  EXPECT_FALSE(module.LoadStringA(99, text));
  EXPECT_EQ(text, "String resource id '99' not found in module '" + library + "'");
  module.Free();
  EXPECT_FALSE(module.LoadStringA(7, text));
}

TEST(Miscellany, PlatformKinds) {
  EXPECT_EQ(HlpGetOsKind(), 6);
  const struct {
    DWORD major, minor;
    int kind;
  } cases[] = {{4, 0, 1}, {5, 0, 5}, {5, 1, 6}, {5, 2, 8}};
  for (const auto& [major, minor, kind] : cases) EXPECT_EQ(HlpGetOsKind({major, minor, 0}), kind);
}

TEST(Miscellany, AssertionGoesOn) {
  testing::internal::CaptureStderr();
  HlpAssertBox(true, "fine", "a.cpp", 1, "", "");
  HlpAssertBox(false, "n > 0", "/src/a%s.cpp", 12, "Dec 26 2026", "09:05:00");
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_EQ(text.find("Debug assertion failure. Condition (n > 0) failed in module 'util_tests' at line number '12' of "
                      "source file 'a%s.cpp'\n\nCompilation date/time: Dec 26 2026 09:05:00\n\n"),
            0u);
}

TEST_F(System, Checksums) {
  CHlpCrc32 crc;
  crc.Update("123456789", 9);
  EXPECT_EQ(crc.Finish(), 0xCBF43926u);
  EXPECT_EQ(crc.Value(), 0xCBF43926u);
  crc.Reset();
  EXPECT_EQ(crc.Value(), 0xFFFFFFFFu);

  const std::string path = installation_.folder() + "/file";
  DWORD whole = 0, body = 0, same_body = 0;
  std::string content(70000, 'x');
  ASSERT_TRUE(sys::ReplaceFile(path, content));
  EXPECT_TRUE(HlpFileChecksum(path, whole));
  EXPECT_TRUE(HlpFileChecksum(path, body, true));
  content.back() = 'y';
  ASSERT_TRUE(sys::ReplaceFile(path, content));
  EXPECT_TRUE(HlpFileChecksum(path, same_body, true));
  EXPECT_EQ(body, same_body);
  EXPECT_NE(body, whole);
  EXPECT_FALSE(HlpFileChecksum(path + "-missing", whole));
}

TEST(Miscellany, BitsStartAtTheTop) {
  CHlpBitSet bits(8);
  bits.Set(0);
  bits.Set(8);
  bits.Set(9);
  EXPECT_EQ(bits.Data()[0], 0x80);
  EXPECT_TRUE(bits.Test(8));
  EXPECT_FALSE(bits.Test(9));
  bits.Set(0, false);
  EXPECT_FALSE(bits.Test(0));
  bits.ClearAll();
  EXPECT_FALSE(bits.Test(8));
}

TEST(Miscellany, ScramblesBackAndForth) {
  std::u16string every_byte;
  for (char16_t c = 1; c < 0x900; ++c) every_byte += c;
  std::string scrambled;
  std::u16string text;
  HlpScramble(every_byte, &scrambled);
  EXPECT_EQ(scrambled.find_first_not_of("abcdefghijklmnopqrstuvwxyz"), scrambled.npos);
  EXPECT_TRUE(HlpUnscramble(scrambled, &text));
  EXPECT_EQ(text, every_byte);
  EXPECT_FALSE(HlpUnscramble("abc", &text));
  EXPECT_FALSE(HlpUnscramble("a1", &text));
}

TEST(Miscellany, RandomNumbersFollowTheirSeed) {
  std::set<DWORD> seen;
  HlpRandomSeed(7);
  const DWORD first = HlpRandom(1000);
  for (int i = 0; i < 1000; ++i) seen.insert(HlpRandom(10));
  EXPECT_EQ(seen.size(), 10u);
  EXPECT_EQ(*seen.rbegin(), 9u);
  HlpRandomSeed(7);
  EXPECT_EQ(HlpRandom(1000), first);
}

}  // namespace
