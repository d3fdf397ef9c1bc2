/*
 * Keeps a Scorvane engine ready and replaces it when new rules arrive. The constructor starts a
 * thread that builds the first engine, signals init_complete_ and then waits for updates to merge
 * into the shared folder of rules. A new engine is initialized completely before Install swaps it
 * in, so engine() gives out the former or the new one, or null before the first success. The lock
 * of TheContexts covers work on the folder and is held for long; engine_lock_ covers only the
 * pointer.
 */
#include "modules/scorvane/engine_context.h"

#include <set>

#include "modules/framework/guard.h"
#include "modules/framework/module_object.h"
#include "modules/scorvane/merge.h"
#include "modules/scorvane/shared/sdk.h"
#include "modules/scorvane/shared/sdk_settings.h"
#include "modules/scorvane/shared/update_context.h"
#include "platform/system/clock.h"
#include "platform/system/path.h"

namespace scorvane {
namespace {

using framework::Guard;

constexpr DWORD kLongestWait = 10'000;
constexpr DWORD kPauseBeforeRetry = 1000;  // when the database was locked at the start

// The contexts of a process share the folder of rules. A signal of the update event wakes only one of them, which then
// reloads them all.
struct Contexts {
  std::mutex lock;  // guards the folder too
  std::set<ScorvaneContext*> all;
};

Contexts& TheContexts() {
  static Contexts contexts;
  return contexts;
}

// Whole seconds, rounded down: 2999 milliseconds give 2.
DWORD SecondsSince(DWORD start) {
  return (sys::TickCount() - start) / 1000;
}

}  // namespace

ScorvaneContext::ScorvaneContext(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& database)
    : log_(log),
      database_(database),
      data_path_(sys::JoinPath(framework::CModuleObject::GetModuleFolder(), "spamscore/core")),
      profile_(database),
      update_event_(CreateUpdateEvent()) {
  // Started last, when the members that the thread uses exist. Only a database failure repeats the
  // start; after another failure the thread goes on to wait for updates, and a later one can still
  // bring an engine.
  thread_.emplace([this] {
    while (framework::IsDatabaseFailure(ScorvaneInitJob()) && !sys::WaitFor(stop_event_, kPauseBeforeRetry)) continue;
    ScorvaneUpdateJob();
  });
}

ScorvaneContext::~ScorvaneContext() {
  log_.WriteInfoF(u">> ScorvaneContext::~ctor()");
  stop_event_.Set();
  // The join comes before the lock is taken, because the thread may itself be waiting for that
  // lock. It also comes before the erase, because the thread enters this context into the set.
  thread_->Join();
  log_.WriteInfoF(u"Init&Update Thread exitted successfully...");
  const std::lock_guard hold(TheContexts().lock);
  TheContexts().all.erase(this);
  log_.WriteInfoF(u"<< ScorvaneContext::~ctor()");
}

// Can return null, after ten seconds or when the start has failed, so callers must check.
std::shared_ptr<Scorvane> ScorvaneContext::AwaitEngine() {
  if (auto ready = engine()) return ready;
  sys::WaitFor(init_complete_, kLongestWait);
  return engine();
}

void ScorvaneContext::RefreshConfig() {
  profile_.Refresh();
  const auto in_use = engine();
  // Without an engine there is nothing to adjust; one that is created later reads these options in
  // ApplySdkOptions.
  if (!in_use) return;
  log_.WriteInfoF(u"----- Config Reloading -----");
  log_.WriteInfoF(u">> LoadConfig");
  ApplyProxySettings(*in_use);
  ApplyDnsOverride(log_, database_, *in_use);
  in_use->reloadOptions();
  log_.WriteInfoF(u"<< LoadConfig ");
  DumpRuleFileVersion(log_, in_use.get());
  log_.WriteInfoF(u"----------------------------");
}

HRESULT ScorvaneContext::ScorvaneInitJob() {
  log_.WriteInfoF(u">> ScorvaneInitJob ");
  log_.WriteInfoF(u"Initializing Scorvane SDK (Async) ...");
  const HRESULT result = Guard(log_, u"ScorvaneInitJob", [&] {
    // Held during the whole start, so that no other context changes the folder while this engine
    // loads from it.
    const std::lock_guard hold(TheContexts().lock);
    // A repeated start enters the same pointer again, which a set ignores.
    TheContexts().all.insert(this);
    profile_.Refresh();
    Init();
    DumpEngineConf(log_, engine().get());
    // The signal for an update is lost when it comes while no module runs.
    if (engine() && OffersOtherRules(profile_.row().local_path, *engine())) MergeAndReload();
  });
  log_.WriteInfoF(u"Setting Initialization Complete Event to [Set]");
  // Set after a failure too, or AwaitEngine would wait its full time for nothing.
  init_complete_.Set();
  log_.WriteInfoF(u"<< ScorvaneInitJob ");
  return result;
}

// An update that was signalled before the stop is still loaded: the other contexts would not hear of it.
void ScorvaneContext::ScorvaneUpdateJob() {
  log_.WriteInfoF(u"Starting Update Loading thread ...");
  do {
    if (sys::WaitForAny({update_event_.get(), &stop_event_}) == 0)
      Guard(log_, u"ScorvaneUpdateJob", [&] { LoadUpdates(); });
  } while (!sys::WaitFor(stop_event_, 0));
  log_.WriteInfoF(u"[ScorvaneUpdateJob] Exit notification received");
}

void ScorvaneContext::Init() {
  log_.WriteInfoF(u">> Ctx::Init");
  const auto first = CreateEngine();
  ApplySdkOptions(*first);
  const DWORD start = sys::TickCount();
  // A true result means an error here; nothing is installed then, and engine() stays null.
  if (const int status = first->initialize(); CheckStatus(status)) {
    return log_.WriteErrorF(u"Failed to initialize Scorvane SDK engine. Error %d", status);
  }
  log_.WriteInfoF(u"Scorvane initialized in %d seconds", SecondsSince(start));
  profile_.SetCurrentVersion(RuleVersion(first.get(), kMainRuleFile));
  Install(first);
  log_.WriteInfoF(u"<< Ctx::Init");
}

void ScorvaneContext::LoadUpdates() {
  log_.WriteInfoF(u"[LoadUpdates] Update event triggered");
  const std::lock_guard hold(TheContexts().lock);
  MergeAndReload();
}

// The caller must hold the lock of TheContexts, for the folder and for the loop over all contexts.
void ScorvaneContext::MergeAndReload() {
  std::optional<Merge> merge(std::in_place, log_, data_path_);
  const Merge::Result merged = merge->MergeUpdates(profile_.row().local_path, engine().get());
  if (merged != Merge::kNothingToLoad) {
    const bool is_loaded = merged == Merge::kMerged && ReloadEngine();
    // The merged rules are kept only once this context has loaded them. The Merge object then ends
    // before the other contexts read the folder, and they reload only rules that have loaded here.
    if (is_loaded) merge->Keep();
    merge.reset();
    for (ScorvaneContext* other : TheContexts().all) {
      if (is_loaded && other != this) other->ReloadEngine();
    }
    Record(is_loaded);
  }
  DumpRuleFileVersion(log_, engine().get());
}

// When it fails, the engine in use stays.
bool ScorvaneContext::ReloadEngine() {
  bool is_loaded = false;
  Guard(log_, u"ReloadEngine", [&] {
    log_.WriteInfoF(u"[ReloadEngine] Updates merged in [%S], reloading ...", data_path_);
    const auto next = CreateEngine();
    log_.WriteInfoF(u"[ReloadEngine] Initialized new Scorvane instance [0x%X]", next.get());
    ApplySdkOptions(*next);
    const DWORD start = sys::TickCount();
    if (const int status = next->initialize(); CheckStatus(status)) {
      return log_.WriteErrorF(u"[ReloadEngine] Reloading rules failed [%d]", status);
    }
    log_.WriteInfoF(u"[ReloadEngine] Rules reloaded successfully in %d sec", SecondsSince(start));
    Install(next);
    // Set last, so an error or an exception on the way counts as not loaded.
    is_loaded = true;
  });
  return is_loaded;
}

// Called only when there was something to load. The version changes on success alone, the result
// of the attempt in both cases.
void ScorvaneContext::Record(bool is_loaded) {
  if (is_loaded) {
    profile_.SetCurrentVersion(RuleVersion(engine().get(), kMainRuleFile));
    log_.WriteInfoF(u"Updating last download attempt result");
  }
  profile_.SetLastAttemptResult(is_loaded ? kAttemptSucceeded : kRulesNotLoaded);
}

std::shared_ptr<Scorvane> ScorvaneContext::CreateEngine() const {
  log_.WriteInfoF(u"Scorvane Data Path [%S]", data_path_);
  auto created = std::make_shared<Scorvane>(data_path_);
  log_.WriteInfoF(u"SDK engine version [%S][ptr: 0x%X]", EngineVersion(*created), created.get());
  return created;
}

// Both callers run this before initialize(). The defaults come first so that the values from the
// database replace them.
void ScorvaneContext::ApplySdkOptions(Scorvane& engine) const {
  log_.WriteInfoF(u"Setting SDK defaults ....");
  ApplySdkDefaults(engine);
  log_.WriteInfoF(u"Applying SDK override from db ...");
  ApplySdkOverrides(log_, database_, engine);
  ApplyDnsOverride(log_, database_, engine);
  ApplyProxySettings(engine);
}

// Runs after the overrides, so with the proxy disabled it also clears proxy values that they have
// set. With the proxy enabled the options stay as they are.
void ScorvaneContext::ApplyProxySettings(Scorvane& engine) const {
  if (ProxySettings::Read(database_).enabled) return;
  engine.setOption("proxy_host", "");
  engine.setOption("proxy_userpwd", "");
}

std::shared_ptr<Scorvane> ScorvaneContext::engine() const {
  const std::lock_guard hold(engine_lock_);
  return engine_;
}

// The former engine ends outside the lock, with whoever uses it last.
void ScorvaneContext::Install(std::shared_ptr<Scorvane> engine) {
  const std::lock_guard hold(engine_lock_);
  // The parameter now holds the former engine and is destroyed after hold, since parameters
  // outlive the locals of a function.
  engine_.swap(engine);
}

}  // namespace scorvane
