// Tests of the helpers that start, stop and configure services.
#include "common/util/services.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

using namespace util;

namespace {

class Services : public testing::Test {
 protected:
  Services() {
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "services_test_program";
    const struct {
      std::u16string name, needs, more;
    } services[] = {
        {u"base", u"", u""}, {u"middle", u"base", u""}, {u"top", u"middle", u""}, {u"broken", u"", u" ends"}};
    for (const auto& [name, needs, more] : services) {
      sys::ServiceConfig config;
      config.program = program + ' ' + text::ToUtf8(name + more);
      if (!needs.empty()) config.depends_on = {needs};
      EXPECT_EQ(sys::CreateService(name, config), ERROR_SUCCESS);
    }
    EXPECT_TRUE(manager_.OpenA());
  }
  ~Services() override { manager_.StopWithDependentsA("base"); }

  // The starts and stops since the last call.
  static std::string Order() {
    const std::string path = sys::TempFolder() + "/order";
    const std::string order = sys::ReadWholeFile(path).value_or("");
    sys::DeleteFile(path);
    return order;
  }

  testing_support::TestInstallation installation_;
  CHlpServiceManager manager_;
};

TEST_F(Services, StartAndStopWithTheirDependents) {
  EXPECT_TRUE(manager_.StartWithDependentsW(u"base"));
  EXPECT_EQ(Order(), "+base +middle +top ");
  EXPECT_TRUE(manager_.RestartA("middle"));
  EXPECT_EQ(Order(), "-top -middle +middle +top ");
  EXPECT_TRUE(manager_.StopServiceA("top", true));
  EXPECT_TRUE(manager_.RestartW(u"base"));
  EXPECT_EQ(Order(), "-top -middle -base +base +middle ") << "what did not run before stays stopped";

  CHlpDependents stopped;
  std::string name;
  std::u16string wide;
  EXPECT_TRUE(manager_.StartServiceA("top", true));
  EXPECT_TRUE(manager_.StopWithDependentsA("base", &stopped));
  EXPECT_EQ(Order(), "+top -top -middle -base ");
  EXPECT_TRUE(manager_.NextDependentA(stopped, name));
  EXPECT_EQ(name, "top");
  EXPECT_FALSE(manager_.NextDependentW(stopped, wide));
  EXPECT_EQ(sys::LastError(), ERROR_INVALID_HANDLE);
  EXPECT_TRUE(manager_.PrevDependentA(stopped, name));
  EXPECT_EQ(name, "middle");
  manager_.SetEnumCursor(stopped, true);
  EXPECT_TRUE(manager_.NextDependentA(stopped, name));
  EXPECT_EQ(name, "middle");
  EXPECT_FALSE(manager_.NextDependentA(stopped, name));
  EXPECT_EQ(sys::LastError(), ERROR_NO_MORE_ITEMS);
}

TEST_F(Services, WaitingEnds) {
  DWORD state = 0;
  EXPECT_FALSE(manager_.StartServiceA("broken", true)) << "it will never run";
  EXPECT_EQ(sys::LastError(), ERROR_SERVICE_NOT_ACTIVE);
  EXPECT_TRUE(manager_.QueryStateA("broken", state));
  EXPECT_EQ(state, SERVICE_STOPPED);
  EXPECT_TRUE(manager_.WaitForStateW(u"base", SERVICE_STOPPED, 0));
  const testing_support::TestClock clock;
  EXPECT_FALSE(manager_.WaitForStateA("base", SERVICE_RUNNING, 5000));
  EXPECT_EQ(sys::LastError(), ERROR_TIMEOUT);
}

TEST_F(Services, Configuration) {
  std::string narrow;
  std::u16string wide;
  DWORD type = 0;
  EXPECT_TRUE(manager_.SetDisplayNameA("base", "Bäse"));
  EXPECT_TRUE(manager_.SetAccountW(u"base", u"mail"));
  EXPECT_TRUE(manager_.GetDisplayNameW(u"base", wide));
  EXPECT_EQ(wide, u"Bäse");
  EXPECT_TRUE(manager_.GetAccountA("base", narrow));
  EXPECT_EQ(narrow, "mail");
  EXPECT_TRUE(HlpSetServiceDescription("base", "Tests"));
  EXPECT_TRUE(HlpGetServiceDescription(u"base", &narrow));
  EXPECT_EQ(narrow, "Tests");
  EXPECT_FALSE(HlpSetServiceDescription("missing", "Tests"));

  EXPECT_FALSE(manager_.IsMarkedForDeleteA("base"));
  EXPECT_EQ(sys::LastError(), ERROR_SERVICE_DISABLED);
  ASSERT_TRUE(manager_.StartServiceA("base", true));
  EXPECT_TRUE(manager_.SetStartTypeA("base", SERVICE_DISABLED));
  EXPECT_TRUE(manager_.GetStartTypeA("base", type));
  EXPECT_EQ(type, SERVICE_DISABLED);
  EXPECT_FALSE(manager_.IsMarkedForDeleteA("base"));
  EXPECT_EQ(sys::DeleteService(u"base"), ERROR_SUCCESS);
  EXPECT_TRUE(manager_.IsMarkedForDeleteA("base"));
}

TEST_F(Services, TellWhatIsMissing) {
  DWORD state = 0;
  EXPECT_FALSE(manager_.QueryStateA("", state));
  EXPECT_EQ(sys::LastError(), ERROR_INVALID_PARAMETER);
  EXPECT_FALSE(manager_.QueryStateA("missing", state));
  EXPECT_EQ(sys::LastError(), ERROR_SERVICE_DOES_NOT_EXIST);
  manager_.Close();
  EXPECT_FALSE(manager_.QueryStateA("base", state));
  EXPECT_EQ(sys::LastError(), ERROR_INVALID_HANDLE);
  EXPECT_FALSE(manager_.OpenW(u"\\\\another-machine"));
}

}  // namespace
