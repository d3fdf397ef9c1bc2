#include "datalog/log/log_engine.h"

#include <random>

#include "datalog/com_class.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

constexpr DWORD kRecordsUntilReopen = 10000;
constexpr std::chrono::seconds kLongestSetUp(120);
constexpr std::chrono::seconds kLockWait(1), kNoWait(0);
constexpr std::chrono::milliseconds kCommitPeriod(50);
constexpr LONGLONG kLastId = 999'000'000'000'000;
constexpr char16_t kCachesMissing[] = u"Datalog caches are missing.";
constexpr char16_t kSetUpFailed[] = u"Common data could not be initialized.";

LONGLONG RandomId() {
  std::random_device source;
  return std::uniform_int_distribution<LONGLONG>(kFirstUniqueId, kLastId)(source);
}

}  // namespace

LogEngine::LogEngine() : next_id_(RandomId()) {}

LogEngine::~LogEngine() {
  log_.Info(u"Last IDatalogLog instance... uninitialize common data");
  shutdown_.Set();
  service_thread_.reset();
  {
    const std::lock_guard lock(cache_lock_);
    ends_ = true;
    commit_due_changed_.notify_one();
  }
  commit_thread_.reset();
  cache_.reset();
  log_.Info(u"Common data uninitialized.");
  log_.Info(u"Total items processed [%u]", total_records_);
  log_.Info(u"IDatalogLog instance destroyed.");
}

void LogEngine::SetUp(const char16_t* ini_path, LONG instance) {
  const auto reach = [this](Stage stage) {
    const std::lock_guard lock(stage_lock_);
    stage_ = stage;
    stage_changed_.notify_all();
  };
  try {
    if (!log_.ReadSettings(ini_path, u"dataloglog", instance, instance)) {
      throw Failure{E_FAIL, text::Format(kNoSettings, ini_path)};
    }
    Start();
  } catch (const Failure&) {
    reach(Stage::kFailed);
    throw;
  } catch (...) {
    reach(Stage::kFailed);
    LogAndFail(log_, kSetUpFailed);
  }
  reach(Stage::kSetUp);
}

void LogEngine::AwaitSetUp() {
  std::unique_lock lock(stage_lock_);
  if (!stage_changed_.wait_for(lock, kLongestSetUp, [this] { return stage_ != Stage::kSettingUp; })) {
    LogAndFail(log_, u"Service thread initialization took more than 120 seconds.");
  }
  if (stage_ == Stage::kFailed) LogAndFail(log_, kSetUpFailed);
  if (!is_serving_) LogAndFail(log_, u"Service thread not running.");
}

void LogEngine::Start() {
  log_.Info(u"First instance of IDatalogLog... initializing common data.");
  paths_.emplace(log_);
  const bool has_tags = log_.instance() == kMailInstance || log_.instance() == kFaxInstance;
  const std::u16string tags_path = has_tags ? RequiredText(log_, u"Tags", u"m_szTagsFile") : u"";
  cache_path_ = paths_->OfEngine(RequiredNumber(log_, kManaging));
  ResetRunningValue();
  if (has_tags) {
    std::optional<GroupingTags> tags = LoadGroupingTags(log_, text::ToUtf8(tags_path));
    if (!tags) log_.Error(u"Loading of grouping tags failed.");
    tags_ = std::move(tags).value_or(GroupingTags());
  }
  const bool has_own_cache = OpenFirstCache();

  signals_.emplace(log_);
  sign_of_life_ = HoldSignOfLife(log_);
  if (!log_.WriteRegistryDword(kServiceThreadRunning, 1)) {
    LogAndFail(log_, u"Cannot write ServiceThreadRunning key value to 1. Ending service thread.");
  }
  log_.Info(u"ServiceThreadRunning key value set to 1.");
  is_serving_ = true;
  commit_thread_.emplace([this] { CommitInTime(); });
  service_thread_.emplace([this, has_own_cache] { Serve(has_own_cache); });
}

void LogEngine::ResetRunningValue() {
  if (RequiredNumber(log_, kServiceThreadRunning) != 1) return;
  log_.Info(u"m_dwServiceThreadRunning value is 1 before service thread was initialized.");
  log_.Info(u"Possibly caused by sudden shutdown. Resetting m_dwServiceThreadRunning to zero.");
  if (!log_.WriteRegistryDword(kServiceThreadRunning, 0)) {
    LogAndFail(log_, u"Cannot reset ServiceThreadRunning key value to 0.");
  }
  log_.Info(u"ServiceThreadRunning key value reset to 0.");
}

// Mail waits for the set-up, and the check of a cache that doesn't open takes a minute. So that is left to the service
// thread, and records go into the other cache meanwhile: a transfer deletes only the rows that it has copied.
bool LogEngine::OpenFirstCache() {
  if (!CheckDatalogCache(log_, cache_path_)) LogAndFail(log_, kCachesMissing);
  if (ReOpenCache(kLockWait)) return true;
  ChangeToOtherCache(kLockWait);
  return false;
}

std::unique_ptr<Cache> LogEngine::CheckAndOpen(const std::string& path) {
  if (!CheckDatalogCache(log_, path)) LogAndFail(log_, kCachesMissing);
  if (!CheckDatalogCacheForCorruption(log_, path, [this] { return sys::WaitFor(shutdown_, 0); })) {
    LogAndFail(log_, u"Datalog cache corruption.");
  }
  try {
    return std::make_unique<Cache>(log_, path, ado::Options{.command_timeout = kLockWait});
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"Failed to open recordsets for Datalog instance [%i].", log_.instance());
    throw Failure{E_FAIL, u"Failed to open recordsets for Datalog instance."};
  }
}

