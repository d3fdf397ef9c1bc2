// An installation with an empty logging database of either kind, for tests that are written once and run on both.
#pragma once

#include <gmock/gmock.h>

#include "common/passwords/passwords.h"
#include "datalog/backend_settings.h"
#include "datalog/com_class.h"
#include "platform/com/safearray.h"
#include "platform/system/installation.h"
#include "platform/testing/database_server.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace datalog {

// Each row ends in ";", and a date is given as "day 5". The columns must have these names, in this case.
inline std::string Shown(const com::Ptr<_Recordset>& rows, const std::vector<std::u16string>& columns) {
  // A row of 7 and NULL becomes "7,NULL;". The list of columns must not be empty, for the last
  // comma of each row is what turns into the semicolon.
  std::string shown;
  for (; !rows->Eof(); rows->MoveNext()) {
    for (const std::u16string& column : columns) {
      EXPECT_EQ(text::ToUtf8(rows->Field(column).Name()), text::ToUtf8(column));
      const com::Variant value = rows->Field(column).Value();
      // The number inside the date is shown, so the result doesn't depend on how a date is written
      // out.
      if (value.vt == VT_DATE) {
        shown += "day " + text::ToUtf8(com::Variant(value.date).Text());
      } else if (value.vt == VT_BOOL) {
        shown += value.boolVal ? "yes" : "no";
      } else {
        // Null is tested first, then arrays, which are shown as their bytes; whatever is left has
        // to have a text.
        shown += value.vt == VT_NULL ? "NULL" : value.vt & VT_ARRAY ? com::BytesOf(value) : text::ToUtf8(value.Text());
      }
      shown += ',';
    }
    shown.back() = ';';
  }
  return shown;
}

// The description that the last failed method has left.
inline std::string ErrorText() {
  // GetErrorInfo hands the thread's error object over and clears it, so a second call without a
  // new failure returns an empty text.
  com::Ptr<IErrorInfo> info;
  if (GetErrorInfo(0, info.Out()) != S_OK) return {};
  BSTR description = nullptr;
  // The description belongs to the caller, so it is copied into the string before it is freed.
  info->GetDescription(&description);
  const std::string text = text::ToUtf8(com::View(description));
  SysFreeString(description);
  return text;
}

// Starts out with a file that doesn't exist yet; UseServer must come before the first use of
// backend_ to change that. Ask hands the settings to the object directly, while StoreSettings is
// for code that looks them up in the installation's configuration.
class LoggingDatabase : public testing::Test {
 protected:
  using Operation = HRESULT (IDatalogManageDB::*)(LONG*);

  void UseServer() {
    using testing_support::DatabaseServer;
    // The server is held in server_, so it lives as long as the test, and is_server needs no flag
    // of its own.
    backend_ = {BackendKind::kServer,
                u"",
                text::FromUtf8(server_.emplace().address()),
                text::FromUtf8(DatabaseServer::kDatabase),
                text::FromUtf8(DatabaseServer::kUser),
                text::FromUtf8(DatabaseServer::kPassword)};
  }
  bool is_server() const { return server_.has_value(); }

  // Makes it the installation's database 1.
  void StoreSettings() const {
    const std::u16string key = passwords::ScrambleKey(passwords::Kind::kLogDatabase);
    // An UPDATE adds no row, so the configuration must already have one with the id 1.
    ado::NewCommand(Config(),
                    u"UPDATE datalogdb SET dbbackend = ?, dbpath = ?, dbserver = ?, dbdatabase = ?, "
                    u"dbuser = ?, dbpass = ? WHERE id = 1")
        ->Execute({com::Variant(LONG(backend_.kind)), com::Variant(backend_.path), com::Variant(backend_.server),
                   com::Variant(backend_.database), com::Variant(backend_.user),
                   com::Variant(passwords::ScramblePassword(key, backend_.password))});
  }

  // "yes", "no" or "failed".
  std::string Ask(Operation operation, LONG instance, LONG database_id = 1) const {
    // An object takes Initialize only once, so every question gets a new one.
    const auto manager = NewDatalogManageDB().As<IDatalogManageDB>();
    LONG answer = 0;
    EXPECT_EQ(manager->Initialize(ini_.c_str(), instance, database_id, LONG(backend_.kind), backend_.path.c_str(),
                                  backend_.server.c_str(), backend_.database.c_str(), backend_.user.c_str(),
                                  backend_.password.c_str(), &answer),
              S_OK);
    const HRESULT result = (manager.get()->*operation)(&answer);
    // E_FAIL counts as "failed" only if the answer is 0. Any other failure gives "?", which no
    // test expects, and a success gives "yes" for 1 and "no" for the rest.
    return result == E_FAIL && answer == 0 ? "failed" : result != S_OK ? "?" : answer == 1 ? "yes" : "no";
  }

  // Opens a new connection at each call, so a temporary table or an open transaction doesn't carry
  // over to the next.
  com::Ptr<_Connection> Database() const { return Connect(backend_); }
  com::Ptr<_Connection> Config() const { return Connect({.path = PathOf(sys::kConfigDatabase)}); }
  std::string Column(std::u16string_view query) const { return Shown(Database()->Execute(query), {u"x"}); }

  // A date as the database's own SQL writes it.
  std::string Day(double day) const {
    // Day 0 is 1899-12-30, as in a VT_DATE. Day(1.5) is noon on the day after it: the server adds
    // 1.500000 days, and the file takes the bare number.
    const std::string number = std::to_string(day);
    return is_server() ? "timestamp '1899-12-30' + " + number + " * interval '1 day'" : number;
  }

  std::string Logs() const {
    std::string logs;
    for (const std::string& log : testing_support::FilesIn(installation_.folder() + "/log")) logs += log;
    // Without the zero bytes, ASCII text that is stored in two-byte characters can be found with a
    // plain HasSubstr.
    std::erase(logs, '\0');
    return logs;
  }

  std::u16string PathOf(const std::string& name) const { return text::FromUtf8(installation_.folder() + "/" + name); }

  // Must stay the first member, because ini_ and backend_ are built from its folder.
  const testing_support::TestInstallation installation_;
  const std::u16string ini_ = PathOf(sys::kRegistryKeyFile);
  // Neither folder exists, and the semicolon would end a value in a connection string, so tests on
  // files cover both.
  BackendSettings backend_ = {.path = PathOf("new/folders/a;b.mdb")};
  std::optional<testing_support::DatabaseServer> server_;

 private:
  static com::Ptr<_Connection> Connect(const BackendSettings& backend) {
    com::Ptr<_Connection> connection = ado::NewConnection({.command_timeout = std::chrono::minutes(1)});
    connection->Open(backend.ConnectionString());
    return connection;
  }
};

class BothKinds : public LoggingDatabase, public testing::WithParamInterface<bool> {
 protected:
  // GoogleTest sets the parameter before it constructs the fixture, so it can be read here
  // already.
  BothKinds() {
    if (GetParam()) UseServer();
  }
};

// The result becomes part of the test's name, so it must be unique and made of letters and digits.
inline std::string NameOfKind(const testing::TestParamInfo<bool>& is_server) {
  return is_server.param ? "Server" : "File";
}

// They share the type Operation, so a test can loop over them. The call goes through the interface
// to the object's own method.
constexpr auto kCheckVersion = &IDatalogManageDB::CheckVersion, kCreateTables = &IDatalogManageDB::CreateTables,
               kCheckSchema = &IDatalogManageDB::CheckSchema, kDeleteTables = &IDatalogManageDB::DeleteTables,
               kUpgradeDatabase = &IDatalogManageDB::UpgradeDatabase;

}  // namespace datalog
