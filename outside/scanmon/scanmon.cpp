#include "outside/scanmon/scanmon.h"

#include <mutex>

#include "platform/system/append_lines.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

constexpr ULONGLONG kLargestFile = 2 * 1024 * 1024;

struct Monitor {
  std::mutex lock;
  std::string folder;                         // empty while it is closed
  std::optional<sys::NamedMutex> lines_lock;  // kept open, so that no line has to open it
  DWORD messages = 0;                         // of this process, as far as they are counted
};

Monitor& TheMonitor() {
  static Monitor monitor;
  return monitor;
}

std::string LinesIn(const std::string& folder) {
  return sys::JoinPath(folder, "monitor.log");
}

LONG Append(const std::string& folder, std::string_view lines) {
  return sys::AppendLines(LinesIn(folder), lines, kLargestFile) ? 0 : LONG(sys::LastError());
}

// The file holds what all processes have counted.
void AddToCount(const std::string& path, DWORD messages) {
  sys::NamedMutex lock(text::FromUtf8(path));
  const std::lock_guard guard(lock);
  sys::File file;
  if (!file.Open(path, {.disposition = sys::Disposition::kOpenAlways, .write = true, .mode = sys::kGroupFile})) return;
  char digits[32] = {};
  file.Read(digits, sizeof digits - 1);
  const ULONGLONG count = std::strtoull(digits, nullptr, 10) + messages;
  if (file.Seek(0, SEEK_SET)) file.Write(text::Format("%I64u\n", count));
}

}  // namespace

LONG MonitorOpen(const char16_t* folder) {
  const std::string path = text::ToUtf8(text::View(folder));
  if (!sys::FolderExists(path) && !sys::MakeFolder(path) && !sys::FolderExists(path)) return LONG(sys::LastError());
  const LONG error = Append(path, "");
  if (error) return error;
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  monitor.folder = path;
  monitor.lines_lock.emplace(text::FromUtf8(LinesIn(path)));
  return 0;
}

LONG MonitorWrite(const char16_t* line, DWORD) {
  std::string text = text::ToUtf8(text::View(line));
  for (char& c : text) {
    if (c == '\r' || c == '\n') c = ' ';
  }
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  if (monitor.folder.empty()) return ERROR_INVALID_HANDLE;
  return Append(monitor.folder, text + '\n');
}

LONG MonitorClose() {
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  monitor.folder.clear();
  monitor.lines_lock.reset();
  return 0;
}

void MonitorCount(const MonitorCounter* counter) {
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  if (monitor.folder.empty() || !counter || counter->messages <= monitor.messages) return;
  AddToCount(sys::JoinPath(monitor.folder, "processed.txt"), counter->messages - monitor.messages);
  monitor.messages = counter->messages;
}
