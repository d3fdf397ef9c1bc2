/*
 * Hands out an open connection to a logging database, whose file and tables it first makes ready.
 * GetBackendDBConnection leads through the steps: it reads the settings, creates the file or sets
 * a full one aside, connects, prepares the schema and takes over the latest records. A step that
 * fails ends in an empty Backend and an entry in the log. Between the steps, set_aside_ carries
 * the name of the old file from the renaming to the take-over, and out_of_reach_ remembers across
 * calls which databases have been reported as unusable.
 */
#include "datalog/transfer/backend_connection.h"

#include <cstdio>

#include "datalog/backend_file.h"
#include "datalog/log/cache.h"
#include "datalog/schema/manage_backend_database.h"
#include "platform/com/described.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/join.h"

namespace datalog {
namespace {

// 107,374,182,400 bytes. The suffix matters, since the shift would overflow an int.
constexpr ULONGLONG kFullFileSize = 100ull << 30;
constexpr int kDaysOfDigest = 2;  // of which a daily digest may still count records

// Only these tables can be asked for their latest rows, as TakeLatestRecords selects by this
// column.
bool IsDated(const Table& table) {
  const auto is_date = [](const Column& column) { return column.name == std::u16string_view(u"date"); };
  return std::ranges::any_of(table.columns, is_date);
}

// "reports.mdb" becomes "repo_20261226090500.mdb". Nothing for another extension.
std::optional<std::string> SetAsideName(const std::string& path) {
  if (!text::EqualNoCaseAscii(sys::ExtensionOf(path), "mdb")) return std::nullopt;
  std::u16string name = text::FromUtf8(sys::FileNameOf(path));
  // Cuts seven characters, the extension and three before it. A shorter name such as "ab.mdb" is
  // cut to nothing, which leaves "_" and the time; without the minimum the subtraction would wrap
  // around.
  name.resize(name.size() - std::min(name.size(), std::u16string_view(u"rts.mdb").size()));
  return sys::JoinPath(sys::FolderOf(path), text::ToUtf8(name) + "_" + TimeStamp() + ".mdb");
}

}  // namespace

Backend BackendConnector::GetBackendDBConnection(LONG database_id) {
  log_.Info(u"GetBackendDBConnection called...");
  try {
    const std::optional<BackendSettings> settings = GetBackendDBSettings(log_, database_id);
    if (!settings || (settings->kind == BackendKind::kFile && !PrepareFile(database_id, *settings))) return {};
    log_.Info(u"Opening database.");
    // Connect raises an error if the database can't be opened, which the handler below logs and
    // reports.
    Backend backend = {Connect(*settings), settings->kind};
    log_.Info(u"DBConnection opened.");
    const bool is_ready = PrepareSchema(database_id, *settings);
    TellOfServer(database_id, is_ready ? "" : "its tables can't be prepared.");
    if (!is_ready) return {};
    // Comes after the schema, because the rows need tables to go into. The exchange empties the
    // name, so the records are taken over once and not at every later connection.
    if (const std::string aside = std::exchange(set_aside_, {}); !aside.empty())
      TakeLatestRecords(backend.connection, aside);
    log_.Info(u"GetBackendDBConnection succeeded.");
    return backend;
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"General exception in GetBackendDBConnection.");
    TellOfServer(database_id, text::ToUtf8(text::Trim(com::ReasonOf(error))));
    return {};
  }
}

// In the service's journal, which has what its programs write here. Nothing else shows it, for mail goes its way.
void BackendConnector::TellOfServer(LONG database_id, const std::string& fault) {
  // A connection that was broken off on request says nothing about the state of the database.
  if (options_.is_cancelled && options_.is_cancelled()) return;
  // Only a change is reported. For failure, failure, success, success the set takes the ID at the
  // first and gives it up at the third, so two lines are written.
  if (fault.empty() ? out_of_reach_.erase(database_id) == 0 : !out_of_reach_.insert(database_id).second) return;
  const std::string line =
      fault.empty()
          ? "The records of verdicts and mail reach their database again."
          : "The records of verdicts and mail wait on this machine, for their database can't be used: " + fault;
  std::fputs((line + "\n").c_str(), stderr);
}

bool BackendConnector::BackendSettingsChanged(LONG database_id) {
  const std::optional<BackendSettings> settings = GetBackendDBSettings(log_, database_id);
  // Settings that can't be read count as unchanged, and the last ones are kept for the next
  // comparison.
  if (!settings) return false;
  const auto [last, is_new] = last_settings_.try_emplace(database_id);
  // Stores the new settings while it compares the old. The first call for an ID returns true even
  // if its settings equal the default ones that try_emplace has just put there.
  return std::exchange(last->second, *settings) != *settings || is_new;
}

bool BackendConnector::PrepareFile(LONG database_id, const BackendSettings& settings) {
  const std::string path = BackendFilePath(settings.path);
  if (const std::optional<ULONGLONG> size = sys::FileSize(path)) {
    log_.Info(u"Backend database [%s] for database ID [%u] was found.", text::FromUtf8(path), database_id);
    log_.Info(u"File size is [%I64u].", *size);
    // A full file that can't be set aside stays in use. Once it has been moved, control goes on
    // below, where a new file is made under the old path.
    if (*size < kFullFileSize || !SetAside(database_id, path, settings)) return true;
  }
  return BackendFileExists(log_, database_id, settings.path) || CreateBackendFile(log_, settings.path);
}

