/*
 * Fetches and tries out scoring rules on a thread of its own. The constructor reads the settings,
 * prepares folder and engine, and starts the thread last. The loop sleeps until a stop, a trigger
 * or the end of a tick, and reloads the settings when the refresh counter has moved. A trigger
 * then runs an update: download, trial load in the task's own engine, context file, event for the
 * module, and at the end perhaps a mail. Destroying the object requests the stop and waits for the
 * thread.
 */
#include "update/engineupdate/update_thread.h"

#include "modules/framework/guard.h"
#include "modules/framework/reg_config.h"
#include "modules/scorvane/shared/sdk.h"
#include "modules/scorvane/shared/update_context.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/system/clock.h"
#include "platform/system/folders.h"
#include "platform/system/path.h"
#include "update/engineupdate/engineupdate.h"
#include "update/engineupdate/failure_log.h"

namespace engineupdate {
namespace {

using framework::Guard;
using scorvane::CreateSharedEvent;

constexpr char16_t kKillEvent[] = u"Global\\Orvel_ScorvaneUpdateThreadKill";
constexpr char kLockFile[] = "spamscore/engupd.lock";
constexpr char16_t kStars[] = u"***************************************************";

LONG ReadRefreshCounter() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, framework::OrvelRegConfig().base_path() + relayproxy::kRefreshKey);
  // A missing value counts as -1, so a counter that appears later is noticed as a change.
  return LONG(key.Number(relayproxy::kRefreshCounter).value_or(DWORD(-1)));
}

}  // namespace

// The refresh counter is read before the settings. A refresh that falls in between is then seen by
// the loop and loaded again, where the other order could miss it.
UpdateThread::UpdateThread(framework::CModuleObject& module, com::Ptr<_Connection> connection, DWORD tick)
    : log_(module.logger()),
      tick_(tick),
      refresh_counter_(ReadRefreshCounter()),
      database_(log_, std::move(connection)),
      profile_(database_),
      messenger_(module, database_),
      trigger_event_(CreateSharedEvent(kTriggerEvent)),
      kill_event_(CreateSharedEvent(kKillEvent)),
      running_event_(CreateSharedEvent(kRunningEvent, true)),
      update_event_(scorvane::CreateUpdateEvent()) {
  database_.Refresh();
  profile_.Refresh();
  // The folder has to be there before the engine in the next line gets it as its data path.
  sys::MakeLastingFolders(profile().local_path);
  context_.emplace(database_, profile().local_path).Init();
  profile_.SetCurrentVersion(scorvane::RuleVersion(&context_->engine(), scorvane::kMainRuleFile));
  // Last, since Run uses everything set up above, and a throw before this line leaves no thread
  // behind.
  thread_.emplace([this] { Run(); });
}

UpdateThread::~UpdateThread() {
  log_.WriteInfoF(u"[TerminateDownloadThread] Sending kill notice to download thread ...");
  // The loop waits for this event and the download is given it too, so the stop also ends a fetch
  // that is under way.
  kill_requested_.Set();
  log_.WriteInfoF(u"[TerminateDownloadThread] waiting for thread to die ...");
  // The thread has to be gone before the members that it uses are destroyed.
  thread_.reset();
  log_.WriteInfoF(u"[TerminateDownloadThread] ... successfully ");
}

void UpdateThread::Run() {
  log_.WriteInfoF(u"Update thread initialized (thread id: %d)", gettid());
  log_.WriteInfoF(u"[UpdateThread] Starting update thread ...");
  // The event is known by name across processes, so it is put into a known state before the first
  // wait.
  SetUpdateRunning(false);
  for (;;) {
    // The index tells what happened: 0 or 1 is a stop, 2 the trigger, and no value means that
    // tick_ milliseconds went by.
    const std::optional<size_t> woken =
        sys::WaitForAny({&kill_requested_, kill_event_.get(), trigger_event_.get()}, tick_);
    const bool is_triggered = woken == 2u;
    if (woken && !is_triggered) break;
    // Before an update too: with short intervals the thread is never idle.
    Guard(log_, u"ReloadConfigIfChanged", [&] { ReloadConfigIfChanged(); });
    // A plain tick serves the settings check alone.
    if (!is_triggered) continue;
    SetUpdateRunning(true);
    // Guard keeps an exception from ending the thread, so the running event is reset below after a
    // failed update too.
    if (FAILED(Guard(FailureLog(), u"UpdateThread", [&] { Update(); })))
      log_.WriteWarningF(u"General exception caught  ");
    SetUpdateRunning(false);
  }
  log_.WriteInfoF(u"[UpdateThread] Ending update thread ...");
}

