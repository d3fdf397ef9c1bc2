// The scan host's program. People start it only to register it:
//
//   scanhost -RegServer      as a program that runs as long as it has clients
//   scanhost -Service        as a service
//   scanhost -UnregServer
//
// With the GUID of a place it is one more host, for those who name that place.
#include <cstdio>
#include <string>

#include "platform/system/break_off.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/settings_check.h"
#include "platform/system/threads.h"
#include "platform/text/compare.h"
#include "scanhost/mail_room.h"
#include "scanhost/mail_scan.h"
#include "scanhost/module.h"
#include "scanhost/registration.h"

namespace {

// A switch counts behind any "-" or "/" of the command line, but only as the last thing on it.
bool RunSwitch(std::string_view command_line, HRESULT* result) {
  for (size_t i = 0; (i = command_line.find_first_of("-/", i)) != command_line.npos; ++i) {
    const std::string_view text = command_line.substr(i + 1);
    if (text::EqualNoCase(text, "UnregServer")) {
      UnregisterScanHost();
      *result = S_OK;
      return true;
    }
    const bool as_service = text::EqualNoCase(text, "Service");
    if (!as_service && !text::EqualNoCase(text, "RegServer")) continue;
    *result = RegisterScanHost(as_service);
    return true;
  }
  return false;
}

// Eight bits are all that a process can end with, and a failure has to stay one.
int ExitStatus(DWORD result) {
  const int status = int(result & 0xFF);
  return status == 0 && result != 0 ? 1 : status;
}

}  // namespace

int main(int count, char** arguments) {
  std::string command_line;
  for (int i = 1; i < count; ++i) command_line.append(i > 1 ? " " : "").append(arguments[i]);
  try {
    HRESULT registered;
    if (RunSwitch(command_line, &registered)) return ExitStatus(DWORD(registered));
    sys::RaiseFileLimit();
    if (const std::string fault = sys::FindUnusableSettings(); !fault.empty()) throw std::runtime_error(fault);
    const GUID place = sys::ParseGuid(std::string_view(count > 1 ? arguments[1] : "")).value_or(GUID());
    if (place != GUID()) {  // what is costly goes there, and all other mail goes first
      sys::TakeLowPriority();
      MailScan::time_for_any = std::chrono::milliseconds(500);
      MailRoom::memory_for_byte *= std::size(kSharedPlaces);  // these hosts have one share together
    }
    const DWORD result = CScanHostModule(place).Start();
    // Scans that run on would meet what is being taken down.
    if (result == ERROR_TIMEOUT) sys::BreakOff(ExitStatus(result));
    return ExitStatus(result);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "scanhost: %s\n", error.what());
    return 1;
  }
}
