// What the administrator has chosen for SPF.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "modules/spf/evaluation.h"
#include "platform/ado/ado.h"

namespace spf {

struct CSPFSettings {
  // After a failure, what was not read keeps its value.
  HRESULT LoadMain(const com::Ptr<_Connection>& database, const Log& log);

  LONG rejection_level = 2;
  bool excludes_ips = false;
  IPList excluded_ips;
  bool excludes_addresses = false;  // of recipients, and of senders
  std::vector<std::string> excluded_recipients;
  LookupSettings lookups;
};

}  // namespace spf
