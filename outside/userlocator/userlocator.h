// Looking up the users of the mail server. By its mode the user database is the suite's own list of addresses ("ADO")
// or a directory ("AD", "ORVELADCACHE"). No directory is connected yet: it opens, and each look-up in it fails.
//
//   com::Ptr<IORVELDB> database;
//   com::Check(ORVELULGetObject(u"ADO", IORVELDB::kId, database.OutVoid()));
//   com::Check(database->Open(0, connection));  // the text comes from ULGetConStr
//   com::Ptr<IUserEntry> user;
//   com::Check(database.As<IUserLookups>()->FindUser(kUserByAddress, address, user.Out()));
#pragma once

#include "platform/com/interfaces.h"

struct IORVELDB : IUnknown {
  static constexpr IID kId = sys::Guid("{7A3DF365-1EB0-4DF8-ABAE-B3D8714913B7}");
  virtual HRESULT Open(LONG option, const char16_t* connection) = 0;  // the option is 0
  virtual HRESULT Close() = 0;
};

struct IUserEntryEnum;

struct IUserEntry : IUnknown {
  static constexpr IID kId = sys::Guid("{AB796E0E-AACB-44B4-A1B9-262AE035E148}");
  virtual HRESULT GetId(BSTR* id) = 0;
  // A directory's users have these; others answer E_NOTIMPL.
  virtual HRESULT Open() = 0;  // before the next ones
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* value) = 0;
  virtual HRESULT Reserved4() = 0;
  virtual HRESULT GetAssociatedUOs(LONG kind, IUserEntryEnum** entries) = 0;  // 2: the user's groups
};

struct IUserEntryEnum : IUnknown {
  static constexpr IID kId = sys::Guid("{3C6043D2-97B2-45B5-8663-11D20E88A1F1}");
  virtual HRESULT Next(ULONG count, IUserEntry** entry, ULONG* fetched) = 0;  // S_OK while it delivers one
  virtual HRESULT Reset() = 0;
};

enum UserLookupKind : LONG {
  kUserByExchangeAddress = 2,
  kUserByAddress = 4,
  kUserByRecipient = 11,  // an address, too
};

// The user database answers it.
struct IUserLookups : IUnknown {
  static constexpr IID kId = sys::Guid("{D1F69F99-8027-4820-96A6-9571EF75D532}");
  // Nobody with that name is S_OK and null; a failure means that it isn't known.
  virtual HRESULT FindUser(LONG kind, const char16_t* name, IUserEntry** user) = 0;
};

extern "C" {

PLATFORM_API HRESULT ORVELULGetObject(const char16_t* mode, const IID& id, void** object);
}
