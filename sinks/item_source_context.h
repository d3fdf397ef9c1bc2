// The scan engine as a sink uses it. All mail is scanned in one host. A mail that was at work there when that ended may
// have ended it, so it is scanned once more in a host apart, where it can harm no other.
#pragma once

#include "scanhost/scanhost.h"
#include "sinks/scan_host_client.h"

namespace sinks {

// The engine in one of the hosts.
class ScanSource final : public ScanHostClient<IScanEngine> {
 public:
  explicit ScanSource(const GUID& place) : ScanHostClient(u"CItemSourceContext", CLSID_ScanEngine, place) {}

  void SetSource(com::Ptr<IPropertyBag> source) { source_ = std::move(source); }

  using Scanning = std::function<HRESULT(IScanEngine* engine, DWORD context)>;
  // Starts the engine when there is none. Whoever was not at work when the host ended begins again. False when the
  // failure may come from this scan, and another host may succeed.
  bool Scan(const Scanning& scan, HRESULT* result);

 private:
  HRESULT InitEngine(IScanEngine* engine, DWORD* context) override { return engine->Init(source_.get(), context); }
  HRESULT UninitEngine(IScanEngine* engine, DWORD context) override { return engine->Uninit(source_.get(), context); }

  com::Ptr<IPropertyBag> source_;
};

class CItemSourceContext final {
 public:
  // The host apart gets the place, as com::CreateInServer has it.
  explicit CItemSourceContext(const GUID& place) : apart_(place) {}

  // The holder names the source of the mail. When the engine cannot start, the next mail tries again.
  HRESULT initItemSourceContext(IUnknown* source);
  HRESULT uninitScanEngine() { return beside_others_.uninitScanEngine(); }

  // Each scan sees the mail and its properties as they were at first: `mail` forgets what was written to it when it is
  // asked to revert.
  HRESULT processItem(IStream* properties, IStream* mail, DWORD* flags);

 private:
  HRESULT ScanApart(const ScanSource::Scanning& scan);

  ScanSource beside_others_{GUID()};
  ScanSource apart_;
  std::atomic<int> suspects_ = 0;  // who are scanned apart, or wait for that
  std::mutex apart_lock_;          // one at a time
};

}  // namespace sinks
