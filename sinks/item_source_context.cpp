#include "sinks/item_source_context.h"

#include "mta/bag.h"
#include "mta/properties.h"
#include "platform/com/stream.h"
#include "sinks/item_properties.h"

namespace sinks {
namespace {

HRESULT Rewrite(IStream* stream, std::string_view content) {
  HRESULT result = stream->SetSize(0);
  if (SUCCEEDED(result)) result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  return SUCCEEDED(result) ? com::WriteAll(stream, content) : result;
}

// Other mail may wait for a scan apart.
HRESULT MarkAsAlone(IStream* properties) {
  com::Ptr<IPropertyBag> bag;
  com::Ptr<IStream> marked;
  std::string content;
  HRESULT result = LoadPropertiesFromStream(properties, &bag);
  if (SUCCEEDED(result)) result = WriteProperty(bag.get(), ORVEL_MTAMSGPROPS_IS_ALONE, com::Variant(DWORD(1)));
  if (SUCCEEDED(result)) result = SavePropertiesToStream(bag.get(), &marked);
  if (SUCCEEDED(result)) result = com::ReadAll(marked.get(), &content);
  return SUCCEEDED(result) ? Rewrite(properties, content) : result;
}

// What a scan ends with that was not at work when its host ended, or was about to.
constexpr bool IsBystander(HRESULT result) {
  return result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED || result == RPC_S_SERVER_UNAVAILABLE ||
         result == RPC_E_DISCONNECTED;
}

}  // namespace

bool ScanSource::Scan(const Scanning& scan, HRESULT* result) {
  constexpr int kMostScans = 3;
  for (int i = 0; i < kMostScans; ++i) {
    Current current;
    *result = TakeEngine(&current);
    if (FAILED(*result)) return !RpcRestartSet(*result) || *result == RPC_S_SERVER_UNAVAILABLE;  // it does not start
    *result = RunWatched([&] { return scan(current.engine.get(), current.context); });
    if (!RpcRestartSet(*result)) return true;
    ForgetEngine(current.stamp);
    if (!IsBystander(*result)) break;
  }
  return false;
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
  beside_others_.SetSource(std::move(bag));
  return beside_others_.initScanEngine(0);
}

HRESULT CItemSourceContext::processItem(IStream* properties, IStream* mail, DWORD* flags) {
  LogInfo(u"CItemSourceContext::processItem(%p,%p,%p)", properties, mail, flags);
  std::string original;
  HRESULT result = com::ReadAll(properties, &original);
  if (FAILED(result)) return result;
  bool is_alone = false;
  const auto scan = [&](IScanEngine* engine, DWORD context) {
    *flags = 0;
    HRESULT prepared = mail->Revert();
    if (SUCCEEDED(prepared)) prepared = Rewrite(properties, original);
    if (SUCCEEDED(prepared) && is_alone) prepared = MarkAsAlone(properties);
    return SUCCEEDED(prepared) ? engine->Scan(properties, mail, context, flags) : prepared;
  };
  if (!beside_others_.Scan(scan, &result)) {
    is_alone = true;
    result = ScanApart(scan);
  }
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *flags);
  return result;
}

// The host goes when nobody waits for it any more.
HRESULT CItemSourceContext::ScanApart(const ScanSource::Scanning& scan) {
  ++suspects_;
  const std::lock_guard alone(apart_lock_);
  HRESULT result = E_FAIL;
  apart_.Scan(scan, &result);
  if (--suspects_ == 0) apart_.uninitScanEngine();
  return result;
}

}  // namespace sinks
