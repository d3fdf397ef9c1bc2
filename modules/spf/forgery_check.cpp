/*
 * Runs the SPF check on behalf of other modules, with one lasting context and a short-lived
 * CSPFMessage for each mail.
 */
#include "modules/spf/forgery_check.h"

#include "modules/spf/message.h"

namespace spf {

void ForgeryCheck::Open(const VARIANT* channels) {
  channels_ = channels;
  context_.emplace();
  if (FAILED(context_->InitContext(channels))) context_.reset();
}

void ForgeryCheck::Refresh() {
  if (context_) context_->RefreshContext(channels_);
}

std::optional<bool> ForgeryCheck::IsForged(IPropertyBag* bag, const text::Address& author) {
  if (!context_) return false;
  CSPFMessage message(*context_);
  // A message that can't be started counts as not forged.
  return SUCCEEDED(message.InitMessage(channels_, 0, bag)) ? message.IsForbidden(bag, author) : false;
}

}  // namespace spf
