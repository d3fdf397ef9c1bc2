// An installation for tests of content modules in real engines, with the lines that a module logs.
#pragma once

#include <string>
#include <vector>

#include "mta/testing/engine.h"
#include "platform/ado/ado.h"
#include "platform/testing/clock.h"

namespace framework_testing {

class ModuleScene : public mta_testing::EngineInstallation {
 public:
  // Everything is logged. The module "other_module" takes mail for spam whose subject begins with "cheap".
  ModuleScene();

  // What was logged since the last call, line by line; warnings and errors begin with "warning: " and "error: ".
  std::vector<std::string> NewLines(const std::string& log_name);
  // Lets the modules of an engine read their settings anew, as after a change in the console. The engine's first module
  // has to be one of a test's table.
  void RefreshModules(const mta_testing::TestEngine& engine);

  // What the modules' timers go by.
  testing_support::TestClock& clock() { return clock_; }

  // For the databases of the installation.
  com::Ptr<_Connection> Connect(const std::string& database) const;
  void Execute(const std::string& database, std::u16string_view statement) const;

 private:
  testing_support::TestClock clock_;
  std::map<std::string, size_t> read_;  // how much of each log
};

}  // namespace framework_testing
