// The suite's allow lists, as far as greylisting asks them: addresses and domains, senders that were allowed
// automatically, and connecting addresses.
#pragma once

#include <functional>

#include "modules/lists/allow_lists.h"
#include "modules/lists/auto_allow_database.h"

namespace greylisting {

class CDomainWhitelist {
 public:
  // Reads the switches and the entries with wildcards. `auto_allow` is the database of automatically allowed senders.
  CDomainWhitelist(framework::CModuleContext& context, lists::AutoAllowDatabase& auto_allow);

  // Whether the current message's envelope is. "SMTP only" leaves out the lists of addresses in the mail's header and
  // the automatically allowed ones, who are an exception only where `may_write_as` says so.
  bool IsWhitelisted(bool smtp_only, const std::function<bool(const text::Address& sender)>& may_write_as) const;

 private:
  bool IsAutoAllowed(const text::Address& sender) const;

  framework::CModuleContext& context_;
  lists::AutoAllowDatabase& auto_allow_;
  bool is_enabled_ = false;
  bool is_auto_allow_enabled_ = false;
  std::vector<ExclusionGroup> lists_;  // by type
};

class CIPAllow {
 public:
  explicit CIPAllow(framework::CModuleContext& context);  // reads it
  bool Execute(const std::string& ip) const;              // whether the address is allowed

 private:
  framework::CModuleContext& context_;
  IPList entries_;
};

}  // namespace greylisting
