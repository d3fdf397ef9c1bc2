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

// All other mail waits for the second scan.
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

}  // namespace

HRESULT CItemSourceContext::initItemSourceContext(IUnknown* source) {
  LogInfo(u"CItemSourceContext::initItemSourceContext(%p)", source);
  if (!source) {
    LogError(u"pBag is NULL");
    return E_FAIL;
  }
  const HRESULT result = source->QueryInterface(IPropertyBag::kId, source_.OutVoid());
  if (FAILED(result)) {
    LogError(u"Failed to query IID_IPropertyBag, hr=%#x", result);
    return E_FAIL;
  }
  return initScanEngine(0);
}

HRESULT CItemSourceContext::processItem(IStream* properties, IStream* mail, DWORD* flags) {
  LogInfo(u"CItemSourceContext::processItem(%p,%p,%p)", properties, mail, flags);
  Current current = getScanEngine();
  if (!current.engine) {
    LogError(u"getScanEngine...FAILED [NULL]");
    LogError(u"Restarting Scan Engine...");
    const HRESULT result = initScanEngine(current.stamp);
    if (FAILED(result)) {
      LogInfo(u"Restarting Scan Engine...FAILED[0x%X]", result);
      return result;
    }
    current = getScanEngine();
  } else {
    LogInfo(u"CItemSourceContext::processItem,getScanEngine...ok");
  }

  std::string original;
  HRESULT result = com::ReadAll(properties, &original);
  if (FAILED(result)) return result;
  const auto scan = [&] {
    *flags = 0;
    if (!current.engine) {
      LogInfo(u"getScanEngine...FAILED");
      return E_FAIL;
    }
    return current.engine->Scan(properties, mail, current.context, flags);
  };
  const auto prepare_again = [&] {
    current = getScanEngine();
    HRESULT prepared = mail->Revert();
    if (SUCCEEDED(prepared)) prepared = Rewrite(properties, original);
    return SUCCEEDED(prepared) ? MarkAsAlone(properties) : prepared;
  };
  result = RunWithRestart(current.stamp, scan, prepare_again);
  FAILED(result) ? LogError(u"Scanning...FAILED [0x%X]", result) : LogInfo(u"ScanResult[0x%X]", *flags);
  return result;
}

}  // namespace sinks
