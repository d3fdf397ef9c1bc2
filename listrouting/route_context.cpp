/*
 * Keeps the list addresses in step with the settings. initLRouteContext reads them and then starts
 * the poller, whose looks end in FollowSettings; this reads them again after a change of the
 * counter or an attempt that has to be repeated. After either reading, GiveBackMail passes the
 * address check to the submitter if an address may have been lost.
 */
#include "listrouting/route_context.h"

namespace listroute {

CLRouteContext::CLRouteContext(std::shared_ptr<context::CModuleContext> module, const Face& face)
    : module_(std::move(module)),
      face_(face),
      submitter_(module_.get()),
      resolver_(module_.get()),
      poller_([this](const std::u16string& line) { module_->Error(u"%s", line); }) {}

// The counter comes first: a change while the lists are read is seen at the next look.
void CLRouteContext::initLRouteContext(com::Ptr<IUserLookups> users) {
  const bool has_counter = poller_.initPolling(module_->Text(MCXPROP_BASEREGKEY));
  if (has_counter) module_->Trace(u"refresh[%lu]", poller_.refresh());
  module_->Trace(u"%s,Initializing resolver...", face_.start);
  are_lists_current_ = resolver_.init(std::move(users));
  module_->Trace(u"%s,Initializing resolver...ok", face_.start);
  GiveBackMail();
  if (has_counter) poller_.Start([this](DWORD before) { FollowSettings(before); });
}

void CLRouteContext::FollowSettings(DWORD refresh_before) {
  if (poller_.refresh() == refresh_before && are_lists_current_) return;
  module_->Trace(u"refresh[%lu][%lu]", refresh_before, poller_.refresh());
  module_->Trace(face_.refresh);
  are_lists_current_ = false;  // also when reading them throws
  are_lists_current_ = resolver_.refresh();
  GiveBackMail();
}

void CLRouteContext::GiveBackMail() {
  // TakeLoss clears the mark, so one loss leads to one call. The first successful reading counts
  // as a loss too.
  if (resolver_.TakeLoss())
    submitter_.GiveBack([this](std::string_view address) { return resolver_.IsListAddress(address); });
}

}  // namespace listroute
