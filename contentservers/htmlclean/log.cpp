/*
 * Keeps one log context for the process behind a mutex, together with a count of the LogUser
 * objects alive. OpenLog goes from the ini file to a registry key, takes the folder and the level
 * from there, and swaps the new context in. WriteLog formats a line, borrows the current context
 * under the lock and writes after releasing it. With no context open, information still reaches
 * the trace, while warnings and errors leave nothing.
 */
#include "contentservers/htmlclean/log.h"

#include <memory>
#include <mutex>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace htmlclean {
namespace {

constexpr DWORD kSizeLimit = 5'000'000;
constexpr size_t kLongestLine = 1023;

struct ProcessLog {
  std::mutex lock;
  int users = 0;
  std::shared_ptr<LogContext> context;
};

ProcessLog& TheLog() {
  static ProcessLog log;
  return log;
}

// Whoever still writes to the earlier one holds it until the line is written.
void Replace(std::shared_ptr<LogContext> context) {
  ProcessLog& log = TheLog();
  std::lock_guard guard(log.lock);
  // The earlier context moves into the parameter, which outlives the guard, so a LogClose that
  // falls due here runs without the lock.
  log.context.swap(context);
}

std::shared_ptr<LogContext> Current() {
  ProcessLog& log = TheLog();
  std::lock_guard guard(log.lock);
  return log.context;
}

}  // namespace

LogUser::LogUser() {
  ProcessLog& log = TheLog();
  std::lock_guard guard(log.lock);
  ++log.users;
}

LogUser::~LogUser() {
  ProcessLog& log = TheLog();
  std::lock_guard guard(log.lock);
  if (--log.users == 0) log.context.reset();
}

HRESULT OpenLog(const std::string& ini_path, const char* source) {
  if (ini_path.empty()) return E_INVALIDARG;
  const std::string product = sys::ReadIniValue(ini_path, "registrykey", "usekey").value_or("");
  sys::RegKey key;
  const DWORD error = product.empty() ? ERROR_FILE_NOT_FOUND
                                      : key.Open(sys::RegRoot::kLocalMachine, text::FromAnsi(product) + u"\\Config");
  if (error != ERROR_SUCCESS) return HRESULT_FROM_WIN32(error);
  const std::string folder = text::ToUtf8(key.Text(u"LogDir").value_or(u""));
  const std::optional<DWORD> debug = key.Number(u"Debug");
  // This tests whether the number is there, not its value: a Debug of 0 is valid and gives level 1
  // below.
  if (folder.empty() || !debug) return HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
  if (!sys::FolderExists(folder)) return HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND);

  const std::string path = "path://" + sys::JoinPath(folder, std::string(source) + ".orvel_log.txt");
  LogContext* context = nullptr;
  if (!LogInitExA(source, path.c_str(), kLogToFile, 1, kSizeLimit, nullptr, 1, &context)) return E_FAIL;
  LogSetLevel(context, *debug != 0 ? 3 : 1);
  Replace({context, LogClose});
  return S_OK;
}

void WriteLog(LogEntryType type, const char* format, text::Args values) {
  char line[kLongestLine + 1];
  text::FormatArgsTo(line, sizeof line, format, values);
  if (type == kLogInfo) sys::Trace(std::string("log_i ") + line);
  if (const std::shared_ptr<LogContext> log = Current()) {
    // The finished line goes in as a value, since a percent sign in it would otherwise be read as
    // a format.
    LogWriteA(log.get(), type, type + 1, nullptr, 0, "%s", line);
  }
}

}  // namespace htmlclean
