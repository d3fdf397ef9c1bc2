// An installation in which header checking looks at accepted mail, behind the module that does what the sender says.
#pragma once

#include "platform/ado/open_file.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/testing/host_installation.h"
#include "setup/setup.h"
#include "setup/sink_bindings.h"

namespace suite_testing {

class FilteringInstallation : public scanhost_testing::HostInstallation {
 public:
  FilteringInstallation() { Engine(u"Inbound").SetText(u"hdrcheck", u"200;hdrcheck.dll"); }

  // From the engine for accepted mail into the one for mail that leaves, whose event gets its sink.
  void MoveAnsweringModuleToOutbound() const {
    Engine(u"Inbound").DeleteValue(u"answering");
    Engine(u"Outbound").SetText(u"answering", u"20;answering_module.dll");
    setup::BindSinks(kProduct);
  }

  void AddListRouting() const { Engine(u"Inbound").SetText(u"listroute", u"10000;listroute.dll"); }

  // For mail that header checking objects to, from the next start of the scan host on.
  void ChooseActions(DWORD actions) const { Configure(text::Format(u"UPDATE actions SET actionsflag = %lu", actions)); }

  void Configure(const std::u16string& statement) const {
    ado::OpenFile(sys::JoinPath(folder(), "config.mdb"))->Execute(statement);
  }

 private:
  static constexpr char16_t kProduct[] = u"SOFTWARE\\Orvel\\QL15";

  static sys::RegKey Engine(const std::u16string& name) {
    sys::RegKey engine;
    engine.Create(sys::RegRoot::kLocalMachine, kProduct + (u"\\Engines\\" + name));
    return engine;
  }
};

}  // namespace suite_testing
