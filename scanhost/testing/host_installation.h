// An installation whose scan host runs as a program, with a module that does what a mail's sender says.
#pragma once

#include <filesystem>

#include "platform/com/activation.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "scanhost/testing/program_installation.h"
#include "scanhost/testing/scanned_mail.h"

namespace scanhost_testing {

class HostInstallation : public ProgramInstallation {
 public:
  HostInstallation() {
    std::filesystem::create_symlink(ANSWERING_MODULE, sys::JoinPath(folder(), "answering_module.so"));
    for (const std::u16string name : {u"Inbound", u"EndOfData"}) {
      const std::u16string key = u"SOFTWARE\\Orvel\\QL15\\Engines\\" + name;
      // Whatever engines stood under the key go first, so that the answering module is the only
      // one entered there.
      sys::DeleteRegTree(sys::RegRoot::kLocalMachine, key);
      sys::RegKey engine;
      engine.Create(sys::RegRoot::kLocalMachine, key);
      engine.SetText(u"answering", u"20;answering_module.dll");
    }
  }
  // Runs before the base's destructor, which waits for the hosts to end; a scan still waiting for
  // the file to vanish would hold its process until then.
  ~HostInstallation() { LetScanEnd(); }

  // The scan of a mail from "wait@...".
  void WaitForScan() const {
    // Within gives up after 3000 pauses of 10 ms, so a scan that never starts fails the test after
    // about half a minute.
    EXPECT_TRUE(Within([this] { return sys::FileExists(scan_); }));
  }
  void LetScanEnd() const { sys::DeleteFile(scan_); }

 private:
  // Must stay the path that WaitForTest in the answering module uses.
  const std::string scan_ = sys::JoinPath(sys::TempFolder(), "scan");
};

// An unexpected result is recorded but does not end the test, so the caller gets the pointer in
// any case.
template <class Interface>
com::Ptr<Interface> CreateRemote(const CLSID& id, HRESULT expected = S_OK) {
  com::Ptr<Interface> object;
  EXPECT_EQ(CoCreateInstance(id, nullptr, CLSCTX_LOCAL_SERVER, Interface::kId, object.OutVoid()), expected);
  return object;
}

}  // namespace scanhost_testing
