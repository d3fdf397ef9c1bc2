// Tests of how a refresh is asked for, also by several processes at once.
#include "outside/relayproxy/relayproxy.h"

#include <gtest/gtest.h>

#include <list>

#include "platform/system/error.h"
#include "platform/system/registry.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

TEST(TriggerRefresh, NoRaiseIsLostBetweenProcesses) {
  constexpr DWORD kProcesses = 4, kRaises = 15;
  const testing_support::TestInstallation installation;
  std::list<testing_support::Child> children;
  for (DWORD i = 0; i < kProcesses; ++i) {
    children.emplace_back([] {
      HRESULT result = S_OK;
      for (DWORD raised = 0; raised < kRaises && SUCCEEDED(result); ++raised) {
        // On a busy machine one may wait too long for its turn. It says so, and tries again.
        while ((result = CTriggerRefresh().triggerGlobalRefresh()) == HRESULT_FROM_WIN32(ERROR_TIMEOUT)) continue;
      }
      return SUCCEEDED(result);
    });
  }
  for (testing_support::Child& child : children) EXPECT_TRUE(child.Succeeds());

  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Engines\\ENGCFG");
  EXPECT_EQ(key.Number(u"refresh"), kProcesses * kRaises);
}

TEST(TriggerRefresh, FailsInAFolderThatIsNoInstallation) {
  const testing_support::TestInstallation installation;
  CTriggerRefresh trigger;
  trigger.init(u"/nowhere");
  EXPECT_TRUE(FAILED(trigger.triggerGlobalRefresh()));
}

}  // namespace
