// An installation whose scan host runs as a program, with a module that does what a mail's sender says.
#pragma once

#include <filesystem>
#include <thread>

#include "platform/com/activation.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/testing/processes.h"
#include "scanhost/testing/scanned_mail.h"

namespace scanhost_testing {

class HostInstallation : public testing_support::TestInstallation {
 public:
  HostInstallation() {
    std::filesystem::create_symlink(ANSWERING_MODULE, sys::JoinPath(folder(), "answering_module.so"));
    for (const std::u16string name : {u"Inbound", u"EndOfData"}) {
      const std::u16string key = u"SOFTWARE\\Orvel\\QL15\\Engines\\" + name;
      sys::DeleteRegTree(sys::RegRoot::kLocalMachine, key);
      sys::RegKey engine;
      engine.Create(sys::RegRoot::kLocalMachine, key);
      engine.SetText(u"answering", u"20;answering_module.dll");
    }
  }
  // A host ends soon after its last client. Until then it writes into the folder.
  ~HostInstallation() {
    LetScanEnd();
    EXPECT_TRUE(Within([this] { return Hosts().empty(); })) << "a process is left";
  }

  // The scan of a mail from "wait@...".
  void WaitForScan() const {
    EXPECT_TRUE(Within([this] { return sys::FileExists(scan_); }));
  }
  void LetScanEnd() const { sys::DeleteFile(scan_); }

  // Programs that were started for this installation.
  std::vector<pid_t> Hosts() const { return testing_support::ProcessesOf(folder()); }

  template <class Condition>
  static bool Within(Condition condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
  }

 private:
  const std::string scan_ = sys::JoinPath(sys::TempFolder(), "scan");
};

template <class Interface>
com::Ptr<Interface> CreateRemote(const CLSID& id, HRESULT expected = S_OK) {
  com::Ptr<Interface> object;
  EXPECT_EQ(CoCreateInstance(id, nullptr, CLSCTX_LOCAL_SERVER, Interface::kId, object.OutVoid()), expected);
  return object;
}

}  // namespace scanhost_testing
