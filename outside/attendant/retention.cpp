/*
 * Deletes old rows from the mail log's tables and old report files from the temporary folder. Each
 * call of AfterTransfer clears the report files, but goes on to the tables only until a removal
 * has gone through that day, which done_on_ remembers. The first day to keep comes from the
 * configuration, and a Database, opened anew for each removal, deletes up to it in steps of a day.
 */
#include "outside/attendant/retention.h"

#include <cmath>

#include "datalog/datalog.h"
#include "datalog/refused_names.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "reports/reports.h"

namespace attendant {
namespace {

using namespace std::chrono;

// File times count in units of 100 nanoseconds, ten million to the second.
constexpr ULONGLONG kTicksOfDay = 86'400ull * 10'000'000;
constexpr LONG kMostMonths = 1200;  // no record is older

struct Table {
  const char16_t* name;
  const char16_t* attachments = nullptr;  // whose rows have no date, only the id of their mail
};
constexpr Table kTables[] = {
    {u"log_in", u"log_in_att"}, {u"log_out", u"log_out_att"}, {u"log_as"}, {u"log_as_neutral"}};

// Nothing while retention is off.
std::optional<local_days> FirstKeptDay(local_days today) {
  const com::Ptr<_Recordset> row = ado::OpenConfiguration()->Execute(u"SELECT * FROM datalogdb WHERE id = 1");
  const LONG period = row->Field(u"retentionperiod").Number(0);
  if (row->Field(u"enableretention").Number(0) != 1 || period < 1) return std::nullopt;
  // Going back by months keeps the day's number, which the earlier month may lack: 31 March less
  // one month is 31 February, so the last day of February is taken.
  const year_month_day date = year_month_day(today) - months(std::min(period, kMostMonths));
  return date.ok() ? local_days(date) : local_days(date.year() / date.month() / last);
}

class Database {
 public:
  Database() {
    HRESULT created = S_OK;
    acquire_ = com::Create<IDatalogAcquire>(CLSID_DatalogAcquire, &created);
    com::Check(created);
    com::CheckDescribed(acquire_->Initialize(SettingsFile().c_str(), 1, 1));
    LONG is_server = 0;
    com::CheckDescribed(acquire_->get_IsBackendSQLServer(&is_server));
    // An OLE date counts from 30 December 1899, so 1 January 1900 is 2 there and 0 on the server.
    // Every date put into a statement has to have this shift taken off.
    shift_ = is_server ? 2 : 0;
  }

  std::optional<text::OleDate> OldestBefore(const Table& table, text::OleDate day) const {
    const com::Ptr<_Recordset> row =
        Query(text::Format(u"SELECT TOP 1 [date] FROM %s WHERE [date] < %f ORDER BY [date]", table.name, day - shift_));
    return row ? std::optional(row->Field(u"date").Value().As(VT_DATE).date) : std::nullopt;
  }

  // The attachments go first, for only their mail can tell their age. Two servers may have given the same id.
  void DeleteBefore(const Table& table, text::OleDate day) const {
    // A mail's id can stand in rows of different dates. Its attachments stay as long as one of
    // these rows is on or after the day.
    if (table.attachments) {
      Query(
          text::Format(u"DELETE FROM %s WHERE [id] IN (SELECT [id] FROM %s WHERE [date] < %f) AND NOT EXISTS "
                       u"(SELECT 1 FROM %s AS kept WHERE kept.[id] = %s.[id] AND kept.[date] >= %f)",
                       table.attachments, table.name, day - shift_, table.name, table.attachments, day - shift_));
    }
    Query(text::Format(u"DELETE FROM %s WHERE [date] < %f", table.name, day - shift_));
  }

 private:
  com::Ptr<_Recordset> Query(const std::u16string& statement) const {
    com::Variant rows;
    com::CheckDescribed(acquire_->Query(statement.c_str(), &rows));
    return rows.Object<_Recordset>();
  }

  com::Ptr<IDatalogAcquire> acquire_;
  double shift_ = 0;  // a server counts its days from 1900
};

}  // namespace

void Retention::AfterTransfer() {
  RemoveReportData();
  const local_days today = floor<days>(LocalNow());
  if (done_on_ == today) return;
  try {
    if (const std::optional<local_days> first_kept = FirstKeptDay(today)) {
      RemoveBefore(*first_kept);
      // Stays unset while retention is off, so each later call reads the settings again and
      // notices when it is switched on.
      done_on_ = today;
    }
    trouble_.End();
  } catch (...) {
    // An error while the service stops is passed over without a word.
    if (!is_stopping_()) trouble_.Error("Old records cannot be removed: " + CurrentReason());
  }
}

// What failed reports have left, after a day.
void Retention::RemoveReportData() {
  const std::string folder = sys::JoinPath(sys::InstallationFolder(), reports::kTemporaryFolder);
  for (const sys::FoundFile& file : sys::FindFiles(folder, "*.xml").value_or(std::vector<sys::FoundFile>())) {
    if (file.written + kTicksOfDay < sys::Now()) sys::DeleteFile(sys::JoinPath(folder, file.name));
  }
}

// A day's rows at a time, so that no statement keeps others waiting for long.
void Retention::RemoveBefore(local_days first_kept) const {
  const Database database;
  const text::OleDate limit = ToOleDate(first_kept);
  for (const Table& table : kTables) {
    for (text::OleDate end = 0; end < limit;) {
      if (is_stopping_()) return;
      const std::optional<text::OleDate> oldest = database.OldestBefore(table, limit);
      if (!oldest) break;
      // The step ends at the midnight after the oldest row, so empty days cost no statement: an
      // oldest date of 45000.6 gives an end of 45001. Taking the larger of that day and the last
      // end moves the loop on by a day even if a row has outlived its deletion, and the limit
      // keeps it from reaching rows to be kept.
      end = std::min(std::max(std::floor(*oldest), end) + 1, limit);
      database.DeleteBefore(table, end);
    }
  }
  // Reached only when no table has been left early because of a stop.
  datalog::ForgetRefusedNames(limit);
  log_.Info("The records from before %S have been removed.", text::FormatDate(text::FromOleDate(limit)));
}

}  // namespace attendant
