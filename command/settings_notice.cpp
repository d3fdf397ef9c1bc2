/*
 * Looks at the configuration at intervals and tells the journal when it stays locked, damaged or
 * unreadable, and when that is over. Each kind of fault has its own counter of looks in a row. The
 * fault is told once, when the counter reaches its limit, and the end is told only if the fault
 * was.
 */
#include "command/settings_notice.h"

#include "command/start_check.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/system/settings_check.h"

namespace {

constexpr DWORD kPeriod = 5000;          // milliseconds
constexpr DWORD kDamagePeriod = 30'000;  // a look at every page
constexpr int kTimesToTell = 3;          // whoever saves something locks the file for a moment
constexpr int kTimesToTellOfDamage = 2;  // somebody may just be putting a copy back

}  // namespace

SettingsNotice::SettingsNotice(smtp::Journal journal) : journal_(std::move(journal)) {
  const auto look = [this] {
    LookForLock();
    LookAtRegistry();
  };
  timers_.Add(look, kPeriod, kPeriod);
  timers_.Add([this] { LookForDamage(); }, kDamagePeriod, kDamagePeriod);
}

void SettingsNotice::LookForLock() {
  const auto is_locked = [] {
    try {
      // Opened only to see whether that fails; the connection is dropped at once.
      ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase), {.command_timeout = {}});
    } catch (const ado::LockedError&) {
      return true;
    } catch (const _com_error&) {  // LookForDamage tells of every other fault
    }
    return false;
  };
  if (is_locked()) {
    // Equality makes this a single message however long the lock lasts. With a look every 5 s, it
    // comes about 10 s after the first look that found the lock.
    if (++times_locked_ == kTimesToTell) {
      journal_("config.mdb is locked. Until that ends, mail passes without whitelist and blacklist.");
    }
  } else if (std::exchange(times_locked_, 0) >= kTimesToTell) {
    journal_("config.mdb is no longer locked.");
  }
}

void SettingsNotice::LookForDamage() {
  try {
    const std::string damage = FindDamagedConfiguration({.command_timeout = {}});
    if (!damage.empty()) {
      if (++times_damaged_ == kTimesToTellOfDamage) {
        journal_(damage + ", and start the service again. Until then, some filters may let all mail pass.");
      }
    } else if (std::exchange(times_damaged_, 0) >= kTimesToTellOfDamage) {
      journal_("config.mdb is no longer damaged.");
    }
  } catch (const ado::LockedError&) {  // it is looked at again soon
  }
}

void SettingsNotice::LookAtRegistry() {
  const std::string fault = sys::FindUnusableSettings(0);
  // As with the lock, one failed look stays untold, and a good one in between starts the count
  // anew.
  if (!fault.empty()) {
    if (++times_unusable_ == kTimesToTell) journal_(fault + ". The service goes on with the settings that it knows.");
  } else if (std::exchange(times_unusable_, 0) >= kTimesToTell) {
    journal_("The settings can be read again.");
  }
}
