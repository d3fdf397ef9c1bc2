// The scan engine as a sink uses it. All mail is scanned in one host. A mail that has ended it, or takes more processor
// time than a mail may, is scanned once more in a host apart, with much more time. It harms no other there, and the
// queue goes on with other mail. For a while, only clients that are known to be harmless share the
// first host then (standings.h): whoever sends such mails would else have all others begin anew each time.
#pragma once

#include "scanhost/scanhost.h"
#include "sinks/scan_host_client.h"
#include "sinks/sinks.h"
#include "sinks/standings.h"
#include "sinks/waiting_line.h"

namespace sinks {

// The engine in one of the hosts.
class ScanSource final : public ScanHostClient<IScanEngine> {
 public:
  ScanSource(const GUID& place) : ScanHostClient(u"CItemSourceContext", CLSID_ScanEngine, place) {}

  void SetSource(com::Ptr<IPropertyBag> source) { source_ = std::move(source); }

  using Scanning = std::function<HRESULT(IScanEngine* engine, DWORD context)>;
  enum class End {
    kOver,       // with a result
    kBystander,  // the host has ended for something else: the next one can be tried
    kSuspect,    // it may have ended for this scan
  };
  // Starts the engine when there is none.
  End Scan(const Scanning& scan, HRESULT* result);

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
  // asked to revert. A mail that turns out to be costly needs a host apart. Given along with the mail again, that sends
  // it there at once.
  HRESULT processItem(IStream* properties, IStream* mail, const Origin& origin, DWORD* flags, bool* is_costly);

  // Whether a scan has failed for its mail, as a sender can bring about, and the filters are in order.
  bool IsMailToBlame(HRESULT result, IStream* failed);

 private:
  bool ScanBesideOthers(const Origin& origin, const ScanSource::Scanning& scan, HRESULT* result);
  void ScanApart(const ScanSource::Scanning& scan, HRESULT* result);

  ScanSource& HostFor(const Origin& origin, Standing standing);

  // For the harmless, for culprits, and several for strangers, or each could hold up all others.
  ScanSource beside_others_[std::size(kSharedPlaces)] = {kSharedPlaces[0], kSharedPlaces[1], kSharedPlaces[2],
                                                         kSharedPlaces[3], kSharedPlaces[4], kSharedPlaces[5]};
  Standings standings_;
  ScanSource apart_;
  const bool is_awaited_;
  WaitingLine suspects_;  // for the host apart
};

}  // namespace sinks
