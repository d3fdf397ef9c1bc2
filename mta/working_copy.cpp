#include "mta/working_copy.h"

#include "mta/save_message.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace {

constexpr ULONGLONG kLargestCopy = 512 * 1024;

class WorkingCopy final : public com::StreamBase {
 public:
  WorkingCopy(IStream* original, std::string content) : original_(original), content_(std::move(content)) {}

  HRESULT WriteBack() {
    if (!has_changed_) return S_OK;
    const HRESULT result = ReplaceContent(this, original_.get());
    has_changed_ = FAILED(result);
    return result;
  }

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    *read = position < content_.size() ? ULONG(content_.copy(static_cast<char*>(data), size, position)) : 0;
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    const HRESULT result = Resize(std::max(Size(), position + size));
    if (SUCCEEDED(result)) std::copy_n(static_cast<const char*>(data), size, content_.data() + position);
    return result;
  }
  HRESULT Resize(ULONGLONG size) override {
    has_changed_ = true;
    return com::Guard([&] { return content_.resize(size), S_OK; });
  }
  ULONGLONG Size() override { return content_.size(); }

  const com::Ptr<IStream> original_;
  std::string content_;
  bool has_changed_ = false;
};

}  // namespace

com::Ptr<IStream> WorkingCopyOf(IStream* original) {
  ULONGLONG size = 0;
  std::string content;
  if (FAILED(com::SizeOf(original, &size)) || size > kLargestCopy || FAILED(com::ReadAll(original, &content))) {
    return original;
  }
  return com::Make<WorkingCopy>(original, std::move(content));
}

HRESULT WriteBack(IStream* stream) {
  auto* const copy = dynamic_cast<WorkingCopy*>(stream);
  return copy ? copy->WriteBack() : S_OK;
}
