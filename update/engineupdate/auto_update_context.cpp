/*
 * Asks for an update at once if the profile is enabled, and again each time its interval has
 * passed, until the stop event is set. Start must come before Run, because it creates the updater
 * that Run and Tick use without checking. Time is counted in ticks and not read from a clock, and
 * the count stands still while an update is running.
 */
#include "update/engineupdate/auto_update_context.h"

#include "modules/framework/guard.h"
#include "modules/framework/text.h"
#include "platform/ado/open_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace engineupdate {
namespace {

// Must be a multiple of kSecondsPerTick, as the count moves in such steps; at 2 seconds a report
// is due every 60 ticks.
constexpr LONG kSecondsPerReport = 120;

}  // namespace

AutoUpdateContext::AutoUpdateContext() {
  log().WriteInfoF(u"**** Quillon Scorvane Updater ********************");
  log().WriteInfoF(u"Initialization of update module underway");
}

AutoUpdateContext::~AutoUpdateContext() {
  log().WriteInfoF(u"Unloading AutoUpdate context");
}

void AutoUpdateContext::Start(DWORD tick) {
  tick_ = tick;
  log().WriteInfoF(u"Initializing db configuration ...");
  // The connection is opened first, so if that throws there is no updater.
  updater_.emplace(module_, OpenDbConnection(), tick);
}

com::Ptr<_Connection> AutoUpdateContext::OpenDbConnection() const {
  const std::string path = sys::JoinPath(module_.GetModuleFolder(), sys::kConfigDatabase);
  const std::u16string source = ado::FileSource(text::FromUtf8(path));
  framework::DebugPrint(u"[OrvelQlDbConfig::OpenDbConnection] Connection string for db: %s", source);
  const com::Ptr<_Connection> connection = ado::NewConnection();
  framework::Guard(FailureLog(), u"OrvelQlDbConfig::OpenDbConnection", [&] { connection->Open(source); });
  return connection;
}

void AutoUpdateContext::Run(sys::Event& stop) {
  if (updater_->profile().enabled) {
    log().WriteInfoF(u"Executing initial check & download");
    StartDownload();
  } else {
    log().WriteInfoF(u"Initial update check&download skipped [not enabled]");
  }
  while (!sys::WaitFor(stop, tick_)) Tick();
  log().WriteInfoF(u"Stop event triggered ...");
  log().WriteInfoF(u"Unloading Autoupdate context ...");
}

void AutoUpdateContext::Tick() {
  const scorvane::ProfileRow profile = updater_->profile();
  // The interval is in minutes.
  const LONGLONG interval = profile.interval * 60LL;
  if (elapsed_seconds_ > 0 && elapsed_seconds_ % kSecondsPerReport == 0) {
    if (profile.enabled) {
      log().WriteInfoF(u"Time Elapsed since last update check: %I64d s", elapsed_seconds_);
      log().WriteInfoF(u"Next update check in: %I64d s", interval - elapsed_seconds_);
    } else {
      log().WriteInfoF(u"Enabled: %s", u"no");
    }
  }
  if (updater_->is_updating()) return log().WriteInfoF(u"Update is underway ... skipping check");
  // Adds 2 seconds however long the wait really was. With an interval of 1 the 30th tick reaches
  // 60 and asks for an update; at 100 ms a tick that takes about 3 seconds.
  elapsed_seconds_ += kSecondsPerTick;
  // The count goes on while the profile is disabled, so enabling it after a full interval starts
  // an update on the next idle tick.
  if (elapsed_seconds_ < interval || !profile.enabled) return;
  elapsed_seconds_ = 0;
  StartDownload();
}

// Returns without waiting for the update, so the closing log line marks the end of the request and
// not of the download.
void AutoUpdateContext::StartDownload() {
  log().WriteInfoF(u">> Starting Download ...");
  updater_->Trigger();
  log().WriteInfoF(u"Update thread triggered");
  log().WriteInfoF(u"<< Starting Download ...");
}

}  // namespace engineupdate