LogEngine::Access::Access(LogEngine& engine) : engine_(engine) {
  engine_.log_.Info(u"Enter Critical Section...");
  engine_.cache_lock_.lock();
  engine_.log_.Info(u"In Critical Section");
}

LogEngine::Access::~Access() {
  engine_.log_.Info(u"Leave Critical Section...");
  engine_.cache_lock_.unlock();
  engine_.log_.Info(u"Out of Critical Section");
}

Cache& LogEngine::Access::BeginRecord() {
  if (!engine_.cache_) throw _com_error(ado::kObjectClosed, u"The cache is closed.");
  try {
    engine_.cache_->transaction().BeginRecord();
  } catch (const _com_error& error) {
    engine_.log_.LogComError(error);
    LeaveCache();
    engine_.cache_->transaction().BeginRecord();
  }
  return *engine_.cache_;
}

void LogEngine::Access::EndRecord() {
  if (!engine_.cache_->transaction().KeepRecord()) return engine_.Commit();
  if (std::exchange(engine_.is_commit_due_, true)) return;
  engine_.commit_due_changed_.notify_one();
}

void LogEngine::Access::Commit() {
  engine_.Commit();
}

void LogEngine::Access::LeaveCache() {
  if (!engine_.ChangeToOtherCache(kLockWait)) throw _com_error(ado::kObjectClosed, u"Neither cache takes records.");
}

double LogEngine::Access::MakeRecordId() {
  return double(engine_.next_id_++);
}

void LogEngine::ReOpenIfClosed() {
  const std::lock_guard lock(cache_lock_);
  if (cache_) return;
  const bool takes_records = ReOpenCache(kNoWait) || ChangeToOtherCache(kNoWait);
  if (takes_records) ReOpenCache(kLockWait);  // a transfer may hold it for a moment, and the record then waits
}

bool LogEngine::CountRecord() {
  const Access access(*this);
  ++total_records_;
  return ++records_since_opened_ < kRecordsUntilReopen || ReOpenCache(kLockWait);
}

bool LogEngine::ReOpenCache(std::chrono::seconds lock_wait) {
  log_.Info(u"ReOpenCache called...");
  if (cache_) log_.Info(u"Closing current Datalog database cache connection.");
  cache_.reset();
  try {
    cache_ = std::make_unique<Cache>(log_, cache_path_, ado::Options{.command_timeout = lock_wait});
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"Failed to open Datalog recordsets for instance [%i]", log_.instance());
    return false;
  }
  records_since_opened_ = 0;
  log_.Info(u"ReOpenCache succeeded.");
  return true;
}

bool LogEngine::ChangeToOtherCache(std::chrono::seconds lock_wait) {
  cache_.reset();
  cache_path_ = cache_path_ == paths_->first ? paths_->second : paths_->first;
  return CheckDatalogCache(log_, cache_path_) && ReOpenCache(lock_wait);
}

// Opened anew, a cache gets the rows that it has refused here.
void LogEngine::Commit() {
  try {
    if (cache_) cache_->transaction().Commit();
  } catch (const _com_error&) {
    cache_.reset();
    throw;
  }
}

void LogEngine::CommitInTime() {
  std::unique_lock lock(cache_lock_);
  for (;;) {
    commit_due_changed_.wait(lock, [this] { return is_commit_due_ || ends_; });
    commit_due_changed_.wait_for(lock, kCommitPeriod, [this] { return ends_; });
    if (ends_) return;
    is_commit_due_ = false;
    try {
      Commit();
    } catch (const _com_error& error) {
      log_.LogComError(error);
    }
  }
}

void LogEngine::Serve(bool has_own_cache) {
  try {
    if (!has_own_cache) TryToSwitchCache();
    for (;;) {
      log_.Info(u"Entering wait state [%d]", 0);
      const size_t event = sys::WaitForAny({signals_->from_attendant.get(), &shutdown_}).value();
      log_.Info(u"Event occurred [%d]", event);
      if (event != 0) break;
      signals_->from_attendant->Reset();
      TryToSwitchCache();
      signals_->to_attendant->Set();
    }
    log_.Info(u"Event signaled need to shutdown service thread.");
  } catch (...) {
    log_.Error(u"Unknown exception thrown...");
    log_.Error(u"Service thread must terminate.");
  }
  is_serving_ = false;
  if (log_.WriteRegistryDword(kServiceThreadRunning, 0)) {
    log_.Info(u"ServiceThreadRunning key value set to 0 correctly.");
  } else {
    log_.Error(u"Cannot write ServiceThreadRunning key value to 0. Ending service thread. Value still 1 in registry.");
  }
  log_.Info(u"Closing named event handles and exiting service thread.");
  sign_of_life_.reset();
}

// After a failure records still go into the same cache. The transfer may take it all the same, for it deletes only the
// rows that it has copied, and the next one asks for the switch again.
void LogEngine::TryToSwitchCache() {
  try {
    SwitchCache();
  } catch (...) {
    log_.Error(u"The cache could not be switched. The next transfer tries again.");
  }
}

// Records wait only while the two caches change places: the one is checked before, and the other flushed afterwards.
void LogEngine::SwitchCache() {
  const std::string& path = paths_->OfEngine(RequiredNumber(log_, kManaging));
  {
    const std::lock_guard lock(cache_lock_);
    if (path == cache_path_) return;
  }
  std::unique_ptr<Cache> other = CheckAndOpen(path);
  {
    const Access access(*this);
    std::swap(cache_, other);
    cache_path_ = path;
    records_since_opened_ = 0;
  }
  log_.Info(u"Closing current Datalog database cache connection.");
}

}  // namespace datalog
