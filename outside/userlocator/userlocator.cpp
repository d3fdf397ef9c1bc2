#include "outside/userlocator/userlocator.h"

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

class UserEntry final : public com::Object<IUserEntry> {
 public:
  explicit UserEntry(std::u16string_view id) : id_(id) {}

  HRESULT GetId(BSTR* id) override {
    if (!id) return E_POINTER;
    return com::Guard([&] {
      *id = com::NewBstr(id_.view());
      return S_OK;
    });
  }
  HRESULT Open() override { return E_NOTIMPL; }
  HRESULT GetProperty(const char16_t*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Reserved4() override { return E_NOTIMPL; }
  HRESULT GetAssociatedUOs(LONG, IUserEntryEnum**) override { return E_NOTIMPL; }

 private:
  const com::Bstr id_;
};

// The value of a key in "KEY=value;KEY=value".
std::u16string ValueOf(std::u16string_view connection, std::u16string_view key) {
  while (!connection.empty()) {
    const std::u16string_view entry = connection.substr(0, connection.find(u';'));
    const size_t equals = entry.find(u'=');
    if (equals != entry.npos && text::EqualNoCaseAscii(text::Trim(entry.substr(0, equals)), key)) {
      return std::u16string(text::Trim(entry.substr(equals + 1)));
    }
    connection.remove_prefix(std::min(entry.size() + 1, connection.size()));
  }
  return {};
}

class UserList final : public com::Object<IORVELDB, IUserLookups> {
 public:
  HRESULT Open(LONG, const char16_t* connection) override {
    return com::Guard([&] {
      const com::Ptr<_Connection> opened = ado::NewConnection();
      opened->Open(u"Data Source=\"" + ValueOf(text::View(connection), u"DBPATH") + u"\"");
      const std::lock_guard guard(connection_lock_);
      connection_ = opened;
      return S_OK;
    });
  }
  HRESULT Close() override {
    const std::lock_guard guard(connection_lock_);
    connection_.Reset();
    return S_OK;
  }

  HRESULT FindUser(LONG kind, const char16_t* name, IUserEntry** user) override {
    if (!user) return E_POINTER;
    *user = nullptr;
    if (kind != kUserByAddress && kind != kUserByRecipient) return E_INVALIDARG;
    return com::Guard([&] {
      const com::Ptr<_Recordset> found =
          ado::NewCommand(Connection(), u"SELECT ID FROM usertable WHERE mail = ? COLLATE NOCASE")
              ->Execute({com::Variant(text::View(name))});
      return found->Eof() ? S_OK : com::Give(com::Make<UserEntry>(found->Field(u"ID").Text()).get(), user);
    });
  }

 private:
  com::Ptr<_Connection> Connection() {
    const std::lock_guard guard(connection_lock_);
    if (!connection_) throw _com_error(ado::kObjectClosed);
    return connection_;
  }

  std::mutex connection_lock_;
  com::Ptr<_Connection> connection_;
};

class Directory final : public com::Object<IORVELDB, IUserLookups> {
 public:
  HRESULT Open(LONG, const char16_t*) override { return S_OK; }
  HRESULT Close() override { return S_OK; }
  HRESULT FindUser(LONG, const char16_t*, IUserEntry** user) override {
    if (user) *user = nullptr;
    return E_FAIL;
  }
};

}  // namespace

HRESULT ORVELULGetObject(const char16_t* mode, const IID& id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  return com::Guard([&] {
    const std::u16string_view name = text::View(mode);
    com::Ptr<IORVELDB> database;
    if (name == u"ADO") database = com::Make<UserList>();
    if (name == u"AD" || name == u"ORVELADCACHE") database = com::Make<Directory>();
    return database ? database->QueryInterface(id, object) : E_INVALIDARG;
  });
}
