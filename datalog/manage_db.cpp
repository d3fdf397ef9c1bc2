// DatalogManageDB: sets up a logging database that its caller names, before the settings say anything about it.
#include "datalog/backend_file.h"
#include "datalog/com_class.h"
#include "datalog/schema/manage_backend_database.h"

namespace datalog {
namespace {

// A null pointer becomes E_POINTER with the argument's name in its message, before a string is
// built from it, which would be undefined. An empty string passes.
std::u16string TextOf(const char16_t* argument, const char16_t* name) {
  if (!argument) throw Failure{E_POINTER, text::Format(u"%s pointer is null", name)};
  return argument;
}

// An object serves one database. Initialize fills the members, and schema_ is the sign that it got
// that far: the other methods of the interface run through Operation, which refuses while schema_
// is empty.
class CDatalogManageDB final : public ComClass<IDatalogManageDB> {
 public:
  CDatalogManageDB() : ComClass(u"DatalogManageDB") {}

  HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID, LONG DatabaseType,
                     const char16_t* Path, const char16_t* Server, const char16_t* Database, const char16_t* User,
                     const char16_t* Pass, LONG* pVal) override {
    return Method([&] {
      // An attempt that failed before schema_ was set may be repeated; afterwards the object keeps
      // its database.
      if (schema_) throw Failure{E_FAIL, kAlreadyInitialized};
      // The log is not open yet, so an error or a warning sent to it here would be dropped.
      ClearResult(log_, pVal);
      if (!RegistryKey) throw Failure{E_POINTER, kNullRegistryKey};
      if (!IsInstance(Instance)) throw Failure{E_INVALIDARG, kBadInstance};
      const auto kind = BackendKind(DatabaseType);
      // There is no log yet that could say why.
      if (!FindGroup(Instance, DatabaseID) || (kind != BackendKind::kFile && kind != BackendKind::kServer)) {
        throw Failure();
      }
      // Braces are evaluated from left to right, so the first null pointer in this order is the
      // one reported. A file database needs Server, Database, User and Pass as well, though they
      // may be empty.
      backend_ = {kind,
                  TextOf(Path, u"Path"),
                  TextOf(Server, u"Server"),
                  TextOf(Database, u"Database"),
                  TextOf(User, u"User"),
                  TextOf(Pass, u"Pass")};
      database_id_ = DatabaseID;
      // Comes after the checks of the arguments, since the number of the database becomes part of
      // the log's name.
      if (!log_.ReadSettings(RegistryKey, u"datalogmanagedb", Instance, DatabaseID)) {
        throw Failure{E_FAIL, text::Format(kNoSettings, RegistryKey)};
      }
      // Must follow ReadSettings, because the timeouts are looked up through log_. From here on
      // the object counts as initialized.
      schema_.emplace(log_, ReadTimeouts(log_));
      backend_.Log(log_);
      *pVal = 1;
    });
  }

  HRESULT CheckVersion(LONG* pVal) override {
    return Operation(u"CheckVersion", pVal, [&] {
      // A version that is not current is an answer, 0, and not a failure. Only a missing file or a
      // version that cannot be read makes the method fail, inside ReadVersions.
      const bool is_current = ReadVersions().IsCurrent();
      LogSuccess(u"CheckVersion");
      return is_current;
    });
  }

  HRESULT CreateTables(LONG* pVal) override {
    return Operation(u"CreateTables", pVal, [&] {
      // No other method here creates the file. For a server IsFileMissing is false, so the
      // creation is skipped.
      if (IsFileMissing() && !CreateBackendFile(log_, backend_.path)) throw Failure();
      // Any outcome but kFailed counts as success.
      return Conclude(u"CreateTables", schema_->CreateTables(database_id_, backend_) != Creation::kFailed);
    });
  }

  HRESULT CheckSchema(LONG* pVal) override {
    return Operation(u"CheckSchema", pVal, [&] {
      // Without the file there is no schema to judge, so this is a failure and not the answer 0.
      if (IsFileMissing()) throw Failure();
      const bool is_valid = schema_->CheckSchema(database_id_, backend_);
      // An invalid schema is logged as an error, yet the method itself succeeds and answers 0.
      is_valid ? LogSuccess(u"CheckSchema") : log_.Error(u"CheckSchema function signaling invalid schema.");
      return is_valid;
    });
  }

  HRESULT DeleteTables(LONG* pVal) override {
    return Operation(u"DeleteTables", pVal, [&] {
      // A file that does not exist holds no tables, so the goal is reached already: the answer is
      // 1, without an entry of success.
      return IsFileMissing() || Conclude(u"DeleteTables", schema_->DeleteTables(database_id_, backend_));
    });
  }

  HRESULT UpgradeDatabase(LONG* pVal) override {
    return Operation(u"UpgradeDatabase", pVal, [&] {
      const Versions versions = ReadVersions();
      if (versions.IsCurrent()) log_.Info(u"CDatalogManageDB::UpgradeDatabase... no need to upgrade.");
      // A current database skips the upgrade and still concludes with success. Otherwise the
      // versions just read tell the schema where to start from.
      return Conclude(u"UpgradeDatabase",
                      versions.IsCurrent() || schema_->UpgradeDatabase(database_id_, backend_, versions));
    });
  }

 private:
  // The frame of the methods that need an initialized object. The answer, a bool, is stored as 1
  // or 0; when it throws, the assignment is not reached and the result stays as ClearResult left
  // it.
  template <class Answer>
  HRESULT Operation(const char16_t* name, LONG* result, Answer answer) {
    return Method([&] {
      if (!schema_) throw Failure{E_FAIL, kNotInitialized};
      log_.Info(u"CDatalogManageDB::%s called", name);
      ClearResult(log_, result);
      *result = answer();
    });
  }

  // Yes, or the failure of the method.
  bool Conclude(const char16_t* name, bool has_succeeded) const {
    if (!has_succeeded) LogAndFail(log_, u"%s function failed.", name);
    LogSuccess(name);
    return true;
  }

  void LogSuccess(const char16_t* name) const { log_.Info(u"CDatalogManageDB::%s succeeded", name); }

  // False for a server, whatever the path says, so callers need not ask for the kind first.
  bool IsFileMissing() const {
    return backend_.kind == BackendKind::kFile && !BackendFileExists(log_, database_id_, backend_.path);
  }

  Versions ReadVersions() const {
    if (IsFileMissing()) throw Failure();
    const std::optional<Versions> versions = schema_->CheckVersion(database_id_, backend_);
    // LogAndFail leaves by an exception; the dereference below relies on that.
    if (!versions) LogAndFail(log_, u"CheckVersion function failed.");
    return *versions;
  }

  CDatalogLogContext log_;
  LONG database_id_ = 0;
  BackendSettings backend_;
  // Declared after log_, and so destroyed before it.
  std::optional<CManageBackendDatabase> schema_;  // once Initialize has succeeded
};

}  // namespace

com::Ptr<IUnknown> NewDatalogManageDB() {
  return com::Make<CDatalogManageDB>().As<IUnknown>();
}

}  // namespace datalog
