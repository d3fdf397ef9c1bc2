// Looking up the users of the mail server. By its mode the user database is the suite's own list of addresses ("ADO")
// or the directory of the table ldap_settings ("AD" and "ORVELADCACHE", which are the same). The class LDAPUL is a
// directory of the caller's choice. All are safe on several threads, and none keeps what it has found.
//
//   com::Ptr<IORVELDB> database;
//   com::Check(ORVELULGetObject(u"ADO", IORVELDB::kId, database.OutVoid()));
//   com::Check(database->Open(0, connection));  // the text comes from ULGetConStr
//   com::Ptr<IUserEntry> user;
//   com::CheckDescribed(database.As<IUserLookups>()->FindUser(kUserByAddress, address, user.Out()));
//
// A failure leaves its description for GetErrorInfo. A directory is asked over a few connections side by side, and each
// step takes five seconds at most. One that did not answer, or refused the account, is left alone for thirty seconds by
// the whole process: calls then fail at once.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/com/interfaces.h"

// For its connection text see ldap_settings.h. When its Open has failed, it goes on trying with that text.
constexpr CLSID CLSID_LDAPUL = sys::Guid("{A3FA5E24-3D9F-4672-A8F1-2C6536DDA6BD}");

struct IORVELDB : IUnknown {
  static constexpr IID kId = sys::Guid("{7A3DF365-1EB0-4DF8-ABAE-B3D8714913B7}");
  virtual HRESULT Open(LONG option, const char16_t* connection) = 0;  // the option is 0
  virtual HRESULT Close() = 0;
};

struct IUserEntryEnum;

constexpr HRESULT kUserPropertyMissing = HRESULT(0x8000500D);
constexpr LONG kGroupsOfUser = 2;

// A user or a group. One of the own list has the property "mail" alone, and no groups.
struct IUserEntry : IUnknown {
  static constexpr IID kId = sys::Guid("{AB796E0E-AACB-44B4-A1B9-262AE035E148}");
  // In a directory it survives a renaming: 32 hexadecimal digits, or for a Windows group "SID=" and such digits.
  virtual HRESULT GetId(BSTR* id) = 0;
  virtual HRESULT Open() = 0;  // reads the properties, once
  // The first value as text, or kUserPropertyMissing. Windows names such as "company" work in any directory.
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* value) = 0;
  virtual HRESULT Reserved4() = 0;
  // kGroupsOfUser: those of which it is a direct member, by name.
  virtual HRESULT GetAssociatedUOs(LONG kind, IUserEntryEnum** entries) = 0;
};

struct IUserEntryEnum : IUnknown {
  static constexpr IID kId = sys::Guid("{3C6043D2-97B2-45B5-8663-11D20E88A1F1}");
  virtual HRESULT Next(ULONG count, IUserEntry** entry, ULONG* fetched) = 0;  // S_OK while it delivers one
  virtual HRESULT Reset() = 0;
};

enum UserLookupKind : LONG {
  kUserById = 0,
  kUserByExchangeAddress = 2,    // in a directory only
  kUserByAddress = 4,            // its owner: of several the one whose "mail" it is
  kUserByDistinguishedName = 5,  // in a directory only
  kUserByRecipient = 11,         // anybody with the address; a failure where nobody has any
};

enum UserSearchOption : LONG {
  kFindUsers = 8,
  kFindGroups = 16,
};

// The user database answers it.
struct IUserLookups : IUnknown {
  static constexpr IID kId = sys::Guid("{D1F69F99-8027-4820-96A6-9571EF75D532}");
  // Nobody with that name is S_OK and null; a failure means that it isn't known.
  virtual HRESULT FindUser(LONG kind, const char16_t* name, IUserEntry** user) = 0;
  // Whether FindUser with kUserByRecipient finds anybody, for each address. A directory is asked once for all of them.
  virtual HRESULT AreRecipients(std::span<const std::u16string>, std::vector<bool>* /*known*/) { return E_NOTIMPL; }
  // Those whose name or address holds the pattern; all for a blank one. S_FALSE when the server kept some back.
  virtual HRESULT FindUsers(LONG options, const char16_t* pattern, IUserEntryEnum** users) = 0;
  virtual bool IsDirectory() { return false; }  // whose answers may take seconds
};

extern "C" {

PLATFORM_API HRESULT ORVELULGetObject(const char16_t* mode, const IID& id, void** object);
}
