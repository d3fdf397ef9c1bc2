// A stream that works out its content while it is read, once and from the start.
#pragma once

#include "platform/com/interfaces.h"

namespace tnefsplit {

class ForwardStream : public com::Object<IStream> {
 public:
  // Sizes from 2 GB on mean the whole stream. The first failure is the result, else a success code other than S_OK.
  HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) override;

  HRESULT Write(const void*, ULONG, ULONG* written) override {
    if (written) *written = 0;
    return STG_E_ACCESSDENIED;
  }
  HRESULT Seek(LONGLONG, DWORD, ULONGLONG*) override { return E_NOTIMPL; }
  HRESULT SetSize(ULONGLONG) override { return E_NOTIMPL; }
  HRESULT Commit(DWORD) override { return E_NOTIMPL; }
  HRESULT Revert() override { return E_NOTIMPL; }
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }
};

}  // namespace tnefsplit
