// The list router as the submission sink uses it. The object that is kept holds what all mail shares; each mail is
// routed by an object of its own.
#pragma once

#include <string>
#include <vector>

#include "scanhost/scanhost.h"
#include "sinks/queue_item.h"
#include "sinks/scan_host_client.h"

namespace sinks {

// What a routing asks of the caller.
enum RouteFlag : DWORD {
  SINK_CONTROL_DELETE = 0x2,          // the list server has the whole mail
  SINK_CONTROL_MODIFY_RECIPS = 0x80,  // the recipients' flags tell who is to be taken off
};

class CListRouteItemSourceContext final : public ScanHostClient<IListRouteWrapper> {
 public:
  CListRouteItemSourceContext() : ScanHostClient(u"CListRouteItemSourceContext", CLSID_ListRouteWrapper) {}

  HRESULT initItemSourceContext();

  // The recipients get the router's flags when it succeeds.
  HRESULT processItem(const std::string& sender, DWORD sender_flags, std::vector<RouteRecipient>* recipients,
                      IStream* mail, DWORD* route_flags);

 private:
  HRESULT InitEngine(IListRouteWrapper* engine, DWORD* context) override { return engine->Init(context); }
  HRESULT UninitEngine(IListRouteWrapper* engine, DWORD context) override { return engine->Uninit(context); }

  HRESULT CreateForMail(com::Ptr<IListRouteWrapper>* wrapper);
  HRESULT CreateListRouteObject(com::Ptr<IListRouteWrapper>* wrapper);
  HRESULT _processItem(com::Ptr<IListRouteWrapper>* wrapper, const std::string& sender, DWORD sender_flags,
                       std::vector<RouteRecipient>* recipients, IStream* mail, DWORD* route_flags);
};

}  // namespace sinks
