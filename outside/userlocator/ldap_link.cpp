#include "outside/userlocator/ldap_link.h"

#include "platform/system/clock.h"

namespace userlocator {
namespace {

using Kind = DirectoryError::Kind;

constexpr DWORD kPauseMilliseconds = 30'000;
constexpr DWORD kShownMilliseconds = 1000;
constexpr DWORD kIdleMilliseconds = 60'000;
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

// One of the places for those who ask at the same time.
class LdapLink::Place {
 public:
  // Throws when nobody has left after 30 seconds.
  explicit Place(LdapLink* link) : link_(*link) {
    std::unique_lock hold(link_.lock_);
    if (link_.free_places_ > 0) {
      --link_.free_places_;
      return;
    }
    ++link_.waiting_;
    // The thread sanitizer does not see a lock that is waited for by the steady clock.
    const auto end = std::chrono::system_clock::now() + kLongestLine;
    const bool is_called = link_.call_.wait_until(hold, end, [&] { return link_.called_ > 0; });
    --link_.waiting_;
    if (!is_called) throw _com_error(E_FAIL, u"The directory is too slow for all who ask it");
    --link_.called_;
  }
  // Those who wait come before those who have yet to come.
  ~Place() {
    const std::lock_guard hold(link_.lock_);
    if (link_.waiting_ == link_.called_) {
      ++link_.free_places_;
    } else {
      ++link_.called_;
      link_.call_.notify_one();
    }
  }
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;

 private:
  LdapLink& link_;
};

// Servers close idle connections, so the loss of an old one is no failure yet.
template <class Step>
auto LdapLink::WithSession(Step step) {
  const Place place(this);
  for (bool may_be_old = true;; may_be_old = false) {
    const ConnectionsPtr connections = Current();
    std::unique_ptr<LdapSession> session = may_be_old ? TakeIdle(connections.get()) : nullptr;
    const bool is_old = bool(session);
    try {
      AllPauses().RequireNone(connections->settings);
      if (!session) session = std::make_unique<LdapSession>(connections->settings);
      auto result = step(*session);
      Keep(connections.get(), std::move(session));
      return result;
    } catch (const DirectoryError& error) {
      End(connections);
      if (error.kind == Kind::kLost && is_old) continue;
      if (error.kind != Kind::kRefused || !session) AllPauses().Begin(connections->settings, error);
      throw;
    } catch (...) {
      End(connections);
      throw;
    }
  }
}

void LdapLink::Use(SettingsSource source) {
  const std::lock_guard hold(lock_);
  source_ = std::move(source);
  current_.reset();
}

void LdapLink::Connect() {
  WithSession([](LdapSession&) { return true; });
}

Found LdapLink::Search(const Query& query) {
  return WithSession([&](LdapSession& session) { return session.Search(query); });
}

bool LdapLink::ShowsAny(const Query& query) {
  const ConnectionsPtr connections = Current();
  {
    const std::lock_guard hold(lock_);
    if (connections->shown_at && sys::TickCount() - *connections->shown_at < kShownMilliseconds) return true;
  }
  if (Search(query).records.empty()) {
    End(connections);  // the next ones may have better settings
    return false;
  }
  const std::lock_guard hold(lock_);
  connections->shown_at = sys::TickCount();
  return true;
}

LdapLink::ConnectionsPtr LdapLink::Current() {
  const std::lock_guard hold(lock_);
  if (!source_) throw _com_error(ado::kObjectClosed, u"The directory is not open");
  if (!current_) current_ = std::make_shared<Connections>(source_());
  return current_;
}

// Those in use end when their searches do.
void LdapLink::End(const ConnectionsPtr& connections) {
  const std::lock_guard hold(lock_);
  connections->idle.clear();
  if (current_ == connections) current_.reset();
}

// The last that was used, so that the others can end.
std::unique_ptr<LdapSession> LdapLink::TakeIdle(Connections* connections) {
  const std::lock_guard hold(lock_);
  if (connections->idle.empty()) return nullptr;
  std::unique_ptr<LdapSession> session = std::move(connections->idle.back().session);
  connections->idle.pop_back();
  return session;
}

void LdapLink::Keep(Connections* connections, std::unique_ptr<LdapSession> session) {
  const std::lock_guard hold(lock_);
  const DWORD now = sys::TickCount();
  std::erase_if(connections->idle, [&](const auto& idle) { return now - idle.since >= kIdleMilliseconds; });
  connections->idle.push_back({std::move(session), now});
}

}  // namespace userlocator
