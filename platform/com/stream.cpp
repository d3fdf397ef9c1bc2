/*
 * Keeps the position of a stream and turns calls on it into accesses to content at a given offset,
 * which a derived class supplies through ReadAt, WriteAt, Resize and Size. The position moves only
 * after such an access succeeds, and each of these calls runs inside Guard. The free functions
 * below use only the IStream interface, so they allow for streams that read or write less than
 * asked. A copy runs from CopyTo through CopyPieces, which reads a piece and hands it to WriteAll.
 */
#include "platform/com/stream.h"

#include <limits>

#include "platform/com/error.h"

namespace com {
namespace {

constexpr ULONG kPiece = 64 * 1024;  // of a copy

}  // namespace

HRESULT StreamBase::Read(void* data, ULONG size, ULONG* read) {
  // Cleared first, so that every early return reports 0 bytes.
  if (read) *read = 0;
  if (!data) return size ? STG_E_INVALIDPOINTER : S_OK;
  return Guard([&] {
    ULONG count = 0;
    // ReadAt gets a count of its own because the caller's `read` may be null. At the end the count
    // is 0 and the result still S_OK.
    const HRESULT result = ReadAt(position_, data, size, &count);
    if (FAILED(result)) return result;
    position_ += count;
    if (read) *read = count;
    return S_OK;
  });
}

HRESULT StreamBase::Write(const void* data, ULONG size, ULONG* written) {
  if (written) *written = 0;
  if (!data) return size ? STG_E_INVALIDPOINTER : S_OK;
  return Guard([&] {
    // An empty write skips WriteAt, which could otherwise grow the content up to a position past
    // the end.
    const HRESULT result = size ? WriteAt(position_, data, size) : S_OK;
    if (FAILED(result)) return result;
    position_ += size;
    if (written) *written = size;
    return S_OK;
  });
}

HRESULT StreamBase::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
  return Guard([&] {
    LONGLONG base = 0;
    if (origin == STREAM_SEEK_CUR)
      base = LONGLONG(position_);
    else if (origin == STREAM_SEEK_END)
      base = LONGLONG(Size());
    else if (origin != STREAM_SEEK_SET)
      return STG_E_INVALIDFUNCTION;
    LONGLONG target;
    // A sum that overflows or falls before the start leaves the position alone: from 10, a
    // distance of -11 gives -1 and fails. A target past the end is allowed.
    if (__builtin_add_overflow(base, distance, &target) || target < 0) return STG_E_INVALIDFUNCTION;
    position_ = ULONGLONG(target);
    if (position) *position = position_;
    return S_OK;
  });
}

HRESULT StreamBase::SetSize(ULONGLONG size) {
  return Guard([&] {
    const HRESULT result = Resize(size);
    // Shrinking pulls the position back to the new end, growing leaves it: position 10 becomes 4
    // for size 4 and stays 10 for size 12.
    if (SUCCEEDED(result)) position_ = std::min(position_, size);
    return result;
  });
}

HRESULT StreamBase::CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) {
  return CopyPieces(this, to, size, read, written);
}

HRESULT StreamBase::Commit(DWORD) {
  return Guard([&] { return Flush(); });
}

HRESULT StreamBase::Stat(STATSTG* status, DWORD flags) {
  if (!status) return STG_E_INVALIDPOINTER;
  return Guard([&] {
    *status = {};
    status->type = STGTY_STREAM;
    status->cbSize = Size();
    const std::u16string name = Name();
    if ((flags & STATFLAG_NONAME) || name.empty()) return S_OK;
    const size_t bytes = (name.size() + 1) * sizeof(char16_t);
    // The caller owns the name and frees it with CoTaskMemFree.
    status->pwcsName = static_cast<char16_t*>(CoTaskMemAlloc(bytes));
    if (!status->pwcsName) return E_OUTOFMEMORY;
    std::memcpy(status->pwcsName, name.c_str(), bytes);
    return S_OK;
  });
}

void* StreamBase::FindOther(const IID& id) {
  // Object answers only for IStream itself, so its base needs this cast to the right subobject.
  return id == ISequentialStream::kId ? static_cast<ISequentialStream*>(this) : nullptr;
}

HRESULT ReadExactly(IStream* stream, void* data, ULONG size) {
  ULONG read = 0;
  const HRESULT result = stream->Read(data, size, &read);
  if (FAILED(result)) return result;
  return result == S_FALSE || read != size ? E_FAIL : S_OK;
}

HRESULT ReadAll(IStream* stream, std::string* content) {
  return Guard([&] {
    content->clear();
    HRESULT result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
    for (ULONG read = 1; SUCCEEDED(result) && read > 0;) {
      const size_t before = content->size();
      // The room doubles with the content, between 4 KiB and 1 MiB: 4096, 4096, 8192, 16384 and so
      // on.
      const ULONG room = ULONG(std::clamp<size_t>(before, 4096, 1 << 20));
      content->resize(before + room);
      read = 0;
      result = stream->Read(content->data() + before, room, &read);
      content->resize(before + (SUCCEEDED(result) ? read : 0));
    }
    return FAILED(result) ? result : S_OK;
  });
}

HRESULT WriteAll(IStream* stream, std::string_view content) {
  while (!content.empty()) {
    const ULONG size = ULONG(std::min<size_t>(content.size(), std::numeric_limits<ULONG>::max()));
    // Starts as `size`, so a stream that leaves the count unset is taken to have written
    // everything.
    ULONG written = size;
    const HRESULT result = stream->Write(content.data(), size, &written);
    if (FAILED(result)) return result;
    // A count of 0 would loop forever, and one above `size` would cut off more than is there.
    if (written == 0 || written > size) return STG_E_MEDIUMFULL;
    content.remove_prefix(written);
  }
  return S_OK;
}

HRESULT SizeOf(IStream* stream, ULONGLONG* size) {
  STATSTG status = {};
  const HRESULT result = stream->Stat(&status, STATFLAG_NONAME);
  if (SUCCEEDED(result)) *size = status.cbSize;
  return result;
}

HRESULT CopyPieces(IStream* from, IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) {
  if (read) *read = 0;
  if (written) *written = 0;
  if (!to) return STG_E_INVALIDPOINTER;
  return Guard([&] {
    const ULONG room = ULONG(std::min<ULONGLONG>(size, kPiece));
    const auto piece = std::make_unique_for_overwrite<char[]>(room);
    while (size > 0) {
      ULONG count = 0;
      HRESULT result = from->Read(piece.get(), ULONG(std::min<ULONGLONG>(size, room)), &count);
      if (FAILED(result)) return result;
      if (count == 0) break;
      // Counted before the write, so after a failed write `read` can be ahead of `written`.
      if (read) *read += count;
      result = WriteAll(to, std::string_view(piece.get(), count));
      if (FAILED(result)) return result;
      if (written) *written += count;
      size -= count;
    }
    return S_OK;
  });
}

}  // namespace com
