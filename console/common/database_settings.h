// Where a database of the logging, the archive or a mailing list is: a file, or one of a PostgreSQL server.
#pragma once

#include "common/passwords/passwords.h"
#include "platform/ado/ado.h"

namespace console {

struct CDBSettingsRecord {
  static constexpr LONG kFile = 0, kServer = 1;

  // The columns dbbackend, dbpath, dbserver, dbdatabase, dbuser and dbpass of the current record.
  static CDBSettingsRecord Read(_Recordset& row, passwords::Kind key);
  void Write(_Recordset& row, passwords::Kind key) const;

  bool is_server() const { return backend == kServer; }
  std::u16string ConnectString() const;
  std::u16string ServerConnectString() const;  // without a database
  // It may take as long as a server takes to answer.
  com::Ptr<_Connection> Connect() const;
  bool operator==(const CDBSettingsRecord&) const = default;

  LONG backend = kFile;
  std::u16string path = {}, server = {};
  std::u16string database = {};  // empty for the login's own
  std::u16string user = {}, password = {};
};

// The row of datalogdb with this id, to be changed. A missing one is added first.
com::Ptr<_Recordset> OpenDatalogRow(LONG id);

}  // namespace console
