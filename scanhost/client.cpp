// What a program needs that calls the scan host, and what the host needs to be called.
#include "scanhost/property_bag_argument.h"
#include "scanhost/scanhost.h"

namespace {

// The number given to Call is the method's place in the list of kScanEngine below: Init 0, Uninit
// 1, Scan 2. Change both together, or a call reaches the wrong method.
class ScanEngineProxy final : public com::Proxy<IScanEngine> {
 public:
  using Proxy::Proxy;
  HRESULT Init(IPropertyBag* source, DWORD* context) override {
    // Cleared before the call, so the caller finds 0 rather than an old value if the host can't be
    // reached.
    if (context) *context = 0;
    return Call(0, source, context);
  }
  HRESULT Uninit(IPropertyBag* source, DWORD context) override { return Call(1, source, context); }
  HRESULT Scan(IStream* properties, IStream* mail, DWORD context, DWORD* flags) override {
    if (flags) *flags = 0;
    return Call(2, properties, mail, context, flags);
  }
};

// Numbered like the list of kListRouteWrapper, from Init 0 to DestroyListRouteObject 8.
class ListRouteWrapperProxy final : public com::Proxy<IListRouteWrapper> {
 public:
  using Proxy::Proxy;
  HRESULT Init(DWORD* context) override { return Call(0, context); }
  HRESULT Uninit(DWORD context) override { return Call(1, context); }
  HRESULT SetSender(BSTR sender, DWORD flags) override { return Call(2, sender, flags); }
  HRESULT AddRecipient(BSTR recipient, DWORD flags) override { return Call(3, recipient, flags); }
  HRESULT ProcessRecipients(DWORD* result) override { return Call(4, result); }
  HRESULT ProcessMessage(IStream* mail, DWORD* result) override { return Call(5, mail, result); }
  HRESULT GetRecipientFlags(DWORD index, DWORD* flags) override { return Call(6, index, flags); }
  HRESULT CreateListRouteObject(DWORD context) override { return Call(7, context); }
  HRESULT DestroyListRouteObject() override { return Call(8); }
};

}  // namespace

// These stand above the classes that use them: objects of one source file are initialized from top
// to bottom, so the identifiers are ready when the RemoteClass objects copy or read them.
const CLSID CLSID_ScanEngine = sys::Guid("{9E2F5A38-F45C-48FE-A62E-238D69CE6637}");
const CLSID CLSID_ListRouteWrapper = sys::Guid("{9DE1008F-1451-4E2E-8767-A1DAF9BE3560}");

// Made when the program starts, so merely linking this in sets up the class for both sides: the
// proxy for callers, the list of served methods for the host.
static const com::RemoteClass kScanEngine(CLSID_ScanEngine, com::MakeProxy<ScanEngineProxy>, IScanEngine::kId,
                                          {com::Serve<&IScanEngine::Init>, com::Serve<&IScanEngine::Uninit>,
                                           com::Serve<&IScanEngine::Scan>});

// A new method needs an entry here and a proxy method with the same number; adding it at the end
// leaves the other numbers as they are.
static const com::RemoteClass kListRouteWrapper(
    CLSID_ListRouteWrapper, com::MakeProxy<ListRouteWrapperProxy>, IListRouteWrapper::kId,
    {com::Serve<&IListRouteWrapper::Init>, com::Serve<&IListRouteWrapper::Uninit>,
     com::Serve<&IListRouteWrapper::SetSender>, com::Serve<&IListRouteWrapper::AddRecipient>,
     com::Serve<&IListRouteWrapper::ProcessRecipients>, com::Serve<&IListRouteWrapper::ProcessMessage>,
     com::Serve<&IListRouteWrapper::GetRecipientFlags>, com::Serve<&IListRouteWrapper::CreateListRouteObject>,
     com::Serve<&IListRouteWrapper::DestroyListRouteObject>});
