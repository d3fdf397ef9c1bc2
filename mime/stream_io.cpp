/*
 * Moves bytes between COM streams and callers through 128 KB buffers lent by the context. When
 * reading, Fill appends stream bytes to `ahead_`, a window on the storage, and Take moves its
 * front and `position_` on together. What callers get are views into that storage, which the next
 * read may overwrite. When writing, bytes gather up to `fill_` until Flush hands them on; nothing
 * flushes on destruction.
 */
#include "mime/stream_io.h"

#include <cstring>

#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace mime {

CStreamTextReader::CStreamTextReader(const CUtils& context, IStream* stream)
    : stream_(stream), buffer_(context), storage_(buffer_.data()), ahead_(storage_, 0) {
  com::Check(stream_->Seek(0, STREAM_SEEK_CUR, &position_));
}

// Puts more bytes behind those at hand; false at the end of the input.
bool CStreamTextReader::Fill() {
  if (input_ended_) return false;
  MakeRoom();
  char* const place = storage_ + (ahead_.data() - storage_) + ahead_.size();
  ULONG read = 0;
  com::Check(stream_->Read(place, ULONG(storage_ + capacity_ - place), &read));
  ahead_ = std::string_view(ahead_.data(), ahead_.size() + read);
  // A short read is not the end, only one of zero bytes. MakeRoom must therefore leave room, as a
  // request for nothing would look like the end.
  input_ended_ = read == 0;
  return read > 0;
}

// Leaves at least a quarter of the capacity free. With 100 of 128 KB used, 40 KB still ahead move
// to the front, while 100 KB ahead double the storage. Both void views given out earlier and the
// way back for SeekTo.
void CStreamTextReader::MakeRoom() {
  const size_t used = size_t(ahead_.data() - storage_) + ahead_.size();
  if (!ahead_.empty() && capacity_ - used >= capacity_ / 4) return;
  if (ahead_.size() <= capacity_ / 2) {
    std::memmove(storage_, ahead_.data(), ahead_.size());
  } else {
    auto longer = std::make_unique_for_overwrite<char[]>(capacity_ * 2);
    std::memcpy(longer.get(), ahead_.data(), ahead_.size());
    long_buffer_ = std::move(longer);
    storage_ = long_buffer_.get();
    capacity_ *= 2;
  }
  ahead_ = std::string_view(storage_, ahead_.size());
}

void CStreamTextReader::Take(size_t size) {
  ahead_.remove_prefix(size);
  position_ += size;
}

// Where the first break behind `from` begins, and its length; npos when there is none.
size_t CStreamTextReader::FindBreak(size_t from, size_t* length) const {
  if (binary_) {
    *length = 2;
    return ahead_.find("\r\n", from);
  }
  const size_t lf = ahead_.find('\n', from);
  if (lf == ahead_.npos) return lf;
  *length = lf > 0 && ahead_[lf - 1] == '\r' ? 2 : 1;
  return lf + 1 - *length;
}

std::string_view CStreamTextReader::ReadLine() {
  size_t length = 0;
  size_t end = FindBreak(0, &length);
  while (end == ahead_.npos) {
    // The last byte is searched again: it may be a CR whose LF comes with the next block.
    const size_t searched = ahead_.empty() ? 0 : ahead_.size() - 1;
    const bool more = Fill();
    end = FindBreak(searched, &length);
    if (more || end != ahead_.npos) continue;
    met_end_ = true;
    length = 0;
    end = ahead_.size();
  }
  const std::string_view line = ahead_.substr(0, end);
  Take(end + length);
  return line;
}

CStreamTextReader::Piece CStreamTextReader::ReadPiece() {
  size_t length = 0;
  size_t end = FindBreak(0, &length);
  // Two bytes are enough to tell whether a CR begins a break.
  while (end == ahead_.npos && ahead_.size() < 2 && !input_ended_) {
    Fill();
    end = FindBreak(0, &length);
  }
  const bool found = end != ahead_.npos;
  if (!found) {
    met_end_ = input_ended_;
    length = 0;
    // A final CR is held back until the next byte is known: "ab\r" gives "ab", and "\r\n" then
    // gives an empty piece that ends the line.
    end = ahead_.size() - (!input_ended_ && ahead_.ends_with('\r') ? 1 : 0);
  }
  const Piece piece{ahead_.substr(0, end), found || met_end_};
  Take(end + length);
  return piece;
}

std::string_view CStreamTextReader::Peek(size_t size) {
  while (ahead_.size() < size && Fill()) {
  }
  return ahead_;
}

void CStreamTextReader::SeekTo(ULONGLONG position) {
  met_end_ = false;
  const ULONGLONG back = position_ - position;
  // Taken bytes stay in the storage in front of `ahead_`, so a short way back needs no stream
  // call. For a target further on, `back` has wrapped, which the first comparison catches.
  if (position <= position_ && back <= ULONGLONG(ahead_.data() - storage_)) {
    ahead_ = std::string_view(ahead_.data() - back, ahead_.size() + back);
  } else {
    SeekStream(position);
    ahead_ = std::string_view(storage_, 0);
    input_ended_ = false;
  }
  position_ = position;
}

void CStreamTextReader::SeekStream(ULONGLONG position) {
  com::Check(stream_->Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr));
}

void CLazyStreamWriter::Write(std::string_view bytes) {
  while (!bytes.empty()) {
    if (fill_ == CUtils::kBufferSize) Flush();
    const size_t size = std::min(bytes.size(), CUtils::kBufferSize - fill_);
    std::memcpy(buffer_.data() + fill_, bytes.data(), size);
    fill_ += size;
    bytes.remove_prefix(size);
  }
}

ULONGLONG CLazyStreamWriter::Copy(IStream& from, ULONGLONG position, ULONGLONG size) {
  com::Check(from.Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr));
  ULONGLONG copied = 0;
  for (ULONG read = 1; read > 0 && copied < size; copied += read, fill_ += read) {
    if (fill_ == CUtils::kBufferSize) Flush();
    const ULONG room = ULONG(std::min<ULONGLONG>(size - copied, CUtils::kBufferSize - fill_));
    com::Check(from.Read(buffer_.data() + fill_, room, &read));
  }
  return copied;
}

void CLazyStreamWriter::Flush() {
  com::Check(com::WriteAll(stream_.get(), std::string_view(buffer_.data(), fill_)));
  // last_byte() looks at `fill_`, so it must be asked before the reset.
  if (fill_ > 0) last_flushed_ = last_byte();
  fill_ = 0;
}

}  // namespace mime