void UpdateThread::ReloadConfigIfChanged() {
  const LONG counter = ReadRefreshCounter();
  // The new counter is stored before the work, so a reload that fails for a lasting reason is not
  // repeated at each tick. After a database failure the old one returns: going from 4 to 5 it is 4
  // again, and the next tick sees a change once more.
  const LONG before = std::exchange(refresh_counter_, counter);
  if (counter == before) return;
  log_.WriteInfoF(kStars);
  log_.WriteInfoF(u"Configuration changed (%d / %d) ... ", counter, before);
  const HRESULT result = Guard(FailureLog(), u"ReloadConfigIfChanged", [&] {
    // First, because the engine's options, the profile and the threshold are all read through this
    // object.
    database_.Refresh();
    context_->ReloadConfig();
    profile_.Refresh();
    log_.WriteInfoF(u"AutoUpdating State: %s", profile().enabled ? u"Enabled" : u"Disabled");
    messenger_.ReadConsecutiveFailureCount();
    log_.WriteInfoF(u"Configuration reloading complete ... ");
  });
  if (FAILED(result)) log_.WriteErrorF(u"General exception caught while reloading config ... ");
  if (framework::IsDatabaseFailure(result)) refresh_counter_ = before;  // a lock passes: again at the next tick
  log_.WriteInfoF(kStars);
}

void UpdateThread::SetUpdateRunning(bool is_running) {
  // The event changes before the line is logged, so whoever has seen the line finds the event in
  // that state.
  is_running ? running_event_->Set() : running_event_->Reset();
  log_.WriteInfoF(u">> SetUpdateRunning (%s)", is_running ? u"true" : u"false");
}

void UpdateThread::Update() {
  const std::string lock_path = sys::JoinPath(framework::CModuleObject::GetModuleFolder(), kLockFile);
  log_.WriteInfoF(u"D/L Lock file in use: %S", lock_path);
  sys::MakeLastingFolders(sys::FolderOf(lock_path));
  sys::File lock;
  // Holding the file open unshared is the lock. Whoever finds it taken gives up this update
  // without a mail or an entry in the profile.
  if (!lock.Open(
          lock_path,
          {.disposition = sys::Disposition::kCreateAlways, .write = true, .share = false, .mode = sys::kGroupFile})) {
    return FailureLog().WriteErrorF(u"Cannot lock download process");
  }
  log_.WriteInfoF(u"---- begining update and download ----");
  // A copy, so the whole update works with one folder and one set of mail settings.
  const scorvane::ProfileRow row = profile();
  const int result = DownloadRules(row.local_path);
  // A download that was broken off by a stop must not count as a failure, so its result is
  // ignored.
  if (!IsKilled()) {
    const Outcome outcome = ProcessDownloadResult(result, row.local_path);
    // A failed download has been recorded in ProcessDownloadResult already; this is for rules that
    // arrived but could not be used or handed over.
    if (outcome == Outcome::kFailedUpdate) profile_.SetLastAttemptResult(scorvane::kRulesNotLoaded);
    sys::WaitFor(kill_requested_, tick_ / 2);  // lets the module take the rules before it meets the mail
    messenger_.Tell(outcome, row);
    // The answer shows that the server can be reached again. If the rules in the folder failed to
    // load, the outcome differs and the entry stays.
    if (result == scoring::kUpToDate && outcome == Outcome::kNothingToTell) profile_.ForgetFailedDownload();
  }
  log_.WriteInfoF(u"Closing d/l lock file");
  lock.Close();
  log_.WriteInfoF(u"---- ending update and download ----");
}

