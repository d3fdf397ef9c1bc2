// The servers that take mail from outside for the organisation, and whose peer a message therefore came from.
#pragma once

#include <string>
#include <vector>

#include "common/ipaddress/ip_list.h"
#include "contentservers/infofetch/shared.h"
#include "platform/ado/ado.h"

namespace infofetch {

class Perimeter {
 public:
  explicit Perimeter(Shared& shared) : shared_(shared), log_(shared.log) {}

  // Reads the configuration. What cannot be read stays as it was, and the log tells why. S_FALSE when there are no
  // servers to know.
  HRESULT Refresh(const com::Ptr<_Connection>& connection);

  bool IsThisMachine() const { return is_this_machine_; }

  // `servers` are the addresses that the Received lines name, the newest first and at least one; "" stands for a server
  // without a known address. `client` has handed the message to this machine; "" when it came without a connection. The
  // result is one of all these, or "" when none is the answer.
  std::string FindConnectingIP(const std::vector<std::string>& servers, const std::string& client);

 private:
  HRESULT ReadServers(const com::Ptr<_Connection>& connection);
  HRESULT LoadGateways(const com::Ptr<_Connection>& connection);
  void ReadHostedOption(const com::Ptr<_Connection>& connection);
  bool IsStranger(const std::string& client);
  std::string FindPeerOfPerimeter(const std::vector<std::string>& servers);
  bool IsPerimeterServer(const std::string& address);

  Shared& shared_;
  const Log& log_;
  bool is_this_machine_ = false;
  bool use_hosted_ = false;
  IPList gateways_;
  IPList own_networks_;
};

}  // namespace infofetch
