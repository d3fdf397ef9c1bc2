// Reads what is unpacked: small numbers from a buffer, content piece by piece. Whatever lies beyond the end is a
// BadItem.
#pragma once

#include "platform/com/interfaces.h"

namespace tnefsplit {

class Source {
 public:
  explicit Source(com::Ptr<IStream> stream);  // from its current position on
  Source(com::Ptr<IStream> stream, ULONGLONG position, ULONGLONG length);

  const com::Ptr<IStream>& stream() const { return stream_; }  // for another source over it
  ULONGLONG position() const { return position_; }
  ULONGLONG end() const { return end_; }
  void Seek(ULONGLONG position);

  size_t ReadSome(void* data, size_t size);  // fewer bytes only at the end
  void Read(void* data, size_t size);
  WORD ReadShort() { return ReadNumber<WORD>(); }
  DWORD ReadLong() { return ReadNumber<DWORD>(); }
  std::string ReadBytes(size_t size);

  WORD Checksum(ULONGLONG size);  // the sum of the next bytes
  void CopyTo(IStream* to, ULONGLONG size);

  // As long as it exists, the source ends `size` bytes behind its position.
  class Window {
   public:
    Window(Source& source, ULONGLONG size);
    ~Window() { source_.end_ = end_; }
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

   private:
    Source& source_;
    const ULONGLONG end_;
  };

 private:
  template <class Number>
  Number ReadNumber() {
    Number number;  // the formats have the low byte first, as this machine does
    Read(&number, sizeof number);
    return number;
  }
  std::string_view NextPiece(ULONGLONG most);

  const com::Ptr<IStream> stream_;
  ULONGLONG position_ = 0;
  ULONGLONG end_ = 0;
  size_t buffer_size_ = 0;
  std::unique_ptr<char[]> buffer_;
  ULONGLONG buffer_start_ = 0;
  size_t buffered_ = 0;
};

}  // namespace tnefsplit
