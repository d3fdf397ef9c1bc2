// Tests of a module's context: its settings, and what it logs at each level.
#include "common/context/module_context.h"

#include <gmock/gmock.h>

#include "platform/system/file.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Each test gets an installation and a config key of its own, and runs a module against them.
class ModuleContext : public testing::Test {
 protected:
  // The modules below name software\none as their default, so settings found here show that the
  // default was not used.
  ModuleContext() { config_.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config"); }

  // What a component has logged that runs with these settings.
  std::string LogOf(DWORD debug, std::u16string_view folder) {
    // Has to precede Init, which reads the settings once. The module asks for "debug" in lower
    // case, so the test relies on names that ignore case.
    config_.SetNumber(u"Debug", debug);
    config_.SetText(u"LogDir", folder);
    context::CModuleContext module({u"software\\none", "fallback.log", u"PART", "part"});
    EXPECT_TRUE(module.Init());
    module.Trace(u"traced");
    module.Warning(u"warned");
    module.Error(u"failed %S", "here");
    module.CoLogError(_com_error(E_ACCESSDENIED, u"no key"));
    // Read while the module still lives, so its lines must have reached the file before the log is
    // closed. A missing file gives an empty text.
    return sys::ReadWholeFile(installation_.folder() + "/log/part.orvel_log.txt").value_or("");
  }

  // Declared before config_, so that the key is closed before the installation goes.
  const testing_support::TestInstallation installation_;
  sys::RegKey config_;
};

TEST_F(ModuleContext, LogsErrorsAndOnRequestEverything) {
  const std::u16string folder = text::Format(u"%S/log", installation_.folder());
  EXPECT_THAT(LogOf(0, folder),
              AllOf(HasSubstr("\"PART\",\"failed here\""), HasSubstr("# HRESULT       : [0x80070005]"),
                    HasSubstr("# Description   : [no key]"), Not(HasSubstr("traced")), Not(HasSubstr("warned")),
                    Not(HasSubstr("MCXPROP"))));
  // Writes to the same file as the run before, and so asks only for what must be there.
  EXPECT_THAT(LogOf(1, folder), AllOf(HasSubstr("traced"), HasSubstr("warned"),
                                      HasSubstr("MCXPROP_BASEREGKEY: .......... [SOFTWARE\\Orvel\\QL15]")));
}

TEST_F(ModuleContext, WorksWithoutALogButNotWithoutSettings) {
  // No log can be made in that folder, yet Init must succeed, which LogOf checks.
  EXPECT_EQ(LogOf(1, u"/proc/no such folder"), "");
  config_.Close();
  sys::DeleteRegKey(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  context::CModuleContext module({u"software\\none", "fallback.log", u"PART", "part"});
  // With the key gone Init fails before it opens a debug log, so the reason is sought in the
  // fallback log.
  EXPECT_FALSE(module.Init());
  EXPECT_THAT(sys::ReadWholeFile(installation_.folder() + "/log/fallback.log").value_or(""),
              HasSubstr("opening config registry key [SOFTWARE\\Orvel\\QL15\\config], winerr[2]"));
}

}  // namespace
