// Tests of the settings that a module reads from the product's key, and their defaults.
#include "common/context/module_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/com/variant.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using testing::HasSubstr;

// Reads the settings of a fresh installation, whose registrykey.ini and config key each test
// arranges for its own case.
class ModuleSettings : public testing::Test {
 protected:
  // The 7 is an arbitrary handle that the first test expects back as text.
  bool Read() { return context::ReadModuleSettings(7, u"software\\default", "part.log", &settings_); }

  // Throws for a setting that was not stored, which fails the test.
  std::string Setting(const char16_t* name) { return text::ToUtf8(settings_.at(name).Text()); }
  void NameBaseKey(const char* key) {
    // An empty key still leaves an entry in the file, which is a different case from having no
    // file.
    ASSERT_TRUE(sys::WriteIniValue(sys::JoinPath(folder(), sys::kRegistryKeyFile), "registrykey", "usekey", key));
  }
  const std::string& folder() const { return installation_.folder(); }
  // A log that was never written reads as empty.
  std::string FallbackLog() const { return sys::ReadWholeFile(folder() + "/log/part.log").value_or(""); }

  const testing_support::TestInstallation installation_;
  context::ModuleSettings settings_;
  sys::RegKey config_;
};

// With everything present, each setting comes from its source and nothing is told in the fallback
// log.
TEST_F(ModuleSettings, ComeFromTheProductsKey) {
  NameBaseKey("software\\part");
  config_.Create(sys::RegRoot::kLocalMachine, u"software\\part\\config");
  config_.SetNumber(u"debug", 0);
  config_.SetText(u"logdir", u"/logs");
  EXPECT_TRUE(Read());
  EXPECT_EQ(Setting(MCXPROP_MODULEHANDLE), "7");
  EXPECT_EQ(Setting(MCXPROP_MODULEDIR), folder());
  EXPECT_EQ(Setting(MCXPROP_BASEREGKEY), "software\\part");
  EXPECT_EQ(Setting(MCXPROP_CONFIGREGKEY), "software\\part\\config");
  EXPECT_EQ(Setting(MCXPROP_DEBUGMODE), "0");
  EXPECT_EQ(Setting(MCXPROP_MODULEDEBUGLOGDIR), "/logs");
  EXPECT_EQ(FallbackLog(), "");
}

TEST_F(ModuleSettings, HaveDefaultsThatTheFallbackLogTells) {
  NameBaseKey("");
  // The key must exist, though without values: otherwise Read would fail before it came to the
  // defaults.
  config_.Create(sys::RegRoot::kLocalMachine, u"software\\default\\config");
  EXPECT_TRUE(Read());
  EXPECT_EQ(Setting(MCXPROP_DEBUGMODE), "1");
  EXPECT_EQ(Setting(MCXPROP_MODULEDEBUGLOGDIR), folder());
  const std::string log = FallbackLog();
  // The anchor shows that the first row is the one about the ini file, behind its date, time and
  // thread id.
  EXPECT_THAT(log, testing::ContainsRegex("^[0-9]+/[0-9]+/[0-9]+,[0-9:]+,[0-9]+,GetPrivateProfileString FAILED"));
  // The comma and the line break show that the message fills the last column entirely.
  EXPECT_THAT(log, HasSubstr(",USING DEFAULT BASE REGISTRY KEY [software\\default]\n"));
  EXPECT_THAT(log, HasSubstr(",RegQueryValueEx FAILED querying registry value [debug], winerr[2]\n"));
  EXPECT_THAT(log, HasSubstr(",DEFAULTING TO WRITING DEBUG LOGS TO THE MODULE DIRECTORY.\n"));
}

// It is the config key, which nobody created here, that makes Read fail; the deleted ini file only
// leads to the default base key.
TEST_F(ModuleSettings, FailWithoutTheProductsKey) {
  sys::DeleteFile(sys::JoinPath(folder(), sys::kRegistryKeyFile));
  EXPECT_FALSE(Read());
  // Stored before the failure, so it can still be read.
  EXPECT_EQ(Setting(MCXPROP_BASEREGKEY), "software\\default");
  const std::string log = FallbackLog();
  EXPECT_THAT(log, HasSubstr("opening config registry key [software\\default\\config], winerr[2]\n"));
  EXPECT_THAT(log, HasSubstr("MODULE INITIALIZATION FAILED DUE TO A CRITICAL FAILURE.\n"));
  // Without a file the default is taken silently, unlike with an empty entry.
  EXPECT_THAT(log, testing::Not(HasSubstr("USING DEFAULT")));
}

}  // namespace
