// The address and domain whitelist: a mail is welcome when the administrator has listed one of its addresses, or when a
// local user has written to its sender and nothing says that another one has sent it. Bounces and out-of-office replies
// are judged by whom they answer for.
#pragma once

#include "modules/framework/findings.h"
#include "modules/framework/out_of_office.h"
#include "modules/lists/allow_lists.h"
#include "modules/lists/early_look_ups.h"
#include "modules/lists/report_outcome.h"
#include "modules/spf/forgery_check.h"
#include "mta/local_domains.h"

namespace whitelist {

class CDomainWhitelist final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT* channels) override;
  bool RefreshConfig() override;
  void LookAhead(IPropertyBag* bag) override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override;
  void MarkMessage(IPropertyBag* bag, bool is_hit) override;
  void ResetMessage() override { report_.reset(); }

 private:
  using WhitelistKind = ExclusionGroup;
  static constexpr size_t kAllTypes = lists::kListTypes;  // the place of the kind that has every entry

  void ReadKinds();
  bool CheckMessage(IPropertyBag* bag);
  bool CheckManualLists();
  bool CheckAutoAllow(IPropertyBag* bag);
  bool IsFromItsSender(IPropertyBag* bag);
  bool CheckAddresses(lists::Addresses addresses, size_t kind, bool asks_database);

  // report_check.cpp
  ReportOutcome CheckReport(IPropertyBag* bag);
  bool CheckEmbeddedMessage(IMimeEntity* embedded);
  bool MayAnswerUser(framework::CMessageWrapper& returned);
  bool CheckPostmaster();

  spf::ForgeryCheck spf_;
  std::atomic<bool> is_enabled_ = false;
  std::atomic<bool> is_auto_allow_enabled_ = false;
  lists::EarlyLookUps early_look_ups_;
  std::vector<WhitelistKind> kinds_;  // by type
  lists::AutoAllowDatabase auto_allow_{module().logger()};
  LocalDomains own_domains_;
  framework::OOParser out_of_office_{module().logger()};
  std::optional<ReportOutcome> report_;  // nothing for an ordinary message
};

}  // namespace whitelist
