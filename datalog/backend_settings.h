// Where a logging database is, as the table datalogdb of config.mdb says, and how long to wait for it.
#pragma once

#include <optional>
#include <string>

#include "datalog/catalogue.h"
#include "datalog/log_context.h"
#include "platform/ado/ado.h"

namespace datalog {

struct BackendSettings {
  BackendKind kind = BackendKind::kFile;
  std::u16string path = {};  // of a file, as it is stored: it may stand in quotes
  std::u16string server = {}, database = {}, user = {}, password = {};  // of a server; the password in clear

  std::u16string ConnectionString() const;        // holds the password: never for a log
  void Log(const CDatalogLogContext& log) const;  // "Backend database Access type." and so on
  bool operator==(const BackendSettings&) const = default;
};

// The record in an open config.mdb. Nothing when a field is empty or the kind is unknown; a missing record is a
// _com_error like any failure of the database. These three are logged.
std::optional<BackendSettings> ReadBackendRecord(const CDatalogLogContext& log, const com::Ptr<_Connection>& config,
                                                 LONG database_id);
std::u16string ConfigConnectionString(const CDatalogLogContext& log);

// All of it, for the context's instance. Nothing after any failure, which has been logged.
std::optional<BackendSettings> GetBackendDBSettings(const CDatalogLogContext& log, LONG database_id);

// The two time-outs of the instance's key, for ado::NewConnection. A missing one is logged with that type.
ado::Options ReadTimeouts(const CDatalogLogContext& log, LogEntryType if_missing = kLogWarning);

}  // namespace datalog
