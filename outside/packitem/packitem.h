// Packed items: a tree in memory of what was unpacked from a mail or a file. An item has numbered properties, a stream
// with its data, and children. It is used by one thread at a time.
//
//   com::Ptr<IPackedFile> root = com::Create<IPackedFile>(CLSID_PackedFile);
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_PackedFile = sys::Guid("{07B9D508-5A73-482D-83F3-AD6A5217F9F0}");

// Numbers are VT_I4, flags VT_BOOL, all others texts where nothing else is said.
enum PackedFileProperty : ULONG {
  PACKITEM_PROP_FILE_NAME = 101,
  PACKITEM_PROP_ERROR = 102,  // a PackedFileError
  PACKITEM_PROP_ERROR_TEXT = 103,
  PACKITEM_PROP_FILE_TYPE = 106,       // a PackedFileType
  PACKITEM_PROP_UNPACKED_BY = 107,     // class id of the plug-in that unpacked the item
  PACKITEM_PROP_PRODUCED_BY = 108,     // class id of the plug-in that the item comes from
  PACKITEM_PROP_TEMPORARY_FILE = 109,  // path of the file that holds the data, if one does
  PACKITEM_PROP_FILE_LIMIT = 110,      // limits and counts are numbers
  PACKITEM_PROP_LEVEL_LIMIT = 111,
  PACKITEM_PROP_LEVEL = 112,
  PACKITEM_PROP_FILE_COUNT = 113,
  PACKITEM_PROP_BYTE_LIMIT = 114,
  PACKITEM_PROP_BYTE_COUNT = 115,
  PACKITEM_PROP_RAW_ERROR = 116,           // a result code
  PACKITEM_PROP_RESERVED = 117,            // a flag that nobody reads
  PACKITEM_PROP_STOP_ON_CORRUPTION = 118,  // a flag
  PACKITEM_PROP_CONTENT_TYPE = 122,        // of a body
  PACKITEM_PROP_SUBJECT = 123,
  PACKITEM_PROP_IMPORTANCE = 124,  // 0 normal, 1 low, 2 high
  PACKITEM_PROP_FROM = 125,
  PACKITEM_PROP_TO = 126,
  PACKITEM_PROP_CC = 127,
  PACKITEM_PROP_BCC = 128,
  PACKITEM_PROP_MESSAGE_ID = 129,
  PACKITEM_PROP_SUBMIT_TIME = 130,  // VT_DATE
  PACKITEM_PROP_CONTENT_ID = 131,   // without angle brackets
  PACKITEM_PROP_CODE_PAGE = 132,    // a number; of a body that has another one than its message, too
  PACKITEM_PROP_PART_ID = 133,
  PACKITEM_PROP_ATTACHMENT_HIDDEN = 134,  // a flag
  PACKITEM_PROP_ATTACHMENT_FLAGS = 135,   // a number
  PACKITEM_PROP_LACKS_ATTACHMENT = 136,   // a flag: damage has cost the item one
  PACKITEM_PROP_READ_ON = 137,            // a flag: past damage, as lenient mail programs do
};

enum PackedFileError : LONG {
  PACKITEM_ERROR_NONE = 0,
  PACKITEM_ERROR_FAILED = 100,
  PACKITEM_ERROR_CORRUPT = 102,
  PACKITEM_ERROR_BYTE_LIMIT = 103,
  PACKITEM_ERROR_FILE_LIMIT = 104,
};

enum PackedFileType : LONG {
  PACKITEM_TYPE_MSG = 64,  // an Outlook message file
  PACKITEM_TYPE_TNEF = 70,
};

struct IPackedFile;

struct IPackedFileEnum : IUnknown {
  static constexpr IID kId = sys::Guid("{D6219440-6440-4088-B820-EB1B1932E173}");
  // S_OK as long as it delivers, also fewer than asked for; S_FALSE behind the last. `fetched` may be null.
  virtual HRESULT Next(ULONG count, IPackedFile** items, ULONG* fetched) = 0;
  virtual HRESULT Skip(ULONG count) = 0;  // S_FALSE when there were fewer
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IPackedFileEnum** copy) = 0;
};

struct IPackedFile : IUnknown {
  static constexpr IID kId = sys::Guid("{BDA466D7-604C-408C-9C14-869A4E339D37}");
  // Gives a copy. A property that was never set fails and leaves the VARIANT, which must be initialised, empty.
  virtual HRESULT GetProp(ULONG id, VARIANT* value) = 0;
  virtual HRESULT SetProp(ULONG id, const VARIANT& value) = 0;  // keeps a copy
  // The children that the item has at this moment, in the order of their making.
  virtual HRESULT GetFileEnum(IPackedFileEnum** children) = 0;
  virtual HRESULT GetFlatFileEnum(IPackedFileEnum** items) = 0;  // E_NOTIMPL
  virtual HRESULT AddFile(IPackedFile** child) = 0;
  virtual HRESULT GetData(IStream** data) = 0;  // fails without data
  virtual HRESULT SetData(IStream* data) = 0;
};
