// Tests of what becomes of the settings while they can't be read.
#include "platform/system/settings_check.h"

#include <gmock/gmock.h>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;

constexpr size_t kPage = 4096;

class SettingsCheckTest : public testing::Test {
 protected:
  // The 500 numbers spread the registry over many pages, so that damage to some of them is
  // noticed. The reads at the end matter too: the tests expect values that were read once to
  // outlast a lock or damage.
  SettingsCheckTest() {
    key_.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test\\Sub");
    key_.SetText(u"known", u"value");
    sys::ChangeRegistryAtOnce([this] {
      for (DWORD i = 0; i < 500; ++i) key_.SetNumber(text::Format(u"%lu", i), i);
    });
    EXPECT_EQ(key_.Text(u"known"), u"value");
    EXPECT_EQ(key_.Text(u"missing"), std::nullopt);
    EXPECT_EQ(sys::FindUnusableSettings(0), "");
  }

  // Declared first, because the path below needs its folder, and so destroyed last, after the key.
  const testing_support::TestInstallation installation_;
  const std::string registry_ = sys::JoinPath(installation_.folder(), sys::kRegistryFile);
  sys::RegKey key_;
};

// A read still brings what it brought before, and waits only once.
TEST_F(SettingsCheckTest, KnownSettingsOutlastALock) {
  // Both are read before they are changed, so the reads under the lock must bring this process's
  // own changes and not what was read earlier.
  EXPECT_EQ(key_.Number(u"1"), 1u);
  EXPECT_EQ(key_.Number(u"2"), 2u);
  key_.SetNumber(u"1", 10);
  key_.DeleteValue(u"2");
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(registry_.c_str(), &other), SQLITE_OK);
  // The exclusive transaction keeps other connections from reading. Its update shows only after
  // COMMIT, when the single zero byte reads as an empty text.
  sqlite::Execute(other, "BEGIN EXCLUSIVE; UPDATE entries SET data = x'00'");
  EXPECT_THAT(sys::FindUnusableSettings(0), EndsWith("registry.db is locked by another process"));
  EXPECT_EQ(key_.Number(u"1"), 10u);
  EXPECT_EQ(key_.Number(u"2"), std::nullopt);
  // If each read waited for the lock again, this loop would take very long.
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(key_.Text(u"known"), u"value");
    EXPECT_EQ(key_.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test\\Sub"), ERROR_SUCCESS);
  }
  sqlite::Execute(other, "COMMIT");
  sqlite3_close(other);
  EXPECT_EQ(key_.Text(u"known"), u"");
}

TEST_F(SettingsCheckTest, KnownSettingsOutlastDamage) {
  const std::string whole = sys::ReadWholeFile(registry_).value();
  sys::File file;
  ASSERT_TRUE(file.Open(registry_, {.write = true}));
  // Overwrites the file in place and then cuts it, so that nothing of longer content remains
  // behind shorter content.
  const auto write = [&](const std::string& content) {
    file.Seek(0, SEEK_SET);
    ASSERT_TRUE(file.Write(content) && file.SetSize(content.size()));
  };
  std::string torn = whole;
  // The first page stays whole, so the file still looks like a database. Of every second page the
  // first half is zeroed: bytes 4096 to 6143, then 12288 to 14335.
  for (size_t page = kPage; page < torn.size(); page += 2 * kPage) torn.replace(page, kPage / 2, kPage / 2, '\0');
  for (const std::string& damaged : {torn, std::string(kPage, 'x')}) {
    write(damaged);
    EXPECT_THAT(sys::FindUnusableSettings(0), HasSubstr("registry.db is damaged."));
    EXPECT_EQ(key_.Text(u"known"), u"value");
  }
  // For SQLite an empty file is a valid database without tables, so this case has its own message.
  write("");
  EXPECT_THAT(sys::FindUnusableSettings(0), HasSubstr("registry.db is empty."));
  write(whole);
  EXPECT_EQ(sys::FindUnusableSettings(0), "");
}

TEST_F(SettingsCheckTest, TheSettingsMustBeNamed) {
  const std::string file = sys::JoinPath(installation_.folder(), sys::kRegistryKeyFile);
  const char kFault[] = "registrykey.ini does not say where the settings are";
  for (const char* content : {"", "[registrykey]\n", "[registrykey]\nusekey=\n", "[other]\nusekey=a\n"}) {
    ASSERT_TRUE(sys::ReplaceFile(file, content));
    EXPECT_THAT(sys::FindUnusableSettings(0), HasSubstr(kFault));
  }
  ASSERT_TRUE(sys::DeleteFile(file));
  EXPECT_THAT(sys::FindUnusableSettings(0), HasSubstr(kFault));
  // A folder in the file's place can't be read, but the error is not that it's missing, which
  // leads to the other message.
  ASSERT_TRUE(sys::MakeFolder(file));
  EXPECT_THAT(sys::FindUnusableSettings(0), HasSubstr("registrykey.ini cannot be used: "));
}

}  // namespace
