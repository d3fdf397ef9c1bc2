// The suite's own list of users: the table usertable, in the file that the connection text names as DBPATH.
#include "outside/linkspec/database_path.h"
#include "outside/userlocator/user_database.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/look_up.h"
#include "platform/ado/odd_addresses.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace userlocator {
namespace {

// Copies both fields when it is made, so it doesn't depend on the row, which moves on, or on the
// connection, which may be closed.
class ListEntry final : public UserEntry {
 public:
  explicit ListEntry(_Recordset& row) : id_(row.Field(u"ID").Text()), mail_(row.Field(u"mail").Text()) {}

 private:
  std::u16string Id() override { return id_; }
  std::optional<std::u16string> Property(std::u16string_view name) override {
    // An empty address counts as a missing property.
    if (mail_.empty() || !text::EqualNoCaseAscii(name, u"mail")) return std::nullopt;
    return mail_;
  }

  const std::u16string id_;
  const std::u16string mail_;
};

// It has three states: closed, with an empty path; open; and waiting, with a path but no
// connection, after the file was locked. Look-ups get their connection from Connection(), which
// tells these states apart. The lock covers only the two members and not the queries.
class UserList final : public UserDatabase {
  // A file that others have locked is opened by the first look-up that can.
  void Connect(std::u16string_view connection) override {
    const std::lock_guard guard(connection_lock_);
    // Dropped first, so that a failed Open doesn't leave the previous file in use.
    connection_.Reset();
    path_ = text::ToUtf8(UserDatabasePath(connection));
    try {
      connection_ = ado::OpenFile(path_);
    } catch (const ado::LockedError&) {
    } catch (...) {
      // Unlike a lock, such a failure isn't tried again: without a path the list counts as closed.
      path_.clear();
      throw;
    }
  }
  void Disconnect() override {
    const std::lock_guard guard(connection_lock_);
    connection_.Reset();
    path_.clear();
  }

  com::Ptr<IUserEntry> Find(LONG kind, std::u16string_view name) override {
    if (kind != kUserById && kind != kUserByAddress && kind != kUserByRecipient) throw _com_error(E_INVALIDARG);
    const char16_t* const query = kind == kUserById ? u"SELECT ID, mail FROM usertable WHERE ID = ? COLLATE NOCASE"
                                                    : u"SELECT ID, mail FROM usertable WHERE mail = ? COLLATE NOCASE";
    const com::Ptr<_Connection> connection = Connection();
    // The name is bound as a parameter, so a quote in it is plain text and can't change the query.
    const com::Ptr<_Recordset> found = ado::LookUp(connection, query, {com::Variant(name)});
    if (!found->Eof()) return com::Make<ListEntry>(*found);
    // The query compares texts, and an address can be written in more than one way. The second
    // pass therefore compares parsed addresses, for the rows that IsWrittenOddly selects. An ID
    // has no such variants.
    if (kind != kUserById) {
      const text::Address address(name);
      const std::u16string odd = u"SELECT ID, mail FROM usertable WHERE " + ado::IsWrittenOddly(u"mail");
      for (const auto rows = ado::LookUp(connection, odd, {}); !rows->Eof(); rows->MoveNext())
        if (text::Address(rows->Field(u"mail").Text()) == address) return com::Make<ListEntry>(*rows);
    }
    // If no row has an address, "nobody" would reject every recipient, so this is a failure. The
    // other kinds return null for the same list.
    if (kind == kUserByRecipient &&
        ado::LookUp(connection, u"SELECT TOP 1 mail FROM usertable WHERE mail > ''", {})->Eof()) {
      throw _com_error(E_FAIL, u"The user list holds no address");
    }
    return {};
  }

  bool FindAll(LONG options, std::u16string_view pattern, Users* users) override {
    // The list has no groups, so a search for them alone is complete and empty.
    if (!(options & kFindUsers)) return true;
    const com::Ptr<_Recordset> rows = Connection()->Execute(u"SELECT ID, mail FROM usertable ORDER BY mail");
    for (; !rows->Eof(); rows->MoveNext()) {
      // Searched here and not with LIKE, so that % and _ in a pattern stand for themselves.
      if (pattern.empty() || text::FindNoCase(rows->Field(u"mail").Text(), pattern) != pattern.npos) {
        users->push_back(com::Make<ListEntry>(*rows));
      }
    }
    return true;
  }

  // Opens the file now if it was locked before. If it is still locked, the error goes to the
  // caller, and the next call tries again. The lock keeps two threads from both opening it.
  com::Ptr<_Connection> Connection() {
    const std::lock_guard guard(connection_lock_);
    if (path_.empty()) throw _com_error(ado::kObjectClosed);
    if (!connection_) connection_ = ado::OpenFile(path_);
    return connection_;
  }

  std::mutex connection_lock_;
  std::string path_;  // empty while it is closed
  com::Ptr<_Connection> connection_;
};

}  // namespace

com::Ptr<IORVELDB> NewUserList() {
  return com::Make<UserList>();
}

}  // namespace userlocator
