#include "outside/userlocator/ldap_link.h"

#include "platform/system/clock.h"

namespace userlocator {
namespace {

using Kind = DirectoryError::Kind;

constexpr DWORD kPauseMilliseconds = 30'000;
constexpr DWORD kShownMilliseconds = 1000;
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

void LdapLink::Use(SettingsSource source) {
  const std::lock_guard hold(session_lock_);
  session_.reset();
  source_ = std::move(source);
}

void LdapLink::Connect() {
  const std::lock_guard hold(session_lock_);
  OpenSession();
}

std::unique_lock<std::timed_mutex> LdapLink::WaitForSession() {
  // The thread sanitizer does not see a lock that is waited for by the steady clock.
  std::unique_lock hold(session_lock_, std::chrono::system_clock::now() + kLongestLine);
  if (!hold) throw _com_error(E_FAIL, u"The directory is too slow for all who ask it");
  return hold;
}

Found LdapLink::Search(const Query& query) {
  const auto hold = WaitForSession();
  return SearchOnAnySession(query);
}

bool LdapLink::ShowsAny(const Query& query) {
  const auto hold = WaitForSession();
  if (shown_at_ && sys::TickCount() - *shown_at_ < kShownMilliseconds) return true;
  if (SearchOnAnySession(query).records.empty()) {
    session_.reset();  // the next one may have better settings
    return false;
  }
  shown_at_ = sys::TickCount();
  return true;
}

// Servers close idle connections, so the loss of an old one is no failure yet.
Found LdapLink::SearchOnAnySession(const Query& query) {
  for (bool is_new = !session_;; is_new = true) {
    if (is_new) OpenSession();
    try {
      return SearchOnSession(query);
    } catch (const DirectoryError& error) {
      if (error.kind == Kind::kLost && !is_new) continue;
      if (error.kind != Kind::kRefused) AllPauses().Begin(settings_, error);
      throw;
    }
  }
}

void LdapLink::OpenSession() {
  if (!source_) throw _com_error(ado::kObjectClosed, u"The directory is not open");
  session_.reset();
  shown_at_.reset();
  settings_ = source_();
  AllPauses().RequireNone(settings_);
  try {
    session_.emplace(settings_);
  } catch (const DirectoryError& error) {
    AllPauses().Begin(settings_, error);
    throw;
  }
}

// Any failure ends the session, so that the settings are read anew.
Found LdapLink::SearchOnSession(const Query& query) {
  try {
    AllPauses().RequireNone(settings_);
    return session_->Search(query);
  } catch (...) {
    session_.reset();
    throw;
  }
}

}  // namespace userlocator
