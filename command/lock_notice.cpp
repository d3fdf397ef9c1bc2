/*
 * Tries every five seconds to open config.mdb and to read the settings, and counts for each the
 * failures in a row. A failure that lasts gets one line in the journal and its end another. The
 * timer's callback does both looks, one after the other.
 */
#include "command/lock_notice.h"

#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/system/settings_check.h"

namespace {

constexpr DWORD kPeriod = 5000;  // milliseconds
constexpr int kTimesToTell = 3;  // whoever saves something locks the file for a moment

}  // namespace

LockNotice::LockNotice(smtp::Journal journal) : journal_(std::move(journal)) {
  const auto look = [this] {
    LookAtDatabase();
    LookAtRegistry();
  };
  timers_.Add(look, kPeriod, kPeriod);
}

void LockNotice::LookAtDatabase() {
  const auto is_locked = [] {
    try {
      ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase), {.command_timeout = {}});
    } catch (const ado::LockedError&) {
      return true;
    } catch (const _com_error&) {  // the next start tells of every other fault
    }
    return false;
  };
  if (is_locked()) {
    // Equality gives one line for each lock: the third failed look tells, the fourth and later
    // ones only count on.
    if (++times_locked_ == kTimesToTell) {
      journal_("config.mdb is locked. Until that ends, mail passes without whitelist and blacklist.");
    }
  } else if (std::exchange(times_locked_, 0) >= kTimesToTell) {
    // The exchange clears the count at each success, so one or two failures pass without any line.
    journal_("config.mdb is no longer locked.");
  }
}

void LockNotice::LookAtRegistry() {
  const std::string fault = sys::FindUnusableSettings(0);
  if (!fault.empty()) {
    if (++times_unusable_ == kTimesToTell) journal_(fault + ". The service goes on with the settings that it knows.");
  } else if (std::exchange(times_unusable_, 0) >= kTimesToTell) {
    journal_("The settings can be read again.");
  }
}
