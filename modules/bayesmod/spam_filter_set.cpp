#include "modules/bayesmod/spam_filter_set.h"

#include "modules/framework/guard.h"

namespace bayesmod {
namespace {

using Spamcore::CSpamFilter;

constexpr char16_t kLoadMutex[] = u"QL_BYSM_ASYNC_LOCK_MUTEX";  // one load at a time, in all processes
constexpr DWORD kWaitTimedOut = 258;
constexpr DWORD kShortestInterval = 1000;
constexpr DWORD kMillisecondsUntilEndIsSeen = 20;
constexpr std::chrono::seconds kLongestWaitOfAMessage{10};

// Only another version of the file mends these.
bool IsBadFile(HRESULT result) {
  return result == Spamcore::kFileDamaged || result == Spamcore::kFileOfAnotherKind;
}

bool IsTokenFile(const CSpamFilter& set) {
  Spamcore::_token_meta_info spam, good;
  return set.TokenCount(&spam, &good) > 0 && spam.mails == 0 && good.mails == 0;
}

}  // namespace

void CSpamFilterSet::Configure(const Settings& settings) {
  const std::lock_guard hold(pending_lock_);
  if (std::exchange(is_on_, settings.is_on) != settings.is_on) {
    ++switching_;
    awaits_first_load_ = settings.is_on;
    pending_.reset();
    working_ = std::make_shared<CSpamFilter>();
  }
  timers_.Add([this, settings, switching = switching_] { Restart(settings, switching); }, 0, 0);
}

void CSpamFilterSet::SwitchIfPending() {
  std::unique_lock hold(pending_lock_);
  if (!first_load_ended_.wait_for(hold, kLongestWaitOfAMessage, [&] { return !awaits_first_load_; })) {
    LogWarning(context_, u"The first load takes too long. Messages pass until it has ended");
    awaits_first_load_ = false;
  }
  if (!pending_) return;
  LogInfo(context_, u"Spam Filter update pending.  Performing switch");
  LogInfo(context_, u"Current working set: %p  New data: %p", working_.get(), pending_.get());
  working_.swap(pending_);
  LogInfo(context_, u"Current working set: %p  New data: %p", working_.get(), pending_.get());
  pending_.reset();
}

std::shared_ptr<const CSpamFilter> CSpamFilterSet::ShareWorking() {
  const std::lock_guard hold(pending_lock_);
  return working_;
}

// False when the module was switched in the meantime: the set is then nobody's.
bool CSpamFilterSet::SetPending(Set set) {
  const std::lock_guard hold(pending_lock_);
  if (settings_switching_ != switching_) return false;
  if (pending_) LogInfo(context_, u"Spam Filter update already available...deleting");
  pending_.swap(set);
  LogInfo(context_, u"New data set.  Update will be performed on next message");
  return true;
}

void CSpamFilterSet::Restart(const Settings& settings, DWORD switching) {
  if (std::exchange(settings_switching_, switching) != switching) loaded_.reset();
  settings_ = settings;
  const DWORD interval = std::max(settings.merge_interval, kShortestInterval);
  timers_.Remove(timer_);
  timer_ = timers_.Add([this] { Tick(); }, interval, interval);
  Work();

  const std::lock_guard hold(pending_lock_);
  if (switching == switching_) awaits_first_load_ = false;
  first_load_ended_.notify_all();
}

void CSpamFilterSet::Tick() {
  if (settled_ != LookAtFiles()) Work();
}

CSpamFilterSet::Looks CSpamFilterSet::LookAtFiles() const {
  return {LookAt(settings_.weights_file), LookAt(settings_.ham_file), LookAt(settings_.spam_file)};
}

void CSpamFilterSet::Work() {
  settled_.reset();
  framework::Guard(context_.module().logger(), u"SlaveSwitch", [&] {
    Looks looks = LookAtFiles();
    Outcome made = MakeWeights();
    // Mostly by its own hand. But only a look from before the files were read can stand for them.
    if (const Looks now = LookAtFiles(); made == Outcome::kSettled && now != looks) {
      looks = now;
      made = MakeWeights();
    }
    const Outcome loaded = settings_.is_on && !ends_ ? SlaveSwitch() : Outcome::kSettled;
    if (made == Outcome::kSettled && loaded == Outcome::kSettled) settled_ = looks;
  });
}

CSpamFilterSet::Outcome CSpamFilterSet::MakeWeights() {
  if (!settings_.makes_weights || ends_) return Outcome::kSettled;
  const std::array paths = {settings_.weights_file, settings_.ham_file, settings_.spam_file};
  const Looks looks = LookAtFiles();
  for (size_t i = 0; i < paths.size(); ++i) {
    if (bad_file_ && bad_file_->path == paths[i] && bad_file_->look == looks[i]) return Outcome::kSettled;
  }
  std::u16string culprit;
  const HRESULT result =
      SpamcoreLW::MakeWeightsFile(settings_.weights_file, settings_.spam_file, settings_.ham_file, &culprit);
  if (result == S_OK) LogInfo(context_, u"[SS] Weights file <%s> made anew", settings_.weights_file);
  if (SUCCEEDED(result)) return Outcome::kSettled;
  LogError(context_, u"[SS] The weights stay as they are because of <%s> [%#X]", culprit, result);
  const auto path = std::ranges::find(paths, culprit);
  if (path == paths.end() || !(IsBadFile(result) || culprit.empty())) return Outcome::kTryAgain;
  bad_file_ = {culprit, looks[size_t(path - paths.begin())]};
  return Outcome::kSettled;
}

CSpamFilterSet::Outcome CSpamFilterSet::SlaveSwitch() {
  LogInfo(context_, u"[SS] >> Slave switch started");
  const FileLook look = LookAt(settings_.weights_file);
  if (loaded_ && *loaded_ == look) {
    LogInfo(context_, u"[SS] Loaded file is the latest. Returning");
    return Outcome::kSettled;
  }
  LogInfo(context_, u"[SS] More recent file detected. Loading...");
  sys::NamedMutex loading(kLoadMutex);
  if (!MayLoad(loading)) return Outcome::kTryAgain;
  const std::lock_guard hold(loading, std::adopt_lock);

  Set set = std::make_shared<CSpamFilter>();
  if (const HRESULT result = LoadWeights(set.get()); FAILED(result)) {
    return IsBadFile(result) || settings_.weights_file.empty() ? Outcome::kSettled : Outcome::kTryAgain;
  }
  LogInfo(context_, u"[SS] Tokens loaded...");
  if (SetPending(std::move(set))) loaded_.emplace(look);
  LogInfo(context_, u"[SS] << Slave switch completed");
  return Outcome::kSettled;
}

// A context that has a set gives way to another one's load. One without has to wait.
bool CSpamFilterSet::MayLoad(sys::NamedMutex& loading) {
  bool is_mine = loading.Lock(0);
  while (!is_mine && !loaded_ && loading.is_valid() && !ends_) is_mine = loading.Lock(kMillisecondsUntilEndIsSeen);
  const DWORD error = sys::LastError();
  LogInfo(context_, u"[SS] WaitForSingleObject: %d", is_mine ? 0 : kWaitTimedOut);
  if (!is_mine) LogInfo(context_, u"[SS] Another thread is asynchronously loading the tokens; Exiting... (%d)", error);
  return is_mine;
}

// Without the file nothing is known: that is how an installation begins, and how it forgets.
HRESULT CSpamFilterSet::LoadWeights(CSpamFilter* set) const {
  const std::u16string& path = settings_.weights_file;
  LogInfo(context_, u"[SS] Weights file:    [%s]", path);
  LogInfo(context_, u"[SS] Ham token file:  [%s]", settings_.ham_file);
  LogInfo(context_, u"[SS] Spam token file: [%s]", settings_.spam_file);
  LogInfo(context_, u"[SS] Waiting on lock <%s> ...", path);
  Spamcore::LockHandle lock;
  if (const HRESULT result = CSpamFilter::_lock(path, &lock); FAILED(result)) {
    LogError(context_, u"[SS] Gaining spamfilter lock failed: %d: %d", result, sys::LastError());
  }
  LogInfo(context_, u"[SS] Lock gained; Trying to load file...");
  HRESULT result = set->Load(path, 0);
  if (IsTokenFile(*set)) result = Spamcore::kFileOfAnotherKind;
  if (result == Spamcore::kFileMissing) {
    LogWarning(context_, u"[SS] Getting a handle to <%s> FAILED: %d", path, ERROR_FILE_NOT_FOUND);
    result = S_FALSE;
  } else if (FAILED(result)) {
    LogError(context_, u"[SS]  ERROR: Loading token file failed with: %d Last error: %d", result, sys::LastError());
  } else {
    LogInfo(context_, u"[SS] File loaded; Releasing lock");
  }
  lock.reset();
  LogInfo(context_, u"[SS] Lock released");
  return result;
}

}  // namespace bayesmod
