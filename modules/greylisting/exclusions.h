// What an administrator excludes from greylisting: connecting addresses, senders and recipients.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "modules/lists/address_list.h"

namespace greylisting {

class CExclusions {
 public:
  explicit CExclusions(framework::CModuleContext& context);  // reads them

  bool IsIPExcluded(const std::string& ip) const;
  bool IsEmailExcluded() const;  // of the current message

 private:
  void Add(const std::u16string& entry, LONG type);
  bool IsListed(const ExclusionGroup& group, lists::Addresses addresses) const;

  framework::CModuleContext& context_;
  IPList ips_;
  ExclusionGroup senders_{u"SMTPFromExclusion", 1};
  ExclusionGroup recipients_{u"SMTPToExclusion", 2};
};

}  // namespace greylisting
