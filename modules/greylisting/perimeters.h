// The servers through which mail comes from outside before it reaches this one: the organisation's own, and those of
// the hosted mail service.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "modules/framework/module_context.h"

namespace greylisting {

struct Perimeters {
  explicit Perimeters(const framework::CModuleContext& context, const com::Ptr<_Connection>& database);  // reads them

  bool is_only_one = false;  // this machine, so `servers` counts for nothing
  bool uses_hosted = false;
  IPList servers;
};

// The hosted service's servers. All contexts of the process have one list of them, which is kept up to date as long as
// one context wants it.
class HostedPerimeters {
 public:
  HostedPerimeters();
  ~HostedPerimeters() { Want(false); }
  HostedPerimeters(const HostedPerimeters&) = delete;
  HostedPerimeters& operator=(const HostedPerimeters&) = delete;

  void Want(bool wanted);
  bool IsPerimeter(const std::string& ip) const;

 private:
  struct Shared;
  const std::shared_ptr<Shared> shared_;
  bool is_wanted_ = false;
};

}  // namespace greylisting
