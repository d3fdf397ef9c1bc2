/*
 * Gives bounded, buffered reading over a COM stream. NextPiece is the one place that reads from
 * the stream; the number readers, the checksum and the copying all take their bytes from it and so
 * advance the same position. Seek and Window change just the position and the end, and the buffer
 * is refilled when the position leaves it. Content that is too short raises BadItem, while other
 * stream failures go through com::Check.
 */
#include "contentservers/tnefsplit/source.h"

#include "contentservers/tnefsplit/bad_item.h"
#include "platform/com/storage/storage.h"
#include "platform/com/stream.h"

namespace tnefsplit {

namespace {

constexpr ULONGLONG kBufferSize = 64 * 1024;

ULONGLONG PositionOf(IStream& stream) {
  ULONGLONG position = 0;
  com::Check(stream.Seek(0, STREAM_SEEK_CUR, &position));
  return position;
}

// Yields 0 when the position is already behind the end: with size 100 and position 120 the
// subtraction is 100 - 100, so it can't wrap around.
ULONGLONG LengthFrom(IStream& stream, ULONGLONG position) {
  ULONGLONG size = 0;
  com::Check(com::SizeOf(&stream, &size));
  return size - std::min(size, position);
}

}  // namespace

Source::Source(com::Ptr<IStream> stream)
    : Source(stream, PositionOf(*stream), LengthFrom(*stream, PositionOf(*stream))) {}

// The buffer is no larger than the content, so a source over 10 bytes allocates 10. It starts out
// empty, which makes the first NextPiece fill it.
Source::Source(com::Ptr<IStream> stream, ULONGLONG position, ULONGLONG length)
    : stream_(std::move(stream)),
      position_(position),
      end_(position + length),
      buffer_size_(size_t(std::min(kBufferSize, length))),
      buffer_(std::make_unique_for_overwrite<char[]>(buffer_size_)) {}

// The stream itself is not moved, so going back within the buffered bytes costs no read. The end
// itself is a valid position.
void Source::Seek(ULONGLONG position) {
  if (position > end_) throw BadItem();
  position_ = position;
}

// The next bytes, at least one unless the end is reached. They are valid until the next call.
std::string_view Source::NextPiece(ULONGLONG most) {
  most = std::min(most, end_ - position_);
  if (most == 0) return {};
  if (position_ < buffer_start_ || position_ >= buffer_start_ + buffered_) {
    buffer_start_ = position_;
    // If the read below throws, the buffer counts as empty instead of passing old bytes off as
    // those of the new position.
    buffered_ = 0;
    ULONG read = 0;
    // Other sources may share this stream and have moved it since the last read.
    com::Check(stream_->Seek(LONGLONG(position_), STREAM_SEEK_SET, nullptr));
    const HRESULT result = stream_->Read(buffer_.get(), ULONG(buffer_size_), &read);
    if (result == STG_E_DOCFILECORRUPT) throw BadItem(result);
    com::Check(result);
    buffered_ = read;
  }
  const size_t offset = size_t(position_ - buffer_start_);
  // A piece stops at the buffer's end: with 65536 bytes buffered from 0, position 65530 and 10
  // wanted, it has 6 bytes and the next call brings the rest.
  const size_t size = size_t(std::min<ULONGLONG>(most, buffered_ - offset));
  position_ += size;
  return {buffer_.get() + offset, size};
}

size_t Source::ReadSome(void* data, size_t size) {
  size_t done = 0;
  while (done < size) {
    const std::string_view piece = NextPiece(size - done);
    if (piece.empty()) break;
    std::memcpy(static_cast<char*>(data) + done, piece.data(), piece.size());
    done += piece.size();
  }
  return done;
}

void Source::Read(void* data, size_t size) {
  if (ReadSome(data, size) < size) throw BadItem();
}

std::string Source::ReadBytes(size_t size) {
  // Checked before the allocation, so a damaged length can't ask for a huge string.
  if (size > end_ - position_) throw BadItem();
  std::string bytes(size, '\0');
  Read(bytes.data(), size);
  return bytes;
}

WORD Source::Checksum(ULONGLONG size) {
  DWORD sum = 0;
  while (size > 0) {
    const std::string_view piece = NextPiece(size);
    if (piece.empty()) throw BadItem();
    for (const char c : piece) sum += BYTE(c);
    size -= piece.size();
  }
  // Keeps the low 16 bits: a sum of 0x10005 becomes 5.
  return WORD(sum);
}

void Source::CopyTo(IStream* to, ULONGLONG size) {
  if (size > end_ - position_) throw BadItem();
  while (size > 0) {
    const std::string_view piece = NextPiece(size);
    if (piece.empty()) throw BadItem();
    com::Check(com::WriteAll(to, piece));
    size -= piece.size();
  }
}

// Here end_ is the window's own member, the end to restore. Nested windows have to go in reverse
// order of their making, as scopes do; the position stays where reading left it.
Source::Window::Window(Source& source, ULONGLONG size) : source_(source), end_(source.end_) {
  if (size > end_ - source.position_) throw BadItem();
  source.end_ = source.position_ + size;
}

}  // namespace tnefsplit
