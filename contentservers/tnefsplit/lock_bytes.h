// A stream as the place of a compound file.
#pragma once

#include "platform/com/storage/storage.h"

namespace tnefsplit {

// Every access is a seek followed by a call on the same stream. The position is therefore shared
// state, and nothing else may move it between the two.
class CLockBytesOnStream final : public com::Object<ILockBytes> {
 public:
  explicit CLockBytesOnStream(com::Ptr<IStream> stream) : stream_(std::move(stream)) {}

  HRESULT ReadAt(ULONGLONG offset, void* data, ULONG size, ULONG* read) override {
    // A seek that fails is reported as E_FAIL, whatever its own code was, and nothing is read.
    return SeekTo(offset) ? stream_->Read(data, size, read) : E_FAIL;
  }
  HRESULT WriteAt(ULONGLONG offset, const void* data, ULONG size, ULONG* written) override {
    return SeekTo(offset) ? stream_->Write(data, size, written) : E_FAIL;
  }
  HRESULT Flush() override { return stream_->Commit(0); }
  HRESULT SetSize(ULONGLONG size) override { return stream_->SetSize(size); }
  // Nothing is locked here; the success code only lets a caller that asks for a lock go on.
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return S_OK; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return S_OK; }
  HRESULT Stat(STATSTG* status, DWORD flags) override { return stream_->Stat(status, flags); }

 private:
  bool SeekTo(ULONGLONG offset) { return SUCCEEDED(stream_->Seek(LONGLONG(offset), STREAM_SEEK_SET, nullptr)); }

  const com::Ptr<IStream> stream_;
};

}  // namespace tnefsplit
