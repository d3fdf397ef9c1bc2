// One mail in an engine's chain. A mail for a list leaves the chain and the SMTP service: the list server gets it, and
// its other recipients a copy.
#pragma once

#include "listrouting/recipients.h"
#include "listrouting/route_context.h"
#include "mta/deeds.h"

namespace listroute {

class CLRoute2 {
 public:
  explicit CLRoute2(CLRouteContextMTA* context) : context_(*context), log_(context_.GetModuleContext()) {}

  void SetSender(CLRouteRecipient sender) { envelope_.sender = std::move(sender); }
  void AddRecipient(CLRouteRecipient recipient) { envelope_.recipients.push_back(std::move(recipient)); }

  DWORD ProcessRecipients();   // bits of FLAGS_PROCESS_RECIPIENTS
  Deed HandedToLists() const;  // what there is to tell afterwards
  const std::vector<CLRouteRecipient>& recipients() const { return envelope_.recipients; }
  // Both the list server and the other recipients have the mail when it returns. A failure raises a _com_error; the
  // mail then has to go its usual way.
  void ProcessMessage(const VARIANT* channels, IPropertyBag* bag, IStream* mail);

 private:
  CLRouteContextMTA& context_;
  context::CModuleContext& log_;
  CLRouteRecipients envelope_;
};

class CLRouteDriverMTA {
 public:
  explicit CLRouteDriverMTA(CLRouteContextMTA* context) : context_(context), log_(context->GetModuleContext()) {}

  void initMessage(IPropertyBag* bag);
  DWORD processMessage(const VARIANT* channels, IPropertyBag* bag);  // bits of ModuleResult
  void uninitMessage() { log_.Trace(u"CLRouteDriverMTA::uninitMessage"); }

  context::CModuleContext& log() { return log_; }

 private:
  CLRouteRecipient ReadSender(IPropertyBag* bag);

  CLRouteContextMTA* const context_;
  context::CModuleContext& log_;
  com::Ptr<IStream> mail_;
};

}  // namespace listroute
