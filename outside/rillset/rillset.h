// Stream objects: a file, or the content of an ADO stream, that its users read and write as an IStream. The object is
// created by its class id, opened through the interface below and then asked for IStream.
//
//   com::Ptr<IStreamOnFile> file = com::Create<IStreamOnFile>(CLSID_StreamOnFile);
//   com::Check(file->InitFile(path, GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS,
//                             FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
//   com::Ptr<IStream> stream = file.As<IStream>();
#pragma once

#include "platform/com/interfaces.h"
#include "platform/system/file.h"

constexpr CLSID CLSID_StreamOnFile = sys::Guid("{5229F047-1E00-4721-BAAB-756EE4711814}");
constexpr CLSID CLSID_StreamOnAdo = sys::Guid("{54BF018D-ED7E-459B-BF35-17D6FB417B29}");

// How a file is opened.
enum : DWORD {
  GENERIC_READ = 0x80000000,
  GENERIC_WRITE = 0x40000000,
  FILE_APPEND_DATA = 4,  // writes too, at the stream's position

  FILE_SHARE_READ = 1,  // without any sharing nobody else can open the file
  FILE_SHARE_WRITE = 2,

  CREATE_NEW = DWORD(sys::Disposition::kCreateNew),
  CREATE_ALWAYS = DWORD(sys::Disposition::kCreateAlways),
  OPEN_EXISTING = DWORD(sys::Disposition::kOpenExisting),
  OPEN_ALWAYS = DWORD(sys::Disposition::kOpenAlways),
  TRUNCATE_EXISTING = DWORD(sys::Disposition::kTruncateExisting),

  FILE_ATTRIBUTE_NORMAL = 0x80,
  FILE_ATTRIBUTE_TEMPORARY = 0x100,
  FILE_FLAG_DELETE_ON_CLOSE = 0x04000000,
};

// The file is closed by Close or with the last reference to the object or its stream.
struct IStreamOnFile : IUnknown {
  static constexpr IID kId = sys::Guid("{C3381A02-14CB-48D7-9296-4F9BC900CD9C}");
  // `security` and `template_file` are null. A failure is the system error's code.
  virtual HRESULT InitFile(const char16_t* path, DWORD access, DWORD share, void* security, DWORD disposition,
                           DWORD attributes, void* template_file) = 0;
  virtual HRESULT Close() = 0;
};

constexpr LONG kLoadAdoStream = 1;

struct IStreamOnAdo : IUnknown {
  static constexpr IID kId = sys::Guid("{DC9A0EC4-025F-40C9-B263-1729B54E0022}");
  // Copies the whole content of a `_Stream`, which stays as it is. The copy stands at its start.
  virtual HRESULT Load(IUnknown* source, LONG kind) = 0;
  virtual HRESULT Close() = 0;
};
