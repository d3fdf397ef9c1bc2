/*
 * Decides whether a round may use the network, and dials and hangs up a line if need be. Open goes
 * one of two ways: with a router the schedule alone decides, otherwise an active line is looked
 * for before a new one is dialled. dialled_ links the calls: RasDial fills it, and Close or a
 * failed Open hangs up what it holds. The dial-up calls that can last get the stop event.
 */
#include "pullsvc/connection.h"

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {
namespace {

constexpr DWORD kTimeToGoDown = 5000;
constexpr DWORD kStatusPeriod = 100;

}  // namespace

bool CConnection::Open() {
  if (!settings_.enabled) return true;
  if (settings_.option == DialOption::kDialOnDemandRouter) return UseRouter();
  if (dialled_ && !IsHourAllowed()) {  // the visits of an earlier round go on
    service_.monitor.LogDialup(u"ids_dialup_not_allowed", settings_.profile);
    return false;
  }
  const bool is_open = UsePhoneBook();
  // A dial that fails can still leave a line in dialled_.
  if (!is_open && dialled_) HangUp();
  return is_open;
}

void CConnection::Close() {
  if (dialled_ && HangUp()) service_.monitor.LogDialup(u"ids_log_dialup_close");
}

bool CConnection::IsHourAllowed() const {
  const text::DateTime now = text::FromFileTime(sys::Now());
  // Weekdays count from Sunday as 0, the table from Monday: Sunday becomes (0 + 6) % 7 = 6 and
  // Monday 0. The hour is UTC.
  return !settings_.forbidden_hours[(now.weekday + 6) % 7][now.hour];
}

bool CConnection::UseRouter() const {
  if (IsHourAllowed()) return true;
  service_.monitor.LogDialup(u"ids_outofschedule", service_.scheme.service_name());
  return false;
}

bool CConnection::UsePhoneBook() {
  const CPOP3DownLogger& monitor = service_.monitor;
  std::vector<net::RasConnection> active;
  if (const DWORD error = net::RasEnumConnections(service_.stop, &active)) {
    DebugLogF(kAlways, "RasEnumConnections failed: Error = %ld", error);
    return false;
  }
  // A line that is up but was not dialled here is used whatever the hour; as dialled_ stays empty,
  // Close leaves it alone. One dialled in an earlier round is found here too and not dialled
  // twice.
  if (std::ranges::count(active, settings_.profile, &net::RasConnection::entry) > 0) {
    monitor.LogDialup(u"ids_log_dialup_active", settings_.profile);
    return true;
  }

  const net::RasDialParams params = {settings_.profile, settings_.user, settings_.password};
  const DWORD answer = net::RasGetEntryDialParams(params);
  if (answer == ERROR_CANNOT_OPEN_PHONEBOOK) {
    monitor.Log(monitor.Text(u"ids_dialup_bad_phonebook"));
  } else if (answer == ERROR_CANNOT_FIND_PHONEBOOK_ENTRY) {
    monitor.Log(monitor.Text(u"ids_dialup_bad_profile", settings_.profile));
  } else if (answer != ERROR_SUCCESS) {
    return true;  // the mailboxes will tell whether there is a network
  } else if (!IsHourAllowed()) {
    monitor.LogDialup(u"ids_dialup_not_allowed", settings_.profile);
  } else if (settings_.option == DialOption::kOnlyIfConnected) {
    monitor.LogDialup(u"ids_dialup_not_connected", service_.scheme.service_name());
  } else {
    return Dial(params);
  }
  return false;
}

bool CConnection::Dial(const net::RasDialParams& params) {
  const DWORD result = net::RasDial(params, service_.stop, &dialled_);
  DebugLogF(kInDebugMode, "CConnection::Open: RasDial returned %d", result);
  if (result == ERROR_SUCCESS) {
    service_.monitor.LogDialup(u"ids_log_dialup_ok", params.entry);
  } else if (result == ERROR_AUTHENTICATION_FAILURE) {
    DebugLog(kAlways, "CConnection::Open: authentication error");
    service_.monitor.LogDialup(u"ids_log_dialup_authentication");
  } else {
    service_.monitor.LogDialup(u"ids_log_dialup_ras_error", net::RasGetErrorString(result), params.entry);
  }
  return result == ERROR_SUCCESS;
}

// A service that has to stop takes the command's word for it.
bool CConnection::HangUp() {
  // Callers make sure that dialled_ is set. It is emptied first, so a line that will not go down
  // is not hung up again.
  const net::RasConnection line = *std::exchange(dialled_, std::nullopt);
  const DWORD result = net::RasHangUp(line, service_.stop);
  const DWORD start = sys::TickCount();
  while (net::RasGetConnectStatus(line, service_.stop) != ERROR_INVALID_HANDLE) {
    const bool is_stopped = sys::WaitFor(service_.stop, kStatusPeriod);
    // After a stop, a successful RasHangUp is enough, and a failed one means giving up at once.
    // Without a stop the status is asked about every 100 ms for up to 5 seconds.
    if (is_stopped && result == ERROR_SUCCESS) break;
    if (!is_stopped && sys::TickCount() - start < kTimeToGoDown) continue;
    DebugLogF(kAlways, "CConnection::HangUp: giving up, the connection '%s' has not ended; hanging up said: %S",
              line.entry, net::RasGetErrorString(result));
    return false;
  }
  return true;
}

}  // namespace pullsvc
