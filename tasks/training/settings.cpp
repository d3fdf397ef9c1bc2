// The settings that both training tasks read.
#include "platform/ado/open_file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "tasks/training/commands.h"

namespace training {
namespace {

// Loads what the passes depend on: the database connection, the initial wait, and the schedule,
// token files and local domains that a refresh reads again. PollRefreshContext compares a counter
// in the registry with the one it last acted on, and calls RefreshContext when they differ.
// OpenConfiguration has to come before that, since the refresh queries run on its connection.
constexpr LONGLONG kShortestInterval = 3'600'000;
// One less than kInfinite, so that a huge setting is still a wait that ends.
constexpr LONGLONG kLongestWait = sys::kInfinite - 1;

}  // namespace

void CPFCommands::OpenConfiguration() {
  const std::u16string path =
      text::FromUtf8(sys::JoinPath(text::ToUtf8(host_.application_folder), sys::kConfigDatabase));
  log_.Info("Init: connection string[%S]", path);
  connection_ = ado::NewConnection();
  // Attempt logs the error and turns it into a code, which Check raises again so that the start
  // fails.
  com::Check(
      Attempt(log_, "Init: failed to open connection[0x%X, %s]", [&] { connection_->Open(ado::FileSource(path)); }));
}

void CPFCommands::ReadInitialWait() {
  const std::u16string path = host_.registry_root + u"\\Config";
  sys::RegKey config;
  // Without the key the default wait stays, and ReadConfigKey is not called either.
  if (const DWORD error = config.Open(sys::RegRoot::kLocalMachine, path)) {
    return log_.Info("Init: failed to open registry key[%S][%ld], defaulting to initial wait interval of [%ld]", path,
                     error, initial_wait_);
  }
  if (const std::optional<DWORD> seconds = config.Number(u"pfinitialwait")) {
    // Multiplied in 64 bits and then capped: 5,000,000 seconds are 5,000,000,000 milliseconds,
    // more than a DWORD holds.
    initial_wait_ = DWORD(std::min(LONGLONG(*seconds) * 1000, kLongestWait));
  }
  log_.Info("Init: initial wait interval[%lu]", initial_wait_);
  ReadConfigKey(config);
}

void CPFCommands::PollRefreshContext(bool logs_change) {
  const std::u16string path = host_.registry_root + relayproxy::kRefreshKey;
  sys::RegKey key;
  if (const DWORD error = key.Open(sys::RegRoot::kLocalMachine, path)) {
    return log_.Warning("PollRefreshContext: failed to open[%S] regkey[%ld]", path, error);
  }
  DWORD counter = 0, type = 0, size = sizeof counter;
  if (const DWORD error = key.Query(relayproxy::kRefreshCounter, &type, &counter, &size)) {
    return log_.Warning("PollRefreshContext: failed to query value[%ld]", error);
  }
  // last_refresh_ starts as 0xFFFFFFFF, so the first poll loads the settings unless the counter
  // has just that value.
  if (counter == last_refresh_) return;
  if (logs_change) log_.Info("PollRefreshContext: refresh is needed[%ld][%ld]", counter, last_refresh_);
  const HRESULT result = RefreshContext();
  if (FAILED(result)) return log_.Warning("PollRefreshContext: RefreshContext failed[0x%X]", result);
  // Set only after success, so a refresh that failed is tried again at the next poll. It takes the
  // counter read before the refresh, so a change made meanwhile is noticed too.
  last_refresh_ = counter;
}

HRESULT CPFCommands::RefreshContext() {
  log_.Info("RefreshContext: >>");
  com::Ptr<_Recordset> row;
  const HRESULT queried = Attempt(log_, "RefreshContext: failed to execute query[0x%X, %s]",
                                  [&] { row = connection_->Execute(road_.settings_query); });
  if (SUCCEEDED(queried)) {
    ReadSchedule(*row);
    ReadRoadSettings(*row);
    // This failure is held back until the local domains have been read, so that one bad table does
    // not keep the other settings old.
    const HRESULT has_files = ReadTokenFiles();
    log_.Info("RefreshContext: settings - interval[%lu], enabled[%ld], spamtokfile[%S], hamtokfile[%S]", interval_,
              enabled_, spam_.file, ham_.file);
    if (const HRESULT result = ReadLocalDomains(); FAILED(result)) return result;
    if (FAILED(has_files)) return has_files;
  }
  log_.Info("RefreshContext: <<");
  return queried;
}

// Begins with two hours and no timed passes, so a missing row or an unreadable field does not
// leave the earlier schedule in force. Such a failure is logged but does not make RefreshContext
// fail.
void CPFCommands::ReadSchedule(_Recordset& row) {
  interval_ = kUsualInterval;
  enabled_ = false;
  if (row.Eof()) return log_.Info(road_.no_settings_line, 1, interval_);

  log_.Info("RefreshContext: retrieving timeout value...");
  Attempt(log_, "RefreshContext: failed to retrieve timeout value[0x%X, %s]", [&] {
    // Minutes, again multiplied in 64 bits. 180 gives 10,800,000, while -5 gives -300,000 and is
    // raised to one hour by the clamp below.
    const LONGLONG wanted = LONGLONG(row.Field(u"timeout").Number()) * 60'000;
    if (wanted < kShortestInterval) {
      log_.Info("RefreshContext: interval is less than minimum allowed[%I64d], defaulting to minimum[%I64d]", wanted,
                kShortestInterval);
    }
    interval_ = DWORD(std::clamp(wanted, kShortestInterval, kLongestWait));
  });

  log_.Info("RefreshContext: retrieving enabled value...");
  bool is_on = false;
  Attempt(log_, "RefreshContext: failed to retrieve enabled value[0x%X, %s]",
          [&] { is_on = row.Field(u"enabled").Number() != 0; });
  // Timed passes need both fields: enabled must not be zero, and select_pf must be the value of
  // this road. If either cannot be read, enabled_ stays false.
  Attempt(log_, "RefreshContext: failed to retrieve select_pf value[0x%X, %s]",
          [&] { enabled_ = is_on && row.Field(u"select_pf").Number() == road_.select_pf; });
}

// After a failure the known ones stay.
HRESULT CPFCommands::ReadTokenFiles() {
  return Attempt(log_, "RefreshContext: failed to retrieve spam/ham token filepaths[0x%X, %s]", [&] {
    const com::Ptr<_Recordset> row = connection_->Execute(u"select * from antispam2_spamfilter");
    spam_.file = row->Field(u"spam_tok_file").Text();
    ham_.file = row->Field(u"ham_tok_file").Text();
  });
}

// After a failure the known ones stay, or local recipients would be listed as newsletters.
HRESULT CPFCommands::ReadLocalDomains() {
  log_.Info("RefreshContext: loading local domains...");
  return Attempt(log_, "RefreshContext: failed to retrieve local domains[0x%X, %s]", [&] {
    // The query runs before Read is entered, so one that raises leaves the known domains
    // untouched.
    local_domains_.Read(connection_->Execute(u"select entry from domain_list"));
    log_.Info("RefreshContext: local domains loaded[%ld]", local_domains_.size());
  });
}

}  // namespace training
