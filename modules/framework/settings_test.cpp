// Where a module finds its settings and its log.
#include <gmock/gmock.h>

#include "modules/framework/db_config.h"
#include "modules/framework/exception.h"
#include "modules/framework/module_object.h"
#include "modules/framework/reg_config.h"
#include "mta/module.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"

namespace {

using framework::CModuleObject;
using framework::OrvelRegConfig;

// Googletest makes a new fixture for each test, so each starts with an installation of its own.
class SettingsTest : public testing::Test {
 protected:
  void NameKey(const char* key) const {
    sys::WriteIniValue(sys::JoinPath(installation_.folder(), sys::kRegistryKeyFile), "registrykey", "usekey", key);
  }
  sys::RegKey Create(std::u16string_view path) const {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, path);
    return key;
  }
  // Whether a module writes there.
  bool LogsTo(const std::string& file) const {
    // A new module object for each call lets a setting changed since the last one take effect. A
    // missing log counts as one without the line.
    CModuleObject("m").logger().WriteInfoF(u"a line of %d", 3);
    return sys::ReadWholeFile(sys::JoinPath(installation_.folder(), file)).value_or("").find("a line of 3") !=
           std::string::npos;
  }

  const testing_support::TestInstallation installation_;
};

TEST_F(SettingsTest, ComeFromTheProductsKey) {
  EXPECT_EQ(OrvelRegConfig().base_path(), u"SOFTWARE\\Orvel\\QL15");
  NameKey("SOFTWARE\\X\\Y");
  EXPECT_EQ(OrvelRegConfig().base_path(), u"SOFTWARE\\X\\Y");
  // The key is named, but its subkey Config does not exist yet.
  EXPECT_EQ(OrvelRegConfig().ReadLogDir(), std::nullopt);

  const sys::RegKey config = Create(u"SOFTWARE\\X\\Y\\Config");
  config.SetText(u"LogDir", u"/logs");
  // With its closing zero this takes 2 * 2,049 = 4,098 bytes, two more than ReadString accepts.
  config.SetText(u"Long", std::u16string(2048, u'x'));
  config.SetNumber(u"Number", 7);
  const OrvelRegConfig settings;
  EXPECT_EQ(settings.ReadLogDir(), u"/logs");
  EXPECT_EQ(settings.ReadString(u"Long"), std::nullopt);
  EXPECT_EQ(settings.ReadString(u"None"), std::nullopt);
  // Value names are found whatever their case.
  EXPECT_EQ(settings.ReadNumber(u"number"), 7u);
  // The text takes more than the four bytes of a DWORD.
  EXPECT_EQ(settings.ReadNumber(u"LogDir"), std::nullopt);

  NameKey("");
  EXPECT_EQ(OrvelRegConfig().base_path(), u"SOFTWARE\\Orvel\\QL15");
}

TEST_F(SettingsTest, SayWhereAndWhetherToLog) {
  const sys::RegKey config = Create(u"SOFTWARE\\Orvel\\QL15\\Config");
  const struct {
    std::optional<DWORD> debug;
    // 0 and DWORD(-1) switch the log off; 1, 5 and a missing value leave it on.
    bool is_on;
  } cases[] = {{0, false}, {DWORD(-1), false}, {1, true}, {5, true}, {std::nullopt, true}};
  for (const auto& c : cases) {
    // Otherwise the line of an earlier case would still be found.
    sys::DeleteFile(sys::JoinPath(installation_.folder(), "log/m.orvel_log.txt"));
    c.debug ? config.SetNumber(u"Debug", *c.debug) : config.DeleteValue(u"Debug");
    EXPECT_EQ(LogsTo("log/m.orvel_log.txt"), c.is_on) << c.debug.value_or(77);
    // Where logging is off, the file may exist or not.
    EXPECT_TRUE(sys::FileExists(sys::JoinPath(installation_.folder(), "log/m.orvel_log.txt")) || !c.is_on);
  }
  // The last case has deleted Debug, so logging is on here. An empty LogDir keeps the line out of
  // the installation folder itself; without the value the log goes there.
  config.SetText(u"LogDir", u"");
  EXPECT_FALSE(LogsTo("m.orvel_log.txt"));
  config.DeleteValue(u"LogDir");
  EXPECT_TRUE(LogsTo("m.orvel_log.txt"));
  CModuleObject("").logger().WriteWarningF(u"unnamed");
  EXPECT_TRUE(sys::FileExists(sys::JoinPath(installation_.folder(), "QLUnamedModule.orvel_log.txt")));
}

TEST_F(SettingsTest, ComeFromTheDatabase) {
  const CModuleObject module("m");
  VARIANT channels[kEngineChannelCount] = {};
  // Gives the text of a framework exception, or "none" without one. Any other exception escapes
  // and fails the test.
  const auto failure = [](const auto& call) -> std::u16string {
    try {
      call();
      return u"none";
    } catch (const framework::Exception& error) {
      return error.text();
    }
  };
  const auto take_connection = [&] { framework::GetConfigDbConnection(channels); };
  EXPECT_EQ(failure(take_connection), u"Failed to get Configuration DB channel (1)");
  // An unset channel gives failure (1), one of the wrong type failure (2).
  channels[QLCHAN_CONFIGDB_CONN].vt = VT_I4;
  EXPECT_EQ(failure(take_connection), u"Failed to get Configuration DB channel (2)");

  const auto connection = ado::OpenFile(sys::JoinPath(installation_.folder(), "config.mdb"));
  channels[QLCHAN_CONFIGDB_CONN].vt = VT_DISPATCH;
  // The channel only borrows the pointer: a plain VARIANT neither adds a reference nor releases
  // one, so connection has to outlive its use.
  channels[QLCHAN_CONFIGDB_CONN].pdispVal = connection.get();
  framework::OrvelQlDbConfig config(module.logger(), framework::GetConfigDbConnection(channels));
  EXPECT_EQ(config.GetConnection(), connection);

  connection->Execute(u"CREATE TABLE features (first LONG, second LONG)");
  EXPECT_FALSE(config.IsModuleEnabled(u"first", u"features"));
  // The column second has to count as on though its first row holds 0, and with -1 instead of 1.
  connection->Execute(u"INSERT INTO features VALUES (0, 0), (0, -1)");
  EXPECT_FALSE(config.IsModuleEnabled(u"first", u"features"));
  EXPECT_TRUE(config.IsModuleEnabled(u"second", u"features"));
  EXPECT_FALSE(config.IsModuleEnabled(u"", u"features"));
  EXPECT_FALSE(config.Query(u""));
  EXPECT_EQ(failure([&] { config.Query(u"SELECT %s FROM features", u"third"); }), u"Failed to open recordset");

  connection->Execute(u"UPDATE administrator SET Object_ID = 'admin@example.com'");
  EXPECT_TRUE(config.Refresh());
  EXPECT_EQ(config.admin_email(), u"admin@example.com");
  // Without a row Refresh fails, and the address read before stays.
  connection->Execute(u"DELETE FROM administrator");
  EXPECT_FALSE(config.Refresh());
  EXPECT_EQ(config.admin_email(), u"admin@example.com");
}

}  // namespace
