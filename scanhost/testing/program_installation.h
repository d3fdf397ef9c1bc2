// An installation in which programs run beside the test.
#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "platform/ado/open_file.h"
#include "platform/testing/installation.h"
#include "platform/testing/processes.h"

namespace scanhost_testing {

class ProgramInstallation : public testing_support::TestInstallation {
 public:
  // No name server of the network is asked: nobody listens there.
  ProgramInstallation() {
    ado::OpenConfiguration()->Execute(u"UPDATE dns_server SET use_default = 0, name = '127.0.0.1:9'");
  }
  // A host ends soon after its last client. Until then it writes into the folder.
  ~ProgramInstallation() {
    // A service that a killed process had just launched may show only now.
    const auto is_empty = [this] { return testing_support::KillServicesOf(folder()), Hosts().empty(); };
    EXPECT_TRUE(Within(is_empty)) << "a process is left";
  }

  // Programs that were started for this installation.
  std::vector<pid_t> Hosts() const { return testing_support::ProcessesOf(folder()); }

  template <class Condition>
  static bool Within(Condition condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
  }
};

}  // namespace scanhost_testing
