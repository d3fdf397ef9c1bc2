// What the own list and the directory have in common: the COM face of a database and of its entries. What the
// functions behind it throw becomes a result with a description.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "outside/userlocator/userlocator.h"

namespace userlocator {

using Users = std::vector<com::Ptr<IUserEntry>>;

class UserEntry : public com::Object<IUserEntry> {
 public:
  HRESULT GetId(BSTR* id) final;
  HRESULT Open() final;
  HRESULT GetProperty(const char16_t* name, VARIANT* value) final;
  HRESULT Reserved4() final { return E_NOTIMPL; }
  HRESULT GetAssociatedUOs(LONG kind, IUserEntryEnum** entries) final;

 private:
  virtual std::u16string Id() = 0;
  virtual void Load() {}
  virtual std::optional<std::u16string> Property(std::u16string_view name) = 0;
  virtual Users Groups() { return {}; }
};

class UserDatabase : public com::Object<IORVELDB, IUserLookups> {
 public:
  HRESULT Open(LONG option, const char16_t* connection) final;
  HRESULT Close() final;
  HRESULT FindUser(LONG kind, const char16_t* name, IUserEntry** user) final;
  HRESULT AreRecipients(std::span<const std::u16string> addresses, std::vector<bool>* known) final;
  HRESULT FindUsers(LONG options, const char16_t* pattern, IUserEntryEnum** users) final;

 private:
  virtual void Connect(std::u16string_view connection) = 0;
  virtual void Disconnect() = 0;
  virtual com::Ptr<IUserEntry> Find(LONG kind, std::u16string_view name) = 0;
  virtual std::vector<bool> AreKnown(std::span<const std::u16string> addresses);
  // False when there are more than it has added.
  virtual bool FindAll(LONG options, std::u16string_view pattern, Users* users) = 0;
};

com::Ptr<IORVELDB> NewUserList();
com::Ptr<IORVELDB> NewDirectory();            // the one that its connection text names
com::Ptr<IORVELDB> NewConfiguredDirectory();  // the one of ldap_settings

}  // namespace userlocator
