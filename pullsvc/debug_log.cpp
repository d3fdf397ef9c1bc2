/*
 * Writes lines with the time in front to the service's log file. DebugLog and DebugLogF drop texts
 * meant for debug mode while that is off; Append then shortens the text and adds it to the file.
 * The mode is shared by the threads, and atomic because one may ask for it while SetDebugMode
 * changes it.
 */
#include "pullsvc/debug_log.h"

#include "platform/com/error.h"
#include "platform/system/append_lines.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace pullsvc {
namespace {

constexpr char kFile[] = "PopService.log";
constexpr size_t kLongestText = 9900;

std::atomic<bool> debug_mode = true;

// Servers and mails have a say in the text, but cannot begin a line of their own.
void Append(const std::string& time, std::string_view text) {
  // The bytes are compared unsigned, so those of UTF-8 letters, from 128 up, stay; line breaks and
  // tabs become blanks.
  std::string line = time + std::string(text.substr(0, kLongestText));
  std::ranges::replace_if(
      line, [](char c) { return BYTE(c) < ' '; }, ' ');
  sys::LineFile(sys::JoinPath(sys::LogFolder(), kFile), kLargestLog).Append(line + "\r\n");
}

}  // namespace

void SetDebugMode(const std::u16string& registry_root) {
  sys::RegKey config;
  // A missing key turns the mode off; a missing value leaves it as it was.
  if (config.Open(sys::RegRoot::kLocalMachine, registry_root + u"\\Config") != ERROR_SUCCESS) {
    debug_mode = false;
    DebugLog(kAlways, "SetDebugMode(): could not open registry key");
  } else if (const std::optional<DWORD> debug = config.Number(u"Debug")) {
    debug_mode = *debug != 0;
  } else {
    DebugLog(kAlways, "SetDebugMode(): could not read registry key DebugLevel");
  }
}

bool IsDebugMode() {
  return debug_mode;
}

std::string LogTime() {
  const text::DateTime now = sys::LocalTime();
  return text::Format("%02d/%02d/%d %02d:%02d:%02d ", now.month, now.day, now.year, now.hour, now.minute, now.second);
}

void DebugLog(When when, std::string_view text) {
  if (when == kAlways || debug_mode) Append(LogTime(), text);
}

// Does not look at the mode; DebugLogF has done so. Its time differs from that of LogTime:
// "04/03/11 09:05:07: ", with a short year and a colon.
void DebugLogArgs(std::string_view format, text::Args values) {
  const text::DateTime now = sys::LocalTime();
  Append(text::Format("%02d/%02d/%02d %02d:%02d:%02d: ", now.month, now.day, now.year % 100, now.hour, now.minute,
                      now.second),
         text::FormatArgs(format, values));
}

void LogException(const std::string& place, const std::string& detail) {
  try {
    // Throws the caught exception again to learn its type, which works inside a handler; elsewhere
    // it would end the program.
    throw;
  } catch (const _com_error& error) {
    DebugLog(kAlways, place + " - COM Error" + detail);
    DebugLog(kAlways, "Error Message: " + text::ToUtf8(error.ErrorMessage()));
    DebugLog(kAlways, "Description: " + text::ToUtf8(error.Description()));
  } catch (const std::exception& error) {
    DebugLog(kAlways, place + " - Exception" + detail);
    DebugLog(kAlways, std::string("Error = ") + error.what());
  } catch (...) {
    DebugLog(kAlways, place + " - catch; you should never see this" + detail);
    DebugLogF(kAlways, "%s - GetLastError = [%d]", place, sys::LastError());
  }
}

void FunctionTrace::Write(const char* sign) const {
  if (debug_mode) DebugLog(kInDebugMode, std::string(sign) + name_);
}

}  // namespace pullsvc
