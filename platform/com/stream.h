// Streams over growing memory, over a file, and over temporary content that leaves memory when it grows.
#pragma once

#include <string>
#include <string_view>

#include "platform/com/interfaces.h"
#include "platform/system/file.h"

namespace com {

PLATFORM_API Ptr<IStream> NewMemoryStream(std::string_view content = {});
PLATFORM_API Ptr<IStream> NewTemporaryStream(const std::string& folder = {});  // see sys::Spool
// The code of the failure, as HRESULT_FROM_WIN32, when the file cannot be opened.
PLATFORM_API HRESULT OpenFileStream(const std::string& path, const sys::OpenOptions& options, Ptr<IStream>* stream);

// What all streams have in common: positions, copying, and the operations that none of them offers. A stream of one's
// own brings its content.
class PLATFORM_API StreamBase : public Object<IStream> {
 public:
  HRESULT Read(void* data, ULONG size, ULONG* read) override;
  HRESULT Write(const void* data, ULONG size, ULONG* written) override;
  HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;
  HRESULT SetSize(ULONGLONG size) override;
  HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) override;
  HRESULT Commit(DWORD flags) override;
  HRESULT Revert() override { return S_OK; }
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }
  HRESULT Stat(STATSTG* status, DWORD flags) override;
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

 protected:
  void* FindOther(const IID& id) override;  // ISequentialStream; a stream may refuse it

  virtual HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) = 0;
  virtual HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) = 0;  // all or a failure
  virtual HRESULT Resize(ULONGLONG size) = 0;
  virtual ULONGLONG Size() = 0;
  virtual HRESULT Flush() { return S_OK; }
  virtual std::u16string Name() { return {}; }

 private:
  ULONGLONG position_ = 0;
};

// Helpers over any stream.
PLATFORM_API HRESULT ReadExactly(IStream* stream, void* data, ULONG size);  // a short read is E_FAIL
PLATFORM_API HRESULT ReadAll(IStream* stream, std::string* content);        // from the start to the end
PLATFORM_API HRESULT WriteAll(IStream* stream, std::string_view content);
PLATFORM_API HRESULT SizeOf(IStream* stream, ULONGLONG* size);
// What IStream::CopyTo does, for streams that have no better way.
PLATFORM_API HRESULT CopyPieces(IStream* from, IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written);

}  // namespace com
