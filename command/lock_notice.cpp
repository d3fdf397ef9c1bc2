#include "command/lock_notice.h"

#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"

namespace {

constexpr DWORD kPeriod = 5000;  // milliseconds
constexpr int kTimesToTell = 3;  // whoever saves something locks the file for a moment

}  // namespace

LockNotice::LockNotice(smtp::Journal journal) : journal_(std::move(journal)) {
  timers_.Add([this] { Look(); }, kPeriod, kPeriod);
}

void LockNotice::Look() {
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
    if (++times_locked_ == kTimesToTell) {
      journal_("config.mdb is locked. Until that ends, mail passes without whitelist and blacklist.");
    }
  } else if (std::exchange(times_locked_, 0) >= kTimesToTell) {
    journal_("config.mdb is no longer locked.");
  }
}
