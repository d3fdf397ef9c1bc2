/*
 * Carries the place of a database between a row, a record and a connection string. Read() and
 * Write() use the same columns and need the same passwords::Kind, or the password does not come
 * back as it was. Connect() opens what ConnectString() builds, and OpenDatalogRow() stores a
 * default record where a row is missing.
 */
#include "console/common/database_settings.h"

#include "console/common/config_database.h"
#include "platform/ado/open_file.h"
#include "platform/text/format.h"

namespace console {

using ado::ConnectionValue;
using com::Variant;

CDBSettingsRecord CDBSettingsRecord::Read(_Recordset& row, passwords::Kind key) {
  return {.backend = row.Field(u"dbbackend").Number(kFile),
          .path = row.Field(u"dbpath").Text(),
          .server = row.Field(u"dbserver").Text(),
          .database = row.Field(u"dbdatabase").Text(),
          .user = row.Field(u"dbuser").Text(),
          .password = passwords::UnscramblePassword(passwords::ScrambleKey(key), row.Field(u"dbpass").Text())};
}

void CDBSettingsRecord::Write(_Recordset& row, passwords::Kind key) const {
  row.Field(u"dbbackend").SetValue(Variant(backend));
  row.Field(u"dbpath").SetValue(Variant(path));
  row.Field(u"dbserver").SetValue(Variant(server));
  row.Field(u"dbdatabase").SetValue(Variant(database));
  row.Field(u"dbuser").SetValue(Variant(user));
  row.Field(u"dbpass").SetValue(Variant(passwords::ScramblePassword(passwords::ScrambleKey(key), password)));
}

std::u16string CDBSettingsRecord::ConnectString() const {
  // ServerConnectString() ends with a semicolon, so the catalog can simply be appended.
  if (is_server()) return ServerConnectString() + text::Format(u"Initial Catalog=%s;", ConnectionValue(database));
  return ado::FileSource(path);
}

std::u16string CDBSettingsRecord::ServerConnectString() const {
  return text::Format(u"Provider=SQLOLEDB.1;Data Source=%s;User ID=%s;Password=%s;", ConnectionValue(server),
                      ConnectionValue(user), ConnectionValue(password));
}

com::Ptr<_Connection> CDBSettingsRecord::Connect() const {
  // The limit of 30 seconds is for commands on the open connection, not for opening it.
  com::Ptr<_Connection> connection = ado::NewConnection({.command_timeout = std::chrono::seconds(30)});
  connection->Open(ConnectString());
  return connection;
}

com::Ptr<_Recordset> OpenDatalogRow(LONG id) {
  com::Ptr<_Recordset> row =
      OpenConfig(text::Format(u"SELECT * FROM datalogdb WHERE id = %ld", id), ado::Lock::kOptimistic);
  if (!row->Eof()) return row;
  row->AddNew();
  row->Field(u"id").SetValue(Variant(id));
  // A new row starts as a file with an empty path. It is saved before it is returned, so the
  // caller's own changes need another Update().
  CDBSettingsRecord().Write(*row, passwords::Kind::kLogDatabase);
  row->Update();
  return row;
}

}  // namespace console
