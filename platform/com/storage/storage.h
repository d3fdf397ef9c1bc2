// Compound files: folders and streams inside one file, as ".msg" and the older Office formats have them. They are only
// read. A static library, for those who need it.
#pragma once

#include <string>
#include <vector>

#include "platform/com/interfaces.h"

constexpr HRESULT STG_E_INVALIDHEADER = HRESULT(0x800300FB);   // no compound file
constexpr HRESULT STG_E_DOCFILECORRUPT = HRESULT(0x80030109);  // a damaged one

// The bytes that a compound file lies in.
struct ILockBytes : IUnknown {
  static constexpr IID kId = sys::Guid("{0000000A-0000-0000-C000-000000000046}");
  virtual HRESULT ReadAt(ULONGLONG offset, void* data, ULONG size, ULONG* read) = 0;
  virtual HRESULT WriteAt(ULONGLONG offset, const void* data, ULONG size, ULONG* written) = 0;
  virtual HRESULT Flush() = 0;
  virtual HRESULT SetSize(ULONGLONG size) = 0;
  virtual HRESULT LockRegion(ULONGLONG offset, ULONGLONG size, DWORD type) = 0;
  virtual HRESULT UnlockRegion(ULONGLONG offset, ULONGLONG size, DWORD type) = 0;
  virtual HRESULT Stat(STATSTG* status, DWORD flags) = 0;
};

// A folder. Names are found in any case; STG_E_FILENOTFOUND when there is none of that kind.
struct IStorage : IUnknown {
  static constexpr IID kId = sys::Guid("{0000000B-0000-0000-C000-000000000046}");
  virtual HRESULT OpenStream(const char16_t* name, IStream** stream) = 0;
  virtual HRESULT OpenStorage(const char16_t* name, IStorage** storage) = 0;
  virtual std::vector<std::u16string> Names() = 0;  // of streams and folders
};

// Refused as damage: more than 262,144 streams and folders, which bounds the memory that they take, and reading the
// file many times over, since thousands of its streams can share one content.
HRESULT StgOpenStorageOnILockBytes(ILockBytes* bytes, IStorage** storage);
