// The address and domain whitelist: a mail is welcome when the administrator has listed one of its addresses, or when a
// local user has written to its sender. Bounces and out-of-office replies are judged by whom they answer for.
#pragma once

#include "modules/framework/findings.h"
#include "modules/framework/out_of_office.h"
#include "modules/lists/allow_lists.h"
#include "modules/lists/early_look_ups.h"
#include "modules/lists/report_outcome.h"

namespace whitelist {

class CDomainWhitelist final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override;
  bool RefreshConfig() override;
  void LookAhead(IPropertyBag* bag) override;
  bool ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) override;
  void MarkMessage(IPropertyBag* bag, bool is_hit) override;
  void ResetMessage() override { report_.reset(); }

 private:
  using WhitelistKind = ExclusionGroup;
  static constexpr size_t kAllTypes = lists::kListTypes;  // the place of the kind that has every entry

  void ReadKinds();
  bool CheckMessage();
  bool CheckManualLists();
  bool CheckAutoAllow();
  bool CheckAddresses(lists::Addresses addresses, size_t kind);

  // report_check.cpp
  ReportOutcome CheckReport();
  bool CheckEmbeddedMessage(IMimeEntity* embedded);
  bool CheckPostmaster();
  bool CheckPostmasterDomains(const text::Domain& of_envelope, const text::Domain& of_header);

  std::atomic<bool> is_enabled_ = false;
  std::atomic<bool> is_auto_allow_enabled_ = false;
  lists::EarlyLookUps early_look_ups_;
  std::vector<WhitelistKind> kinds_;  // by type
  lists::AutoAllowDatabase auto_allow_{module().logger()};
  framework::OOParser out_of_office_{module().logger()};
  std::optional<ReportOutcome> report_;  // nothing for an ordinary message
};

}  // namespace whitelist
