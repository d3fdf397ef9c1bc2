// An installation in which header checking looks at accepted mail, behind the module that does what the sender says.
#pragma once

#include "platform/ado/ado.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/testing/host_installation.h"

namespace suite_testing {

class FilteringInstallation : public scanhost_testing::HostInstallation {
 public:
  FilteringInstallation() {
    sys::RegKey engine;
    engine.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Engines\\Inbound");
    engine.SetText(u"hdrcheck", u"200;hdrcheck.dll");
  }

  // For mail that header checking objects to, from the next start of the scan host on.
  void ChooseActions(DWORD actions) const {
    const auto connection = ado::NewConnection();
    connection->Open(u"Data Source=" + text::FromUtf8(sys::JoinPath(folder(), "config.mdb")));
    connection->Execute(text::Format(u"UPDATE actions SET actionsflag = %lu", actions));
  }
};

}  // namespace suite_testing