int UpdateThread::DownloadRules(const std::string& folder) {
  log_.WriteInfoF(u"Setting last download attempt value in config");
  // Written before the fetch, so an attempt that fails or is stopped is recorded too.
  profile_.SetLastDownloadAttempt(text::ToFileTime(sys::LocalTime()).value());
  log_.WriteInfoF(u"Lock obtained, checking for updates ...");
  sys::MakeLastingFolders(folder);
  return context_->engine().retrieveRules(folder, &kill_requested_);
}

bool UpdateThread::IsKilled() {
  // Waits for up to half a tick, 500 ms with a tick of 1000, so a stop that comes just after the
  // download still counts.
  const std::optional<size_t> reason = sys::WaitForAny({kill_event_.get(), &kill_requested_}, tick_ / 2);
  if (!reason) return false;
  log_.WriteInfoF(u"[UpdateThread] Kill switch triggered (%d)", *reason + 1);
  // The shared kill event resets itself when a wait takes it. Setting this one makes the next wait
  // in Run end the loop.
  kill_requested_.Set();
  return true;
}

Outcome UpdateThread::ProcessDownloadResult(int result, const std::string& folder) {
  switch (result) {
    case scoring::kSuccess:
      log_.WriteInfoF(u"Updates downloaded! Building data files ...");
      // The trial: rules that the task's own engine refuses are never announced to the module.
      if (const int status = context_->engine().reloadRules(folder)) return FailedReload(status);
      return HandOver(folder);
    case scoring::kUpToDate:
      log_.WriteInfoF(u"Rules up to date");
      return FinishEarlierUpdate(folder);
    // The rules did arrive, so this counts as a failed update and not as a failed download.
    case scoring::kBadRules:
      return FailedReload(result);
    case scoring::kNetworkError:
      log_.WriteErrorF(u"Updating failed due to a network error (no error info available)");
      break;
    case scoring::kNotRetrieved:
      log_.WriteErrorF(u"Rules could not be retrieved (winsock err: %d, win err: %d)", 0, sys::LastError());
      break;
    default:
      log_.WriteWarningF(u"Something is not right with rule retrieval (%d)", result);
      // An unknown result gives neither a mail nor an entry in the profile.
      return Outcome::kNothingToTell;
  }
  // Reached from the two cases that break, network error and not retrieved.
  profile_.SetLastAttemptResult(scorvane::kDownloadFailed);
  return Outcome::kFailedDownload;
}

// A stop, a killed process or a full disk may have come between fetching rules and telling the module of them. The
// server has nothing newer then, and they would lie there for good.
Outcome UpdateThread::FinishEarlierUpdate(const std::string& folder) {
  Scorvane& engine = context_->engine();
  if (const int status = engine.reloadRules(folder)) return FailedReload(status);
  // The context file names the versions last offered. If they equal those just loaded, the module
  // has been told.
  if (scorvane::ReadUpdateContextFile(folder) == scorvane::VersionsOf(engine)) return Outcome::kNothingToTell;
  // A late success is not worth a mail, but a second failure is reported.
  return HandOver(folder) == Outcome::kSuccess ? Outcome::kNothingToTell : Outcome::kFailedUpdate;
}

Outcome UpdateThread::HandOver(const std::string& folder) {
  log_.WriteInfoF(u"Update complete.  Creating context file ...");
  // The file comes before the event, so that the module finds it when the event wakes it.
  if (!scorvane::CreateUpdateContextFile(folder, context_->engine())) {
    // Saved at once, since FailureLog reads the registry and may change the last error.
    const DWORD error = sys::LastError();
    FailureLog().WriteErrorF(u"Failed to create update context file in %S: %s", folder, sys::ErrorText(error));
    return Outcome::kFailedUpdate;
  }
  scorvane::DumpRuleFileVersion(log_, &context_->engine());
  log_.WriteInfoF(u"Update complete.  Nudging MTA filter ...");
  update_event_->Set();
  log_.WriteInfoF(u"Nudge successful");
  return Outcome::kSuccess;
}

// Only logs and names the outcome; the entry in the profile is left to Update.
Outcome UpdateThread::FailedReload(int status) const {
  log_.WriteErrorF(u"Update reloading failed (error: %d) ... ", status);
  return Outcome::kFailedUpdate;
}

}  // namespace engineupdate
