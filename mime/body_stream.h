// The stream that holds a decoded body: in memory while it is small, then in a file without a name.
#pragma once

#include <string_view>

#include "mime/utils.h"
#include "platform/com/stream.h"
#include "platform/system/spool.h"

namespace mime {

class CStreamOnFile final : public com::StreamBase {
 public:
  explicit CStreamOnFile(const CUtils& context) : content_(context.temporary_folder()) {}

  HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override {
    return origin > STREAM_SEEK_END ? E_INVALIDARG : StreamBase::Seek(distance, origin, position);
  }
  HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) override {
    return to ? StreamBase::CopyTo(to, size, read, written) : E_POINTER;
  }
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return S_OK; }

  // Whether it was written to since it was loaded.
  bool is_changed() const { return is_changed_; }
  void SetLoaded() { is_changed_ = false; }

  // Gives the whole content in order to `use`, block by block; the position stays. Every block but the last has a size
  // that whole lines of Base64 and of uuencode fit into.
  template <class Use>
  void ForEachBlock(const CUtils& context, Use use) {
    if (const std::string_view memory = content_.memory(); memory.size() == content_.size()) {
      if (!memory.empty()) use(memory);
      return;
    }
    const CUtils::Buffer buffer(context);
    for (ULONGLONG position = 0; position < content_.size();) {
      const size_t read = ReadBlock(position, buffer.data());
      use(std::string_view(buffer.data(), read));
      position += read;
    }
  }

 private:
  static constexpr size_t kBlockSize = CUtils::kBufferSize / 855 * 855;  // 855 is the least multiple of 57 and 45

  void* FindOther(const IID&) override { return nullptr; }
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override;
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override;
  HRESULT Resize(ULONGLONG size) override;
  ULONGLONG Size() override { return content_.size(); }
  std::u16string Name() override { return u"CStreamOnFile"; }
  size_t ReadBlock(ULONGLONG position, char* buffer);

  sys::Spool content_;
  bool is_changed_ = false;
};

}  // namespace mime
