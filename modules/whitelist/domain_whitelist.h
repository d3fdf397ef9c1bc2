// The address and domain whitelist: a mail is welcome when the administrator has listed one of its addresses, or when a
// local user has written to its sender and his domain vouches for the server that brought it.
#pragma once

#include "modules/lists/allow_lists.h"
#include "modules/lists/auto_allow_database.h"
#include "modules/spf/vouching.h"
#include "mta/local_domains.h"

namespace whitelist {

class CDomainWhitelist final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT* channels) override;
  bool RefreshConfig() override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override;

 private:
  using WhitelistKind = ExclusionGroup;

  void ReadKinds();
  bool CheckMessage();
  bool CheckManualLists();
  bool AreRecipientsListed(bool may_have_entry);
  bool IsSenderListed(const text::Address& sender, lists::ListType kind, bool may_have_entry);
  bool CheckAutoAllow();
  bool IsFromItsSender();
  bool CheckAddresses(lists::Addresses addresses, lists::ListType kind, bool asks_database);

  spf::Vouching vouching_;
  bool is_enabled_ = false;
  bool is_blacklist_enabled_ = false;
  bool is_auto_allow_enabled_ = false;
  std::vector<WhitelistKind> kinds_;  // by type
  lists::AutoAllowDatabase auto_allow_{module().logger()};
  LocalDomains own_domains_;
};

}  // namespace whitelist
