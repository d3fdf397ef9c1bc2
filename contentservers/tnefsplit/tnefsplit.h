// The plug-in that unpacks Outlook's own formats: a TNEF stream ("winmail.dat") or a message file (".msg") becomes
// child items with the bodies and attachments, and properties with the subject, the sender and the recipients.
//
//   com::Ptr<IUnpackingPlugin2> plugin = com::Create<IUnpackingPlugin2>(CLSID_Tnefsplit);
//   com::Check(plugin->Init());
//   plugin->GetPFI(item.get());
//
// The item brings its data and the properties PACKITEM_PROP_FILE_TYPE, _BYTE_LIMIT, _BYTE_COUNT, _FILE_LIMIT,
// _FILE_COUNT and _STOP_ON_CORRUPTION, and for TNEF it may have _READ_ON. Small children are in memory, and each large
// one in a temporary file that goes with its data stream. Embedded messages are children of the type
// PACKITEM_TYPE_TNEF, which the caller hands in as the next item.
//
// One thread at a time uses an object.
#pragma once

#include "outside/packitem/packitem.h"

constexpr CLSID CLSID_Tnefsplit = sys::Guid("{6B6335E1-3ADB-430D-9C41-8DFBB9A15C28}");

struct IUnpackingPlugin : IUnknown {
  static constexpr IID kId = sys::Guid("{F6DEBA5E-DCD5-400A-BA04-40C9A4C47CF3}");
  virtual HRESULT Init() = 0;
  virtual HRESULT Deinit() = 0;
  // S_OK for every item: what came of it stands in its property PACKITEM_PROP_ERROR. When data was damaged, the
  // children made before stay. Unless the caller wants to stop there, the error is then cleared, and only a
  // PACKITEM_PROP_RAW_ERROR of 0 tells of it; after a success there is none.
  virtual HRESULT GetPFI(IPackedFile* item) = 0;
  virtual HRESULT CleanPFI(IPackedFile* item) = 0;  // does nothing
};

struct IUnpackingPlugin2 : IUnpackingPlugin {
  static constexpr IID kId = sys::Guid("{72A136C6-E8C5-4DA3-9E13-B943AFFB8526}");
  // The product's key below HKEY_LOCAL_MACHINE, in place of the one that registrykey.ini names. Comes before Init.
  virtual HRESULT SetRegKey(BSTR key) = 0;
};

// The settings of the plug-in, below the product's key.
constexpr char16_t kTempPathValue[] = u"TEMPPATH";  // in Config: the folder for temporary files
