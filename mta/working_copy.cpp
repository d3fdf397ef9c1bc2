/*
 * Keeps a stream's content in a spool and writes it back only if it was changed. WorkingCopyOf
 * fills the copy before it hands it out, and falls back to the original if that fails. Writes and
 * changes of size raise a flag, which the member WriteBack consults; the free function finds the
 * copy by its dynamic type and lets other streams be.
 */
#include "mta/working_copy.h"

#include "mta/save_message.h"
#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "platform/com/stream.h"
#include "platform/system/spool.h"

namespace {

class WorkingCopy final : public com::StreamBase {
 public:
  explicit WorkingCopy(IStream* original) : original_(original) {}

  HRESULT TakeContent() {
    return com::Guard([&] {
      ULONGLONG size = 0;
      com::Check(com::SizeOf(original_.get(), &size));
      com::Check(original_->Seek(0, STREAM_SEEK_SET, nullptr));
      com::Check(original_->CopyTo(this, size, nullptr, nullptr));
      // Filling the copy has itself raised the flag, though nothing differs from the original yet.
      has_changed_ = false;
      // A source that ended early must not pass for a shorter mail.
      return Size() == size ? S_OK : STG_E_READFAULT;
    });
  }

  HRESULT WriteBack() {
    if (!has_changed_) return S_OK;
    const HRESULT result = ReplaceContent(this, original_.get());
    // After a failure the flag stays up, so a further call tries again.
    has_changed_ = FAILED(result);
    return result;
  }

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    const std::optional<size_t> count = content_.Read(position, data, size);
    if (!count) return com::LastResult();
    *read = ULONG(*count);
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    has_changed_ = true;
    return content_.Write(position, data, size) ? S_OK : com::LastResult();
  }
  HRESULT Resize(ULONGLONG size) override {
    has_changed_ = true;
    return content_.SetSize(size) ? S_OK : com::LastResult();
  }
  ULONGLONG Size() override { return content_.size(); }

  const com::Ptr<IStream> original_;
  sys::Spool content_;
  bool has_changed_ = false;
};

}  // namespace

com::Ptr<IStream> WorkingCopyOf(IStream* original) {
  const auto copy = com::Make<WorkingCopy>(original);
  if (FAILED(copy->TakeContent())) return original;
  return copy;
}

HRESULT WriteBack(IStream* stream) {
  auto* const copy = dynamic_cast<WorkingCopy*>(stream);
  return copy ? copy->WriteBack() : S_OK;
}
