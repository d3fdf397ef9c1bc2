/*
 * Runs three threads that sleep until a timer signals their event: two delete old rows, one from
 * each triplet table, and the third starts a defragmentation. The deleting threads share their
 * code and differ in a constant form with the table and the texts. They keep one session and one
 * row cursor from pass to pass, while the third opens a session for each run. A single stop event
 * ends the waiting as well as a deletion under way. After a deleting pass its time is written to
 * the configuration database.
 */
#include "modules/greylisting/maintenance.h"

#include "modules/greylisting/log_time.h"
#include "platform/system/clock.h"
#include "platform/text/format.h"

namespace greylisting {

// The two passes differ in their table and in what they say.
struct PassForm {
  const char16_t* prefix;
  const char16_t* thread;
  TripletTable table;
  const char16_t* table_kind;
  const char16_t* entries;
  const char16_t* column;  // of the table GREYLISTING, with the time of the last pass

  SessionTexts session;
  const char16_t* not_opened;
  const char16_t* deleting;
  const char16_t* empty;
  const char16_t* query;
  const char16_t* failed;
};

namespace {

constexpr PassForm kAuthPass = {
    .prefix = u"AMT",
    .thread = u"AuthMaintThread",
    .table = kPermTriplets,
    .table_kind = u"Permanent",
    .entries = u"Authorized",
    .column = u"LastAuthMaintenance",
    .session = {u"AMT: Cannot create Session, hr = [0x%X].", u"AMT: Cannot open Session, hr = [0x%X].",
                u"AMT: DataStore not found."},
    .not_opened = u"AMT: Failed to open Permanent Table.",
    .deleting = u"AMT: Deleting old authorized Entries...",
    .empty = u"AMT: No authorized entries to delete, table is empty.",
    .query = u"AMT: SELECT Query: [%s]",
    .failed = u"AMT: Failed to service AuthMaintThread()...",
};
constexpr PassForm kTempPass = {
    .prefix = u"TMT",
    .thread = u"TempMaintThread",
    .table = kTempTriplets,
    .table_kind = u"Temporary",
    .entries = u"Temporary",
    .column = u"LastTempMaintenance",
    .session = {u"TMT: Cannot create Session, hr = [0x%X]", u"TMT: Cannot open Session, hr = [0x%X]",
                u"TMT: DataStore not found"},
    .not_opened = u"TMT: Failed to open Temporary Table.",
    .deleting = u"TMT: Deleting old temporary entries...",
    .empty = u"TMT: No temporary entries to delete, table is empty.",
    .query = u"TMT: Select Query: [%s]",
    .failed = u"TMT: Failed to service TempMaintThread()",
};
constexpr SessionTexts kDefragmentationSession = {u"DDT: Cannot create Session, hr = [0x%X].",
                                                  u"DDT: Cannot open Session, hr = [0x%X].",
                                                  u"DDT: DataStore not found."};

constexpr char16_t kDashes[] = u"%s: --------------------------------------------------------------------------------";
// The first run of a job comes one minute after its start, whatever its period is.
constexpr DWORD kFirstRun = 60'000;  // milliseconds
constexpr ULONGLONG kHour = 3'600'000;
// The largest DWORD, since a timer takes its period as one: 1193 hours still fit, and 1194 hours,
// which are 4,298,400,000 milliseconds, are cut to this.
constexpr ULONGLONG kLongestPeriod = 0xFFFFFFFF;
constexpr ULONGLONG kMinutesOfADay = 1440;

constexpr DWORD kDeletionsAtOnce = 3;
constexpr DWORD kPause = 1;

}  // namespace

// A message waits while a row is deleted, and for long when the thread loses its processor just then. One that pauses
// often seldom does.
PassCounts DeleteOldRows(IJetRow& rows, ULONGLONG minutes, sys::Event& stop,
                         const std::function<void()>& tell_illegible) {
  const com::Bstr log_time(u"LogTime");
  PassCounts counts;
  DWORD pause = 0;
  // The wait does two things: with a pause of 0 it merely looks whether to stop, and after some
  // deletions it also gives way to others. It stands before the row is touched, so no further row
  // is deleted once the stop is seen. Any result but S_OK ends the loop, success codes included.
  for (HRESULT result = rows.SeekFirstRow(); result == S_OK && !sys::WaitFor(stop, pause); result = rows.NextRow()) {
    ++counts.visited;
    pause = 0;
    com::Variant text;
    // A row that cannot be read counts as visited and stays in the table.
    if (FAILED(rows.ReadRow(log_time.get(), &text))) continue;
    const auto time = ParseLogTime(text.Text());
    if (!time) tell_illegible();
    // Without a time there is no age to compare, so such a row goes on to the deletion. The limit
    // itself is old enough: with 4 days, which are 5760 minutes, a row of 5759 minutes stays and
    // one of 5760 goes.
    if (time && MinutesSince(*time) < minutes) continue;
    // Only deletions that succeeded are counted. The third, the sixth and so on set the pause for
    // the next turn of the loop; a failed one leaves the row and the count as they were.
    if (SUCCEEDED(rows.DeleteRow()) && ++counts.deleted % kDeletionsAtOnce == 0) pause = kPause;
  }
  return counts;
}

Maintenance::Maintenance(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& config,
                         const JetConnection& connection, std::string path, const MaintenancePeriods& periods)
    : log_(log), config_(config), connection_(connection), path_(std::move(path)) {
  try {
    StartJobs(periods);
  } catch (...) {
    // The destructor does not run when the constructor throws, so it cannot give this signal. The
    // members are destroyed nevertheless, with the threads among them.
    stop_.Set();  // for those that run already
    throw;
  }
}

void Maintenance::StartJobs(const MaintenancePeriods& periods) {
  // The lambdas copy `periods`, so the threads do not depend on the caller's object; the forms are
  // constants and can be held by reference. The products have 64 bits because the constants have:
  // 35 days give 50,400 minutes.
  Start(&auth_, periods.auth_hours * kHour, u"ulAuthMaintInterval, [%lu]", u"Permanent Table Maintenace Thread created",
        [=, this] { DeleteOldTriplets(kAuthPass, periods.auth_days * kMinutesOfADay, &auth_); });
  Start(&temp_, periods.temp_hours * kHour, u"ulTempMaintInterval, [%lu]", u"Temporary Table Maintenace Thread created",
        [=, this] { DeleteOldTriplets(kTempPass, periods.temp_days * kMinutesOfADay, &temp_); });
  Start(&defragmentation_, 24 * kHour, u"ulDefragInterval, [%lu]", u"Defragmentation Thread created",
        [this] { Defragment(&defragmentation_); });
}

Maintenance::~Maintenance() {
  // The signal has to come before the members go. They are destroyed in reverse order: first the
  // timers, whose callbacks point to the jobs, then the jobs, and the stop event after them.
  stop_.Set();
}

void Maintenance::Start(Job* job, ULONGLONG period, const char16_t* interval, const char16_t* name,
                        std::function<void()> run) {
  const DWORD milliseconds = DWORD(std::min(period, kLongestPeriod));
  // The callback just sets an event, so the timer may be added before the thread exists. Signals
  // that come during a long pass add up to one further pass, not to several.
  timers_.Add([job] { job->due.Set(); }, kFirstRun, milliseconds);
  job->thread.emplace(std::move(run), true);
  log_.WriteInfoF(interval, milliseconds);
  log_.WriteInfoF(name);
}

bool Maintenance::WaitUntilDue(Job* job) {
  // The answer is the place in the list: 1 is the job's own event, and 0 is the request to stop.
  return sys::WaitForAny({&stop_, &job->due}) == 1;
}

void Maintenance::DeleteOldTriplets(const PassForm& form, ULONGLONG most_minutes, Job* job) {
  log_.WriteInfoF(kDashes, form.prefix);
  log_.WriteInfoF(u"%s: %s() >>", form.prefix, form.thread);
  try {
    // The session is opened once for the life of the thread. A failure here, or an exception from
    // a pass, leaves the loop for good, and the thread ends with a line in the log. The rows are
    // declared after the session and so are released before it.
    JetSession session(connection_, path_, form.session);
    if (!session.Attach()) throw StoreFailure{form.session.not_attached};
    const com::Ptr<IJetRow> rows = session.OpenTable(form.table, form.not_opened);
    log_.WriteInfoF(u"%s: %s Table opened successfully.", form.prefix, form.table_kind);
    log_.WriteInfoF(u"%s: %s() initialised successfully", form.prefix, form.thread);
    while (WaitUntilDue(job)) {
      log_.WriteInfoF(u"%s: %s() Triggered...", form.prefix, form.thread);
      Pass(form, most_minutes, *rows);
      StoreLastRun(form);
    }
    log_.WriteInfoF(u"%s: Received request to terminate %s().", form.prefix, form.thread);
  } catch (const StoreFailure& failure) {
    log_.WriteErrorF(u"%s", failure.text);
  } catch (...) {
    log_.WriteErrorF(form.failed);
  }
  log_.WriteInfoF(u"%s: %s() <<", form.prefix, form.thread);
}

void Maintenance::Pass(const PassForm& form, ULONGLONG most_minutes, IJetRow& rows) {
  // This looks only whether there is a first row; DeleteOldRows goes to it again by itself.
  if (FAILED(rows.SeekFirstRow())) return log_.WriteInfoF(form.empty);
  log_.WriteInfoF(form.deleting);
  const PassCounts counts = DeleteOldRows(rows, most_minutes, stop_, [&] {
    log_.WriteWarningF(u"%s: %s(), Failed to compute interval", form.prefix, form.thread);
  });
  // With 9 rows visited and 3 deleted the log says 10 before, 7 after and 30 percent. The 1 also
  // keeps the divisor from being 0. The product is taken in 64 bits, as in 32 it would overflow
  // above 42,949,672 deletions.
  const DWORD before = counts.visited + 1;  // the end of the table counts too
  log_.WriteInfoF(u"%s: Percentage Reduction in entries: [%u]%%", form.prefix, counts.deleted * 100ULL / before);
  log_.WriteInfoF(u"%s: Number of deleted entries: [%lu]", form.prefix, counts.deleted);
  log_.WriteInfoF(u"%s: Approximate number of %s entries (before deletion): [%lu]", form.prefix, form.entries, before);
  log_.WriteInfoF(u"%s: Approximate number of %s entries (after deletion): [%lu]", form.prefix, form.entries,
                  before - counts.deleted);
}

void Maintenance::StoreLastRun(const PassForm& form) const {
  const std::u16string query = u"SELECT * FROM GREYLISTING";
  log_.WriteInfoF(u"%s: Update %s field.", form.prefix, form.column);
  log_.WriteInfoF(form.query, query);
  // This is local time, unlike the times in the rows, which are UTC.
  const text::DateTime now = sys::LocalTime();
  try {
    const com::Ptr<_Recordset> records = config_.Query(query);
    // Without a row in GREYLISTING nothing is written, and that is not reported as a failure.
    if (records->RecordCount() > 0) {
      records->Field(form.column).SetValue(com::Variant(text::FormatDate(now) + u" " + text::FormatTime(now)));
      records->Update();
    }
  } catch (...) {  // the next pass will try again
    log_.WriteWarningF(u"%s: Failed to update %s field.", form.prefix, form.column);
  }
  log_.WriteInfoF(u"%s: %s() Serviced...", form.prefix, form.thread);
}

// The pass belongs to the file, which others keep open.
void Maintenance::Defragment(Job* job) {
  log_.WriteInfoF(kDashes, u"DDT");
  log_.WriteInfoF(u"DDT: dbDefragThread() >>");
  log_.WriteInfoF(u"DDT: dbDefragThread() initialised successfully");
  while (WaitUntilDue(job)) {
    log_.WriteInfoF(u"DDT: dbDefragThread() Triggered...");
    try {
      // A failure costs this run alone: it is caught inside the loop, and the next run tries again
      // with a new session.
      JetSession session(connection_, path_, kDefragmentationSession);
      if (!session.Attach()) throw StoreFailure{kDefragmentationSession.not_attached};
      if (SUCCEEDED(session->DefragmentStart())) log_.WriteInfoF(u"DDT: Defragmentation started.");
    } catch (const StoreFailure& failure) {
      log_.WriteErrorF(u"%s", failure.text);
    } catch (...) {
      log_.WriteErrorF(u"DDT: Failed to service dbDefragThread()");
    }
    log_.WriteInfoF(u"DDT: dbDefragThread() Serviced...");
  }
}

}  // namespace greylisting
