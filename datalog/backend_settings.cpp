/*
 * Finds out which logging database an ID stands for and how to connect to it. ReadBackendRecord
 * works on a config database that the caller has opened and lets _com_error through, while
 * GetBackendDBSettings opens it itself and turns such errors into an empty result. The log context
 * is more than a place to write: it also supplies the product path, the instance and the registry
 * values for the time-outs, so it must have them before these functions are called.
 */
#include "datalog/backend_settings.h"

#include "common/passwords/passwords.h"
#include "datalog/com_class.h"
#include "datalog/connection_texts.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

// Applies to the password as stored, before it is unscrambled.
constexpr size_t kLongestStoredPassword = 254;

// The value least is both the default and the lower bound. With 30, a missing value gives 30, a
// stored 10 gives 30 and a stored 60 stays 60.
std::chrono::seconds ReadTimeout(const CDatalogLogContext& log, const char16_t* name, DWORD least,
                                 LogEntryType if_missing) {
  const std::optional<DWORD> stored = log.ReadRegistryDword(name);
  const DWORD seconds = std::max(stored.value_or(least), least);
  constexpr char16_t kMissing[] = u"Cannot read m_dw%sTimeout value. Setting to default value of %u seconds.";
  if (stored) {
    // Logs the value in use, which differs from the stored one if that was below least.
    log.Info(u"m_dw%sTimeout [%d]", name, seconds);
  } else {
    // Any type other than kLogError is logged as a warning.
    if_missing == kLogError ? log.Error(kMissing, name, least) : log.Warning(kMissing, name, least);
  }
  return std::chrono::seconds(seconds);
}

}  // namespace

std::u16string BackendSettings::ConnectionString() const {
  if (kind == BackendKind::kFile) return FileConnectionString(path);
  return text::Format(u"Provider=SQLOLEDB;Data Source=%s;Initial Catalog=%s;User ID=%s;Password=%s;",
                      ado::ConnectionValue(server), ado::ConnectionValue(database), ado::ConnectionValue(user),
                      ado::ConnectionValue(password));
}

void BackendSettings::Log(const CDatalogLogContext& log) const {
  if (kind == BackendKind::kFile) {
    log.Info(u"Backend database Access type.");
    log.Info(u"Path to database is [%s]", path);
    return;
  }
  log.Info(u"Backend database SQL type.");
  log.Info(u"Server name is [%s]", server);
  log.Info(u"Database name is [%s]", database);
  log.Info(u"User to database is [%s]", user);
  // Only the length of the password goes into the log.
  log.Info(u"Password to database [%u]", password.size());
}

std::optional<BackendSettings> ReadBackendRecord(const CDatalogLogContext& log, const com::Ptr<_Connection>& config,
                                                 LONG database_id) {
  const com::Ptr<_Recordset> record =
      ado::NewCommand(config, u"SELECT * FROM datalogdb WHERE (id = ?)")->Execute({com::Variant(database_id)});
  if (record->Eof()) {
    log.Error(u"No record found in Datalog database table with ID [%u].", database_id);
    // Thrown, unlike the cases below that return nothing, so Initialize in CDatalogAcquire reports
    // it with the prefix that it gives to database errors.
    throw _com_error(E_FAIL);
  }
  const auto is_filled = [&](const char16_t* column) {
    if (!record->Field(column).IsNull()) return true;
    log.Error(u"[%s] field is empty.", column);
    return false;
  };
  const auto text = [&](const char16_t* column) { return record->Field(column).Text(); };

  if (!is_filled(u"dbbackend")) return std::nullopt;
  // The number is cast unchecked; one that is neither kind ends in the last branch below.
  BackendSettings settings = {.kind = BackendKind(record->Field(u"dbbackend").Number())};
  if (settings.kind == BackendKind::kFile) {
    if (!is_filled(u"dbpath")) return std::nullopt;
    settings.path = text(u"dbpath");
  } else if (settings.kind == BackendKind::kServer) {
    // Stops at the first empty field, so one line is logged even if several are empty.
    if (!is_filled(u"dbserver") || !is_filled(u"dbdatabase") || !is_filled(u"dbuser") || !is_filled(u"dbpass")) {
      return std::nullopt;
    }
    settings.server = text(u"dbserver");
    settings.database = text(u"dbdatabase");
    settings.user = text(u"dbuser");
    settings.password = passwords::UnscramblePassword(passwords::ScrambleKey(passwords::Kind::kLogDatabase),
                                                      text(u"dbpass").substr(0, kLongestStoredPassword));
  } else {
    log.Error(u"Database is neither of type Access or SQL.");
    return std::nullopt;
  }
  log.Info(u"Record for database ID [%u] found.", database_id);
  settings.Log(log);
  return settings;
}

std::u16string ConfigConnectionString(const CDatalogLogContext& log) {
  // No separator is put between the two parts, so one of them has to bring it.
  return FileConnectionString(log.product_path() + text::FromUtf8(sys::kConfigDatabase));
}

std::optional<BackendSettings> GetBackendDBSettings(const CDatalogLogContext& log, LONG database_id) {
  log.Info(u"GetBackendDBSettings called...");
  // For an instance that IsInstance does not know, the check is skipped and the record alone
  // decides.
  if (IsInstance(log.instance()) && !FindGroup(log.instance(), database_id)) {
    log.Error(kBadDatabaseId);
    return std::nullopt;
  }
  try {
    log.Info(u"Opening database.");
    const com::Ptr<_Connection> config = ado::NewConnection();
    // Opened anew in each call, so a changed record is seen by the next one.
    config->Open(ConfigConnectionString(log));
    std::optional<BackendSettings> settings = ReadBackendRecord(log, config, database_id);
    // An empty result has been logged by ReadBackendRecord and is passed on without this line.
    if (settings) log.Info(u"GetBackendDBSettings succeeded.");
    return settings;
  } catch (const _com_error& error) {
    log.LogComError(error);
    log.Error(u"General exception in GetBackendDBSettings.");
    return std::nullopt;
  }
}

ado::Options ReadTimeouts(const CDatalogLogContext& log, LogEntryType if_missing) {
  return {.connection_timeout = ReadTimeout(log, u"Connection", 30, if_missing),
          .command_timeout = ReadTimeout(log, u"Command", 300, if_missing)};
}

}  // namespace datalog
