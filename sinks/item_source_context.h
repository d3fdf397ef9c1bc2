// The scan engine as a sink uses it.
#pragma once

#include "scanhost/scanhost.h"
#include "sinks/scan_host_client.h"

namespace sinks {

class CItemSourceContext final : public ScanHostClient<IScanEngine> {
 public:
  CItemSourceContext() : ScanHostClient(u"CItemSourceContext", CLSID_ScanEngine) {}

  // The holder names the source of the mail. When the engine cannot start, the next mail tries again.
  HRESULT initItemSourceContext(IUnknown* source);

  // Has a mail scanned, twice when the scan host fails the first time. The second scan sees the mail and its properties
  // as they were at first: `mail` forgets what was written to it when it is asked to revert.
  HRESULT processItem(IStream* properties, IStream* mail, DWORD* flags);

 private:
  HRESULT InitEngine(IScanEngine* engine, DWORD* context) override { return engine->Init(source_.get(), context); }
  HRESULT UninitEngine(IScanEngine* engine, DWORD context) override { return engine->Uninit(source_.get(), context); }

  com::Ptr<IPropertyBag> source_;
};

}  // namespace sinks
