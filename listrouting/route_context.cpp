#include "listrouting/route_context.h"

namespace listroute {

CLRouteContext::CLRouteContext(std::shared_ptr<context::CModuleContext> module, const Face& face)
    : module_(std::move(module)),
      face_(face),
      submitter_(module_.get()),
      resolver_(module_.get()),
      poller_(module_.get(), [this] {
        module_->Trace(face_.refresh);
        return resolver_.refresh();
      }) {}

void CLRouteContext::initLRouteContext(com::Ptr<IUserLookups> users) {
  poller_.Start([&] {
    module_->Trace(u"%s,Initializing resolver...", face_.start);
    const bool is_done = resolver_.init(std::move(users));
    module_->Trace(u"%s,Initializing resolver...ok", face_.start);
    return is_done;
  });
}

}  // namespace listroute
