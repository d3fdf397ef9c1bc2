// The scan engine as a sink uses it. All mail is scanned in one host. What may have ended that is scanned once more in
// a host apart, alone and with much more time: it harms no other there, and only what it does there counts against it.
// For a while, only clients that are known to be harmless share the first host then (standings.h): whoever sends such
// mails would else have all others begin anew each time. Nor do these wait in the queue until strangers are scanned.
#pragma once

#include <mutex>

#include "mta/mta.h"
#include "scanhost/scanhost.h"
#include "sinks/scan_host_client.h"
#include "sinks/sinks.h"
#include "sinks/standings.h"

namespace sinks {

// The mail has crashed its host, or takes more processor time than it may.
constexpr bool IsCulprit(HRESULT result) {
  return result == RPC_S_CALL_CRASHED || result == RPC_S_CALL_OVERDRAWN;
}
// Of CItemSourceContext::processItem: nobody can read the mail, or it was alone and a culprit. After any other failure
// the mail may not be to blame.
constexpr bool IsMailToBlame(HRESULT result) {
  return result == kUnreadableMail || IsCulprit(result);
}
// The host has ended for something else, before or while it had the mail.
constexpr bool IsBystander(HRESULT result) {
  return result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED || result == RPC_E_DISCONNECTED;
}

// The engine in one of the hosts.
class ScanSource final : public ScanHostClient<IScanEngine> {
 public:
  ScanSource(const GUID& place) : ScanHostClient(u"CItemSourceContext", CLSID_ScanEngine, place) {}

  void SetSource(com::Ptr<IPropertyBag> source) { source_ = std::move(source); }

  using Scanning = std::function<HRESULT(IScanEngine* engine, DWORD context)>;
  HRESULT Scan(const Scanning& scan);  // starts the engine when there is none

 private:
  HRESULT InitEngine(IScanEngine* engine, DWORD* context) override { return engine->Init(source_.get(), context); }
  HRESULT UninitEngine(IScanEngine* engine, DWORD context) override { return engine->Uninit(source_.get(), context); }

  com::Ptr<IPropertyBag> source_;
};

class CItemSourceContext final {
 public:
  // The host apart gets the place, as com::CreateInServer has it. Somebody may wait for the scan: what would take long
  // is left to a later one then.
  CItemSourceContext(const GUID& place, bool is_awaited) : apart_(place), is_awaited_(is_awaited) {}

  // The holder names the source of the mail. When the engine cannot start, the next mail tries again.
  HRESULT initItemSourceContext(IUnknown* source);
  HRESULT uninitScanEngine();

  // Each scan sees the mail and its properties as they were at first: `mail` forgets what was written to it when it is
  // asked to revert. A suspect may have ended the host that it shared. Given along with the mail again, that sends it
  // to the host apart at once. A hurried scan, for whose end all wait, is E_PENDING unless the origin is known to be
  // harmless.
  HRESULT processItem(IStream* properties, IStream* mail, const Origin& origin, bool is_hurried, DWORD* flags,
                      bool* is_suspect);

  // Whether the filters can scan a mail of that size on which none can fail.
  bool CanScan(ULONGLONG size);

 private:
  HRESULT ScanBesideOthers(const Origin& origin, bool is_hurried, const ScanSource::Scanning& scan);
  HRESULT ScanApart(const ScanSource::Scanning& scan, const char16_t** mark);
  ScanSource& HostFor(const Origin& origin, Standing standing);

  // For the harmless, for culprits, and several for strangers, or each could hold up all others.
  ScanSource beside_others_[std::size(kSharedPlaces)] = {kSharedPlaces[0], kSharedPlaces[1], kSharedPlaces[2],
                                                         kSharedPlaces[3], kSharedPlaces[4], kSharedPlaces[5]};
  Standings standings_;
  ScanSource apart_;
  std::mutex apart_lock_;        // held by whoever is scanned there
  std::atomic<int> guests_ = 0;  // who are there, or wait
  const bool is_awaited_;
};

}  // namespace sinks
