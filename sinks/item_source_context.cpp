#include "sinks/item_source_context.h"

#include "mta/bag.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/com/stream.h"
#include "platform/system/long_wait.h"
#include "sinks/item_properties.h"

namespace sinks {
namespace {

HRESULT Rewrite(IStream* stream, std::string_view content) {
  HRESULT result = stream->SetSize(0);
  if (SUCCEEDED(result)) result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  return SUCCEEDED(result) ? com::WriteAll(stream, content) : result;
}

// Of the processor time that a mail may take beside others. Who was only at work beside a culprit needs no more.
constexpr DWORD kUsual = 1;
constexpr DWORD kMuch = 20;

constexpr size_t kMostSuspects = 20;
constexpr int kMostStarts = 3;  // of the host apart, which may just end with the last suspect

// Something is wrong with the filters, and not with the mails, when all have failed for so long.
constexpr DWORD kFailuresInARow = 5;
constexpr DWORD kLongWithoutSuccess = 10 * 60 * 1000;

// Other mail may wait for a scan apart.
HRESULT MarkAsAlone(IStream* properties, DWORD patience) {
  com::Ptr<IPropertyBag> bag;
  com::Ptr<IStream> marked;
  std::string content;
  HRESULT result = LoadPropertiesFromStream(properties, &bag);
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), ORVEL_MTAMSGPROPS_IS_ALONE, com::Variant(patience));
  if (SUCCEEDED(result)) result = SavePropertiesToStream(bag.get(), &marked);
  if (SUCCEEDED(result)) result = com::ReadAll(marked.get(), &content);
  return SUCCEEDED(result) ? Rewrite(properties, content) : result;
}

// What a scan ends with that was not what its host has ended for, or was about to.
constexpr bool IsBystander(HRESULT result) {
  return result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED || result == RPC_S_SERVER_UNAVAILABLE ||
         result == RPC_E_DISCONNECTED;
}

}  // namespace

ScanSource::End ScanSource::Scan(const Scanning& scan, HRESULT* result) {
  Current current;
  *result = TakeEngine(&current);
  if (FAILED(*result)) {  // it does not start
    return !RpcRestartSet(*result) || *result == RPC_S_SERVER_UNAVAILABLE ? End::kOver : End::kSuspect;
  }
  *result = RunWatched([&] { return scan(current.engine.get(), current.context); });
  if (!RpcRestartSet(*result)) return End::kOver;
  ForgetEngine(current.stamp);
  return IsBystander(*result) ? End::kBystander : End::kSuspect;
}

HRESULT CItemSourceContext::initItemSourceContext(IUnknown* source) {
  LogInfo(u"CItemSourceContext::initItemSourceContext(%p)", source);
  if (!source) {
    LogError(u"pBag is NULL");
    return E_FAIL;
  }
  com::Ptr<IPropertyBag> bag;
  const HRESULT result = source->QueryInterface(IPropertyBag::kId, bag.OutVoid());
  if (FAILED(result)) {
    LogError(u"Failed to query IID_IPropertyBag, hr=%#x", result);
    return E_FAIL;
  }
  apart_.SetSource(bag);
  beside_doubtful_.SetSource(bag);
  beside_others_.SetSource(std::move(bag));
  return beside_others_.initScanEngine(0);
}

HRESULT CItemSourceContext::uninitScanEngine() {
  beside_doubtful_.uninitScanEngine();
  return beside_others_.uninitScanEngine();
}

HRESULT CItemSourceContext::processItem(IStream* properties, IStream* mail, const std::string& client, DWORD* flags,
                                        ScanFate* fate) {
  LogInfo(u"CItemSourceContext::processItem(%p,%p,%p)", properties, mail, flags);
  std::string original;
  HRESULT result = com::ReadAll(properties, &original);
  if (FAILED(result)) return result;
  DWORD patience = 0;
  bool has_begun = fate->is_costly;  // else there is no host that could scan anything
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    *flags = 0;
    has_begun = true;
    HRESULT prepared = mail->Revert();
    if (SUCCEEDED(prepared)) prepared = Rewrite(properties, original);
    if (SUCCEEDED(prepared) && patience > 0) prepared = MarkAsAlone(properties, patience);
    return SUCCEEDED(prepared) ? engine->Scan(properties, mail, context, flags) : prepared;
  };
  result = RPC_S_CALL_OVERDRAWN;
  if (fate->is_costly || !ScanBesideOthers(client, scan, &result)) result = ScanApart(scan, result, &patience);
  *fate = {.is_costly = result == RPC_S_CALL_OVERDRAWN || patience == kMuch,
           .is_to_blame = has_begun && IsToBlame(result)};
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *flags);
  return result;
}

// False when the failure may come from this scan, and another host may succeed. Whoever did not end the host begins
// again in the next one.
bool CItemSourceContext::ScanBesideOthers(const std::string& client, const ScanSource::Scanning& scan,
                                          HRESULT* result) {
  constexpr int kMostScans = 30;  // each end takes another mail away
  using End = ScanSource::End;
  End end = End::kBystander;
  for (int i = 0; i < kMostScans && end == End::kBystander; ++i) {
    if (harmless_clients_.Have(client)) {
      end = beside_others_.Scan(scan, result);
      if (end == End::kOver && SUCCEEDED(*result)) harmless_clients_.Add(client);
    } else {
      const sys::LongWait wait;
      end = beside_doubtful_.Scan(scan, result);
    }
  }
  if (harmless_clients_.AreAll() && beside_doubtful_.getScanEngine().engine) beside_doubtful_.uninitScanEngine();
  if (end != End::kOver) harmless_clients_.Remove(client);
  return end == End::kOver;
}

// Who is known to need much time, or shows it here, waits behind those who may be innocent.
HRESULT CItemSourceContext::ScanApart(const ScanSource::Scanning& scan, HRESULT result, DWORD* patience) {
  const sys::LongWait wait;
  const WaitingLine::Guest guest(&suspects_);
  for (const DWORD times : {kUsual, kMuch}) {
    const bool is_costly = result == RPC_S_CALL_OVERDRAWN;
    if (is_costly != (times == kMuch)) continue;
    if (is_costly && (is_awaited_ || guest.place() > kMostSuspects)) break;
    const WaitingLine::Turn turn(&suspects_, times);
    *patience = times;
    for (int i = 0; i < kMostStarts && apart_.Scan(scan, &result) == ScanSource::End::kBystander;) ++i;
  }
  if (guest.is_last()) apart_.uninitScanEngine();
  return result;
}

// A sender can see to it that his mail fails.
bool CItemSourceContext::IsToBlame(HRESULT result) {
  const DWORD now = sys::TickCount();
  if (SUCCEEDED(result)) {
    failures_ = 0;
    last_success_ = now;
    return false;
  }
  if (result == RPC_S_SERVER_UNAVAILABLE) return false;
  const bool have_others_failed = ++failures_ > kFailuresInARow && now - last_success_ > kLongWithoutSuccess;
  return result == RPC_S_CALL_OVERDRAWN || result == kUnreadableMail || !have_others_failed;
}

}  // namespace sinks
