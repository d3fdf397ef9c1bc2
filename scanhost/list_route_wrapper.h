// The list router for callers in other processes. All objects share one router context, which the first one makes; each
// has one mail at a time.
#pragma once

#include "scanhost/host_log.h"
#include "scanhost/scanhost.h"

class CListRouteWrapper final : public com::Object<com::Dual<IListRouteWrapper>, ISupportErrorInfo> {
 public:
  // Before anything else. After a failure the object is good for nothing.
  HRESULT FinalConstruct();

  HRESULT Init(DWORD* context) override;
  HRESULT Uninit(DWORD) override;
  HRESULT SetSender(BSTR sender, DWORD flags) override;
  HRESULT AddRecipient(BSTR recipient, DWORD flags) override;
  HRESULT ProcessRecipients(DWORD* result) override;
  HRESULT ProcessMessage(IStream* mail, DWORD* result) override;
  HRESULT GetRecipientFlags(DWORD index, DWORD* flags) override;
  HRESULT CreateListRouteObject(DWORD) override;
  HRESULT DestroyListRouteObject() override;
  HRESULT InterfaceSupportsErrorInfo(const IID& id) override { return id == IListRouteWrapper::kId ? S_OK : S_FALSE; }

 protected:
  ~CListRouteWrapper() override { FinalRelease(); }
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }

 private:
  void FinalRelease();
  HRESULT MakeContext();  // with the router's lock
  template <class Step>
  HRESULT WithRoute(const OperationLog& log, Step step);
  template <class Step>
  HRESULT Process(const OperationLog& log, const char16_t* name, Step step);
  void LogAddress(const OperationLog& log, bool is_taken, BSTR address, DWORD flags) const;

  HostLog log_;
  std::unique_ptr<LS_LISTROUTE::CLRoute> route_;
};
