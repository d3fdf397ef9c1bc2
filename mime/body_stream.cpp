/*
 * Connects the stream calls of CStreamOnFile to its spool and reports failures as HRESULTs.
 * Writing and resizing also mark the body as changed, by which a save knows that it cannot copy
 * the original lines.
 */
#include "mime/body_stream.h"

#include "platform/com/error.h"

namespace mime {

HRESULT CStreamOnFile::ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) {
  const std::optional<size_t> count = content_.Read(position, data, size);
  if (!count) return HRESULT_FROM_WIN32(sys::LastError());
  *read = ULONG(*count);
  return S_OK;
}

HRESULT CStreamOnFile::WriteAt(ULONGLONG position, const void* data, ULONG size) {
  // Set first, so that a failed write counts as a change too.
  is_changed_ = true;
  return content_.Write(position, data, size) ? S_OK : HRESULT_FROM_WIN32(sys::LastError());
}

HRESULT CStreamOnFile::Resize(ULONGLONG size) {
  is_changed_ = true;
  return content_.SetSize(size) ? S_OK : HRESULT_FROM_WIN32(sys::LastError());
}

size_t CStreamOnFile::ReadBlock(ULONGLONG position, char* buffer) {
  ULONG read = 0;
  com::Check(ReadAt(position, buffer, kBlockSize, &read));
  return read;
}

}  // namespace mime
