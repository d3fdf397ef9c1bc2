/*
 * Converts between local seconds and OLE dates, which count days from December 30, 1899, and
 * supplies the settings path and the words of an exception.
 */
#include "outside/attendant/chore.h"

#include <cmath>

#include "platform/com/described.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace attendant {
namespace {

constexpr std::chrono::local_days kOleStart{std::chrono::year(1899) / 12 / 30};
constexpr double kSecondsOfDay = 86400;

std::string InInstallation(const char* name) {
  return sys::JoinPath(sys::InstallationFolder(), name);
}

}  // namespace

Moment LocalNow() {
  text::DateTime now = sys::LocalTime();
  // ToMoment rounds, so half a second or more would give a second that has not come yet.
  now.millisecond = 0;
  return ToMoment(text::ToOleDate(now).value());
}

text::OleDate ToOleDate(Moment moment) {
  return double((moment - kOleStart).count()) / kSecondsOfDay;
}

Moment ToMoment(text::OleDate date) {
  // Most times of day are no exact binary fraction; cutting off could turn 7:00:00 into 6:59:59.
  return kOleStart + std::chrono::seconds(std::llround(date * kSecondsOfDay));
}

std::u16string SettingsFile() {
  return text::FromUtf8(InInstallation(sys::kRegistryKeyFile));
}

std::string CurrentReason() {
  try {
    // Needs an exception in flight, for without one this ends the process.
    throw;
  } catch (const _com_error& error) {
    return text::ToUtf8(com::ReasonOf(error));
  } catch (const std::exception& error) {
    return error.what();
  }
}

}  // namespace attendant
