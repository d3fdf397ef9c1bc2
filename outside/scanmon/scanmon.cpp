/*
 * Keeps a log of lines and a count of mails in one folder for several processes. Each process has
 * a single Monitor, whose lock guards opening, writing, counting and closing. Lines need a
 * successful MonitorOpen before them. The count file is also guarded by a named mutex, and each
 * process adds only what is new since its last update.
 */
#include "outside/scanmon/scanmon.h"

#include <algorithm>
#include <mutex>
#include <span>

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
  std::string folder;  // empty while it is closed
  std::optional<sys::LineFile> lines;
  DWORD messages = 0;  // of this process, as far as they are counted
};

// Never destroyed: an engine that could not start lets go of it only when the process ends.
Monitor& TheMonitor() {
  static Monitor& monitor = *new Monitor;
  return monitor;
}

// The file holds what all processes have counted.
void AddToCount(const std::string& path, DWORD messages) {
  // The name comes from the path, so processes that give the same path wait for each other from
  // reading to writing.
  sys::NamedMutex lock(text::FromUtf8(path));
  const std::lock_guard guard(lock);
  sys::File file;
  if (!file.Open(path, {.disposition = sys::Disposition::kOpenAlways, .write = true, .mode = sys::kGroupFile})) return;
  // One byte is never read into, so the digits always end in a zero. A new, empty file counts as
  // 0.
  char digits[32] = {};
  file.Read(digits, sizeof digits - 1);
  const ULONGLONG count = std::strtoull(digits, nullptr, 10) + messages;
  // The file need not be cut: the count only grows, so "102" covers an old "99".
  if (file.Seek(0, SEEK_SET)) file.Write(text::Format("%I64u\n", count));
}

}  // namespace

LONG MonitorOpen(const char16_t* folder) {
  const std::string path = text::ToUtf8(text::View(folder));
  // The second look is for another process that made the folder in between.
  if (!sys::FolderExists(path) && !sys::MakeFolder(path) && !sys::FolderExists(path)) return LONG(sys::LastError());
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  monitor.lines.emplace(sys::JoinPath(path, "monitor.log"), kLargestFile);
  // Appending nothing shows at once whether the file can be written.
  if (!monitor.lines->Append("")) {
    monitor.lines.reset();
    return LONG(sys::LastError());
  }
  monitor.folder = path;
  return 0;
}

LONG MonitorWrite(const char16_t* line, DWORD kind) {
  return MonitorWriteLines(&line, 1, kind);
}

LONG MonitorWriteLines(const char16_t* const* lines, size_t count, DWORD) {
  std::string text;
  for (const char16_t* const line : std::span(lines, count)) {
    const size_t start = text.size();
    text += text::ToUtf8(text::View(line));
    // A line break inside would make two entries of one, so each such character becomes a blank.
    std::replace_if(
        text.begin() + start, text.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    text += '\n';
  }
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  if (!monitor.lines) return ERROR_INVALID_HANDLE;
  return monitor.lines->Append(text) ? 0 : LONG(sys::LastError());
}

LONG MonitorClose() {
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  monitor.folder.clear();
  // The counted messages stay, because the caller's counter runs on from the start of the process.
  monitor.lines.reset();
  return 0;
}

void MonitorCount(const MonitorCounter* counter) {
  Monitor& monitor = TheMonitor();
  const std::lock_guard guard(monitor.lock);
  // While closed, monitor.messages stays behind, so the next update adds the whole difference. The
  // comparison also keeps the unsigned subtraction below from wrapping.
  if (monitor.folder.empty() || !counter || counter->messages <= monitor.messages) return;
  AddToCount(sys::JoinPath(monitor.folder, "processed.txt"), counter->messages - monitor.messages);
  monitor.messages = counter->messages;
}
