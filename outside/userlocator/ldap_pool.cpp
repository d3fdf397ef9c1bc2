/*
 * Shares connections among all who have equal settings and limits how many ask at once. For finds
 * or makes the pool; a Turn is counted in turns_, takes an idle connection or opens one, and Keep
 * puts that back before the destructor passes the turn on. When a further connection fails while
 * others are in use, the limit falls to the number of those for a minute. Pauses are held by
 * settings outside the pools, so they outlast a pool that is dropped.
 */
#include "outside/userlocator/ldap_pool.h"

#include "platform/system/clock.h"

namespace userlocator {
namespace {

constexpr DWORD kPauseMilliseconds = 30'000;
constexpr DWORD kShownMilliseconds = 1000;
constexpr DWORD kIdleMilliseconds = 60'000;
constexpr DWORD kRefusedMilliseconds = 60'000;
constexpr std::chrono::seconds kLongestLine(30);

// The directories that are left alone. A mail passes several engines, each with links of its own, and shall wait once.
class Pauses {
 public:
  void Begin(const LdapSettings& settings, const DirectoryError& cause) {
    const std::lock_guard hold(pauses_lock_);
    pauses_.push_back({settings, sys::TickCount(), cause.Description()});
  }

  void RequireNone(const LdapSettings& settings) {
    const std::lock_guard hold(pauses_lock_);
    std::erase_if(pauses_, [](const Pause& pause) { return sys::TickCount() - pause.start >= kPauseMilliseconds; });
    const auto pause = std::ranges::find(pauses_, settings, &Pause::settings);
    if (pause != pauses_.end()) throw _com_error(E_FAIL, u"Not tried again yet after: " + pause->cause);
  }

 private:
  struct Pause {
    LdapSettings settings;
    DWORD start;
    std::u16string cause;
  };
  std::mutex pauses_lock_;
  std::vector<Pause> pauses_;
};

Pauses& AllPauses() {
  static Pauses* const pauses = new Pauses;  // threads may look up until the process ends
  return *pauses;
}

}  // namespace

std::shared_ptr<LdapPool> LdapPool::For(const LdapSettings& settings) {
  struct Pools {
    std::mutex lock;
    std::vector<std::weak_ptr<LdapPool>> known;
  };
  static Pools* const pools = new Pools;  // as the pauses
  const std::lock_guard hold(pools->lock);
  std::erase_if(pools->known, [](const auto& known) { return known.expired(); });
  for (const auto& known : pools->known) {
    // The last owner may let go after the erasing above, so this can still be null.
    const std::shared_ptr<LdapPool> pool = known.lock();
    if (pool && pool->settings == settings) return pool;
  }
  const auto pool = std::make_shared<LdapPool>(settings);
  pools->known.push_back(pool);
  return pool;
}

void LdapPool::Pause(const DirectoryError& cause) const {
  AllPauses().Begin(settings, cause);
}

void LdapPool::RequireNoPause() const {
  AllPauses().RequireNone(settings);
}

void LdapPool::EndIdle() {
  const std::lock_guard hold(lock_);
  idle_.clear();
  shown_at_.reset();
}

void LdapPool::NoteShown() {
  const std::lock_guard hold(lock_);
  shown_at_ = sys::TickCount();
}

bool LdapPool::HasJustShown() {
  const std::lock_guard hold(lock_);
  return shown_at_ && sys::TickCount() - *shown_at_ < kShownMilliseconds;
}

LdapPool::Turn::Turn(LdapPool* pool) : pool_(*pool), end_(std::chrono::steady_clock::now() + kLongestLine) {
  std::unique_lock hold(pool_.lock_);
  if (sys::TickCount() - pool_.refused_at_ >= kRefusedMilliseconds) pool_.most_turns_ = kMostTurns;
  if (pool_.turns_ < pool_.most_turns_) {
    ++pool_.turns_;
  } else {
    // Nothing is added to turns_ here, since a turn that is handed over stays counted. If this
    // throws, no destructor runs, and there is no turn to give back.
    Wait(&hold);
  }
}

// Those who wait come before those who have yet to come.
LdapPool::Turn::~Turn() {
  if (is_lost_) return;
  const bool was_asking = is_open();
  // A connection that was not kept ends here, before the lock is taken, so that nobody waits for
  // its goodbye.
  session_.reset();
  const std::lock_guard hold(pool_.lock_);
  if (was_asking) --pool_.asking_;
  // With 16 turns, two waiting and one of them called, called_ becomes 2 and turns_ stays 16, so a
  // newcomer finds no gap. The count falls only when all who wait are called already, or while it
  // is above a lowered limit.
  if (pool_.waiting_ == pool_.called_ || pool_.turns_ > pool_.most_turns_) {
    --pool_.turns_;
  } else {
    ++pool_.called_;
    pool_.call_.notify_one();
  }
}

void LdapPool::Turn::Wait(std::unique_lock<std::mutex>* hold) {
  ++pool_.waiting_;
  const bool is_called = pool_.call_.wait_until(*hold, end_, [&] { return pool_.called_ > 0; });
  --pool_.waiting_;
  if (!is_called) throw _com_error(E_FAIL, u"The directory is too slow for all who ask it");
  --pool_.called_;
}

// False when none is in use.
bool LdapPool::Turn::WaitForOneInUse() {
  std::unique_lock hold(pool_.lock_);
  if (!pool_.idle_.empty()) return true;
  if (pool_.asking_ == 0) return false;
  // With 16 turns, 5 of them connected, a failure to open another lowers the limit to 5. This turn
  // is given up, and is_lost_ keeps the destructor from giving it up twice should Wait throw.
  pool_.most_turns_ = pool_.asking_;
  pool_.refused_at_ = sys::TickCount();
  --pool_.turns_;
  is_lost_ = true;
  Wait(&hold);
  is_lost_ = false;
  return true;
}

// The last that was used, so that the others can end.
bool LdapPool::Turn::TakeIdle() {
  const std::lock_guard hold(pool_.lock_);
  if (pool_.idle_.empty()) return false;
  session_ = std::move(pool_.idle_.back().session);
  pool_.idle_.pop_back();
  ++pool_.asking_;
  return true;
}

void LdapPool::Turn::Open() {
  do {
    try {
      session_ = std::make_unique<LdapSession>(pool_.settings);
      const std::lock_guard hold(pool_.lock_);
      ++pool_.asking_;
      return;
    } catch (const DirectoryError&) {
      if (!WaitForOneInUse()) throw;
    }
    // Another turn may have begun a pause while this one waited.
    pool_.RequireNoPause();
  } while (!TakeIdle());
}

void LdapPool::Turn::Keep() {
  const std::lock_guard hold(pool_.lock_);
  const DWORD now = sys::TickCount();
  // Unsigned subtraction survives the wrap of the tick count: since 4,294,967,000 and now 704 make
  // 1000 milliseconds.
  std::erase_if(pool_.idle_, [&](const Idle& idle) { return now - idle.since >= kIdleMilliseconds; });
  pool_.idle_.push_back({std::move(session_), now});
  --pool_.asking_;
}

}  // namespace userlocator
