// Where the content of a stream lies: in memory, in temporary content, in a file.
#include "platform/com/last_error.h"
#include "platform/com/stream.h"
#include "platform/system/spool.h"
#include "platform/text/convert.h"

namespace com {
namespace {

// Reading past the end gives 0 bytes, writing there grows the content.
class MemoryStream final : public StreamBase {
 public:
  explicit MemoryStream(std::string_view content) : content_(content) {}

 protected:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    *read = position < content_.size() ? ULONG(std::min<ULONGLONG>(size, content_.size() - position)) : 0;
    // The offset is held to the size, so the pointer stays within the content even when the
    // position lies beyond it and nothing is copied.
    std::memcpy(data, content_.data() + std::min<ULONGLONG>(position, content_.size()), *read);
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    // Resize fills a gap with zeros: with 5 bytes held, one byte written at 7 makes the size 8,
    // and bytes 5 and 6 are 0.
    if (position + size > content_.size()) {
      const HRESULT result = Resize(position + size);
      if (FAILED(result)) return result;
    }
    std::memcpy(content_.data() + position, data, size);
    return S_OK;
  }
  HRESULT Resize(ULONGLONG size) override {
    // Checked up front, so that a size no string can have becomes a result code instead of an
    // exception from resize.
    if (size > content_.max_size()) return STG_E_MEDIUMFULL;
    content_.resize(size);
    return S_OK;
  }
  ULONGLONG Size() override { return content_.size(); }

 private:
  std::string content_;
};

class TemporaryStream final : public StreamBase {
 public:
  explicit TemporaryStream(const std::string& folder) : spool_(folder) {}

 protected:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    const std::optional<size_t> count = spool_.Read(position, data, size);
    // No count means a failure, while a count of 0 is the end of the content.
    if (!count) return LastResult();
    *read = ULONG(*count);
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    return spool_.Write(position, data, size) ? S_OK : LastResult();
  }
  HRESULT Resize(ULONGLONG size) override { return spool_.SetSize(size) ? S_OK : LastResult(); }
  ULONGLONG Size() override { return spool_.size(); }

 private:
  sys::Spool spool_;
};

class FileStream final : public StreamBase {
 public:
  explicit FileStream(sys::File file) : file_(std::move(file)) {}

 protected:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // The file has a position of its own that StreamBase does not follow, so each read and write
    // seeks first.
    if (!file_.Seek(LONGLONG(position), SEEK_SET)) return LastResult();
    const std::optional<size_t> count = file_.Read(data, size);
    if (!count) return LastResult();
    *read = ULONG(*count);
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    return file_.Seek(LONGLONG(position), SEEK_SET) && file_.Write(data, size) ? S_OK : LastResult();
  }
  HRESULT Resize(ULONGLONG size) override { return file_.SetSize(size) ? S_OK : LastResult(); }
  // Size cannot report a failure, so a size that the file does not tell counts as 0.
  ULONGLONG Size() override { return file_.Size().value_or(0); }
  HRESULT Flush() override { return file_.Flush() ? S_OK : LastResult(); }
  // The whole path, which Stat hands out as the name.
  std::u16string Name() override { return text::FromUtf8(file_.path()); }

 private:
  sys::File file_;
};

}  // namespace

// The content is copied into the stream, so the view need not outlive the call.
Ptr<IStream> NewMemoryStream(std::string_view content) {
  return Make<MemoryStream>(content);
}

Ptr<IStream> NewTemporaryStream(const std::string& folder) {
  return Make<TemporaryStream>(folder);
}

HRESULT OpenFileStream(const std::string& path, const sys::OpenOptions& options, Ptr<IStream>* stream) {
  // Emptied before opening, so a failure leaves no old stream behind. If this was the last
  // reference, the old file is also closed before the same path is opened again.
  stream->Reset();
  sys::File file;
  if (!file.Open(path, options)) return LastResult();
  *stream = Make<FileStream>(std::move(file));
  return S_OK;
}

}  // namespace com