// The exclusive connection keeps all others out until the file has moved.
bool BackendConnector::SetAside(LONG database_id, const std::string& path, const BackendSettings& settings) {
  log_.Info(u"Need to rename backend mdb file...");
  log_.Info(u"Check that we have exclusive access on backend mdb file...");
  // Must live until the function returns, as closing it earlier would let others open the file
  // before the move.
  const com::Ptr<_Connection> exclusive = ado::NewConnection({.is_exclusive = true});
  try {
    exclusive->Open(settings.ConnectionString());
  } catch (const _com_error&) {
    // Someone else may be using the file, so this is no reason to stop logging: the caller goes on
    // with the full file.
    log_.Error(u"Exception caught... cannot rename.");
    return false;
  }
  log_.Info(u"Backend mdb database opened in exclusive access.");

  const std::u16string old_name = text::FromUtf8(path);
  const std::optional<std::string> aside = SetAsideName(path);
  if (!aside) return log_.Error(u"Failed to find backend database file extension in [%s]", old_name), false;
  const std::u16string new_name = text::FromUtf8(*aside);
  log_.Info(u"Backend database will be renamed to [%s]", new_name);
  if (!sys::MoveFile(path, *aside, false)) {
    log_.Error(u"Renaming of backend database from [%s] to [%s] failed [%u]", old_name, new_name, sys::LastError());
    return false;
  }
  // Only this group has records to take over; TakeLatestRecords reads the tables of just that one.
  if (log_.instance() == kMailInstance && database_id == 1) set_aside_ = *aside;
  // Adds to what is there, so several renamings are all kept, each as the old name followed by the
  // new one.
  renamed_ += u"\n\n" + old_name + u"\n" + new_name + u"\n\n";
  return true;
}

// So that the next digest knows them. The names of their attachments stay in the old file.
void BackendConnector::TakeLatestRecords(const com::Ptr<_Connection>& database, const std::string& from) const {
  // The cast drops the time of day. At 46000.5 the result is 45998, so rows count from midnight
  // two days back.
  const int first_day = int(text::ToOleDate(sys::LocalTime()).value()) - kDaysOfDigest;
  try {
    // The path goes in as a parameter, so a quote in it does no harm. SQLite refuses to detach a
    // database within a transaction, which is why DETACH waits for the commit.
    ado::NewCommand(database, u"ATTACH ? AS aside")->Execute({com::Variant(text::FromUtf8(from))});
    ado::Transaction transaction(database);
    for (const Table& table : FindGroup(kMailInstance, 1)->tables) {
      if (!IsDated(table)) continue;
      // The columns are named on both sides, so the old table may have them in another order or
      // have more of them. One that it lacks makes the statement fail.
      const std::u16string columns = text::Join(table.columns, u",", &Column::name);
      database->ExecuteNative(text::Format("INSERT INTO main.%S (%S) SELECT %S FROM aside.%S WHERE date >= %d",
                                           table.name, columns, columns, table.name, first_day));
    }
    transaction.Commit();
    database->ExecuteNative("DETACH aside");
  } catch (const _com_error& error) {
    // The error ends here, so the caller still gets its connection, only without the old records.
    log_.LogComError(error);
    log_.Error(u"The next digest lacks records, which could not be taken over from [%s].", text::FromUtf8(from));
  }
}

// The schema of the mail archive is its own product's business, unless the file is one that was made here.
bool BackendConnector::PrepareSchema(LONG database_id, const BackendSettings& settings) const {
  const CManageBackendDatabase schema(log_, options_);
  const bool is_archive = log_.instance() == kArchiveInstance;
  // Only an archive in a file is asked for its tables; one on a server is never created from here.
  const bool creates = !is_archive || (settings.kind == BackendKind::kFile && !HasTables(settings));
  if (creates && schema.CreateTables(database_id, settings) == Creation::kFailed) {
    return log_.Error(u"CreateTables function failed."), false;
  }
  const std::optional<Versions> versions = schema.CheckVersion(database_id, settings);
  if (!versions || !versions->IsCurrent()) {
    log_.Error(u"CheckVersion function failed.");
    // An archive of another version is still used, as long as its version could be read. For all
    // others, both cases are a failure.
    return is_archive && versions;
  }
  // An archive is done here, so its columns are neither checked nor added to.
  if (is_archive || schema.CheckSchema(database_id, settings)) return true;
  // An older version may have made the tables.
  if (schema.AddMissingColumns(database_id, settings) && schema.CheckSchema(database_id, settings)) return true;
  // Reached when columns couldn't be added or when that was no cure, as with a column of the wrong
  // type.
  return log_.Error(u"CheckSchema function failed."), false;
}

bool BackendConnector::HasTables(const BackendSettings& settings) const {
  // Uses a short-lived connection of its own. A single row is enough for a yes.
  return !Connect(settings)->OpenSchema(ado::Schema::kTables)->Eof();
}

com::Ptr<_Connection> BackendConnector::Connect(const BackendSettings& settings) const {
  com::Ptr<_Connection> connection = ado::NewConnection(options_);
  connection->Open(settings.ConnectionString());
  return connection;
}

}  // namespace datalog
