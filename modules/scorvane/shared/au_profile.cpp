/*
 * Keeps the module's row of au_profiles, which steers the updates of its rules. Refresh reads the
 * row into a copy in memory, and row() hands that out under a lock, so any thread may ask. The
 * setters go through Write and Update, which change one column under the configuration mutex. They
 * leave the copy in memory as it is, and a failure is logged rather than returned.
 */
#include "modules/scorvane/shared/au_profile.h"

#include "modules/framework/text.h"
#include "platform/text/convert.h"

namespace scorvane {

using framework::DebugPrint;

// A column that is written, with the words of its lines.
struct AuProfile::Column {
  const char16_t* name;
  const char16_t* operation;
  const char16_t* no_lock;
  const char16_t* failing;
};

void AuProfile::Refresh() {
  const auto records = database_.QueryValues(u"select * from au_profiles where Id=?", {com::Variant(kModuleId)});
  // Without a row, the values from the last successful read stay in force.
  if (records->Eof()) return DebugPrint(u"Failed to load auto update profile for [%s]", kModuleId);
  try {
    const ProfileRow usual;
    // Read completely before the lock is taken, so an exception halfway leaves the old row whole
    // and readers do not wait for the database.
    const ProfileRow read = {
        .local_path = text::ToUtf8(records->Field(u"localpath").Text()),
        .enabled = records->Field(u"enabled").Number(1) == 1,
        .interval = records->Field(u"interval").Number(usual.interval),
        .notify_on_fail = records->Field(u"enablenotifyonfail").Number(usual.notify_on_fail) == 1,
        .notify_on_success = records->Field(u"enablenotifyonsuccess").Number(usual.notify_on_success) == 1};
    DebugPrint(read.enabled ? u"Scorvane Downloads Enabled" : u"Scorvane Downloads Disabled");
    const std::lock_guard hold(row_lock_);
    row_ = read;
  } catch (const _com_error& error) {
    DebugPrint(u"[AuProfile::Refresh] COM Exception updating current version [%s (0x%X)]", error.ErrorMessage(),
               error.Error());
  }
}

ProfileRow AuProfile::row() const {
  const std::lock_guard hold(row_lock_);
  return row_;
}

void AuProfile::SetCurrentVersion(std::string_view version) {
  Write({.name = u"currentversion",
         .operation = u"SetCurrentVersion",
         .no_lock = u"[SetCurrentVersion] Failed to get lock on configuration",
         .failing = u"updating current version"},
        com::Variant(text::FromUtf8(version.empty() ? "n/a" : version)));
}

void AuProfile::SetLastAttemptResult(AttemptResult result) {
  Write({.name = u"lastattemptresult",
         .operation = u"SetLastAttemptResult",
         .no_lock = u"Failed to obtain lock on configuration ...",
         .failing = u"while setting last download attempt"},
        com::Variant(LONG(result)));
}

void AuProfile::ForgetFailedDownload() {
  const auto row = database_.QueryValues(u"select * from au_profiles where Id=?", {com::Variant(kModuleId)});
  // Reads the stored result rather than a copy, and writes only when it is a failure, so other
  // results stay as they are.
  if (!row->Eof() && row->Field(u"lastattemptresult").Number(0) == kDownloadFailed)
    SetLastAttemptResult(kAttemptSucceeded);
}

void AuProfile::SetLastDownloadAttempt(text::FileTime local_time) {
  com::Variant value;
  // A file time counts steps of 100 nanoseconds and needs 64 bits; a LONG would cut it off.
  value.vt = VT_I8;
  value.llVal = LONGLONG(local_time);
  Write({.name = u"lastsuccessfuldownload",
         .operation = u"SetLastDownloadAttempt",
         .no_lock = u"Failed to obtain lock on configuration ...",
         .failing = u"while setting last download attempt"},
        value);
}

void AuProfile::Write(const Column& column, const com::Variant& value) {
  const HRESULT result = Update(column, value);
  // S_FALSE is a success code too, but here it means that no row was changed, so only S_OK passes
  // without a log line.
  if (result == S_OK) return;
  database_.logger().WriteErrorF(u"[%s] au_profiles.%s was not written: %s", column.operation, column.name,
                                 FAILED(result) ? sys::ErrorText(result) : u"The row is missing.");
}

HRESULT AuProfile::Update(const Column& column, const com::Variant& value) {
  // A column name cannot be a parameter, so it is put into the text and must be one of the
  // constants above. The value is passed as a parameter, and a version such as 7'" therefore needs
  // no escaping.
  const std::u16string statement = text::Format(u"UPDATE au_profiles SET %s = ? WHERE id = ?", column.name);
  DebugPrint(u"[%s] SQLQuery \"%s\"", column.operation, statement);
  if (!config_mutex_.Lock()) {
    DebugPrint(column.no_lock);
    // Nothing has been written at this point and there is no lock to release.
    return HRESULT_FROM_WIN32(ERROR_TIMEOUT);
  }
  LONG affected = 0;
  // Turns an exception into a code, so that the mutex is still released below when the statement
  // fails.
  const HRESULT result = com::Guard([&] {
    ado::NewCommand(database_.GetConnection(), statement)->Execute({value, com::Variant(kModuleId)}, &affected);
    return affected > 0 ? S_OK : S_FALSE;
  });
  if (SUCCEEDED(result)) {
    DebugPrint(u"[%s] Records affected by query: %d", column.operation, affected);
  } else {
    DebugPrint(u"[%s] COM Exception %s [%s (0x%X)]", column.operation, column.failing, sys::ErrorText(result), result);
  }
  if (config_mutex_.Release()) DebugPrint(u"[%s] Config mutex released", column.operation);
  return result;
}

}  // namespace scorvane
