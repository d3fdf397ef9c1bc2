#include "sinks/mail_stream.h"

#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "sinks/log.h"

namespace sinks {
namespace {

constexpr DWORD kPiece = 64 * 1024;

}  // namespace

HRESULT CMailMsgStream::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
  if (origin > STREAM_SEEK_END) return S_OK;
  return com::Guard([&] {
    ULONGLONG before = 0, target = 0;
    com::Check(StreamBase::Seek(0, STREAM_SEEK_CUR, &before));
    if (FAILED(StreamBase::Seek(distance, origin, &target))) return STG_E_WRITEFAULT;
    if (target > Size()) {
      StreamBase::Seek(LONGLONG(before), STREAM_SEEK_SET, nullptr);
      return STG_E_WRITEFAULT;
    }
    if (position) *position = target;
    return S_OK;
  });
}

HRESULT CMailMsgStream::Revert() {
  copy_.reset();
  return StreamBase::Seek(0, STREAM_SEEK_SET, nullptr);
}

HRESULT CMailMsgStream::ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) {
  if (!copy_) return item_->ReadContent(DWORD(position), size, read, static_cast<BYTE*>(data), nullptr);
  const std::optional<size_t> count = copy_->Read(position, data, size);
  if (!count) return com::LastResult();
  *read = ULONG(*count);
  return S_OK;
}

HRESULT CMailMsgStream::WriteAt(ULONGLONG position, const void* data, ULONG size) {
  const HRESULT result = MakeCopy();
  if (FAILED(result)) return result;
  return copy_->Write(position, data, size) ? S_OK : com::LastResult();
}

HRESULT CMailMsgStream::Resize(ULONGLONG size) {
  const HRESULT result = MakeCopy();
  if (FAILED(result)) return result;
  return copy_->SetSize(size) ? S_OK : com::LastResult();
}

ULONGLONG CMailMsgStream::Size() {
  if (copy_) return copy_->size();
  DWORD size = 0;
  com::Check(item_->GetContentSize(&size, nullptr));
  return size;
}

HRESULT CMailMsgStream::MakeCopy() {
  if (copy_) return S_OK;
  sys::Spool copy;
  const ULONGLONG size = Size();
  std::string piece(size_t(std::min<ULONGLONG>(size, kPiece)), '\0');
  while (copy.size() < size) {
    ULONG read = 0;
    const HRESULT result = ReadAt(copy.size(), piece.data(), ULONG(piece.size()), &read);
    if (FAILED(result)) return result;
    if (read == 0) return E_FAIL;
    if (!copy.Write(copy.size(), piece.data(), read)) return com::LastResult();
  }
  copy_ = std::move(copy);
  return S_OK;
}

HRESULT DuplicateContent(IMailMsgProperties* item, com::Ptr<IStream>* copy) {
  DWORD size = 0;
  const HRESULT result = item->GetContentSize(&size, nullptr);
  if (SUCCEEDED(result)) *copy = com::Make<CMailMsgStream>(item);
  return result;
}

HRESULT EnsureTrailingCrlf(IStream* stream) {
  ULONGLONG size = 0;
  HRESULT result = com::SizeOf(stream, &size);
  if (FAILED(result)) {
    LogError(u"failed Stat (%#x)", result);
    return E_FAIL;
  }
  if (size < 2) {
    LogWarning(u"stream size too small for seek (%d)", size);
    return S_OK;
  }
  result = stream->Seek(-2, STREAM_SEEK_END, nullptr);
  if (FAILED(result)) {
    LogError(u"failed Seek (%#x)", result);
    return E_FAIL;
  }
  char end[2] = {};
  ULONG count = 0;
  result = stream->Read(end, sizeof end, &count);
  if (FAILED(result) || count < sizeof end) {
    LogError(u"failed Read (%lu,%#x)", count, result);
    return E_FAIL;
  }
  if (end[0] == '\r' && end[1] == '\n') {
    LogInfo(u"not adding CRLF");
    return S_OK;
  }
  LogInfo(u"adding CRLF");
  result = stream->Write("\r\n", 2, &count);
  if (FAILED(result) || count < 2) {
    LogError(u"failed Write (%lu,%#x)", count, result);
    return E_FAIL;
  }
  return S_OK;
}

HRESULT WriteBackContent(IStream* stream, IMailMsgProperties* item) {
  ULONGLONG size = 0;
  HRESULT result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(result)) result = com::SizeOf(stream, &size);
  if (SUCCEEDED(result)) result = item->SetContentSize(DWORD(size), nullptr);
  if (FAILED(result)) {
    LogError(u"Failed to set content length for MailMsgObject [%d][0x%X]", size, result);
    return result;
  }
  std::string piece(size_t(std::min<ULONGLONG>(size, kPiece)), '\0');
  for (DWORD offset = 0; offset < size;) {
    ULONG read = 0;
    result = stream->Read(piece.data(), ULONG(piece.size()), &read);
    if (SUCCEEDED(result) && read == 0) result = STG_E_READFAULT;
    if (FAILED(result)) {
      LogError(u"Failed to read chunk from IStream [0x%X]", result);
      return result;
    }
    DWORD written = 0;
    result = item->WriteContent(offset, read, &written, reinterpret_cast<const BYTE*>(piece.data()), nullptr);
    if (SUCCEEDED(result) && written != read) result = STG_E_MEDIUMFULL;
    if (FAILED(result)) {
      LogError(u"Failed to write content to MailMsgObject [%d][%d] [0x%X]", offset, read, result);
      return result;
    }
    offset += written;
  }
  result = item->Commit(nullptr);
  if (FAILED(result)) LogError(u"Failed to convert Message to MailMsg: 0x%X", result);
  return result;
}

}  // namespace sinks
