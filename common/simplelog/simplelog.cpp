/*
 * Puts a small C interface in front of the logging library. The functions that open a log exist in
 * an ANSI and a UTF-16 form; both lead through templates to one Open, which passes an option
 * string and the values that belong to it. The handle it yields goes to the other functions, which
 * do nothing when it is null.
 */
#include "common/simplelog/simplelog.h"

#include "common/log/context.h"
#include "common/log/log.h"

namespace {

constexpr DWORD kSizeLimit = 0x500000;

// Each value knows its width, so both widths open alike. The handle stays as it is when the open fails.
int Open(LogContext** log, const char* options, std::initializer_list<text::Arg> values) {
  LogContext* opened = nullptr;
  // A missing place for the handle is noticed before anything is opened, since nobody could close
  // that log afterwards.
  if (!log || !LogInitVA(&opened, options, text::Args(values.begin(), values.size()))) return 0;
  *log = opened;
  return 1;
}

// The options name the values in the order in which they are passed, so the two must change
// together.
template <class Char>
int OpenByName(const Char* source, DWORD locking, const Char* name, const Char* registry, const Char* directory,
               LogContext** log) {
  const char* options = registry    ? "%source;%locking;%csvlogname;%CSV Limit;%productregistry"
                        : directory ? "%source;%locking;%csvlogname;%CSV Limit;%productdirectory"
                                    : "%source;%locking;%csvlogname;%CSV Limit";
  // With neither a registry key nor a directory the last value is null, and the shortest option
  // string does not name it.
  return Open(log, options, {source, locking, name, kSizeLimit, registry ? registry : directory});
}

template <class Char>
int OpenByPath(const Char* source, DWORD locking, const Char* path, LogContext** log) {
  return Open(log, "%source;%locking;%csvlogpath;%CSV Limit", {source, locking, path, kSizeLimit});
}

}  // namespace

int basicInitAutoLoggingA(const char* source, DWORD locking, const char* log_name, const char* product_registry,
                          const char* product_directory, LogContext** log) {
  return OpenByName(source, locking, log_name, product_registry, product_directory, log);
}

int basicInitAutoLoggingW(const char16_t* source, DWORD locking, const char16_t* log_name,
                          const char16_t* product_registry, const char16_t* product_directory, LogContext** log) {
  return OpenByName(source, locking, log_name, product_registry, product_directory, log);
}

int basicInitLoggingA(const char* source, DWORD locking, const char* log_path, LogContext** log) {
  return OpenByPath(source, locking, log_path, log);
}

int basicInitLoggingW(const char16_t* source, DWORD locking, const char16_t* log_path, LogContext** log) {
  return OpenByPath(source, locking, log_path, log);
}

// The caller's own pointer keeps its value and must not be used again.
void basicTermLogging(LogContext* log) {
  if (log) LogClose(log);
}

void basicEnableLogging(DWORD flag, LogContext* log) {
  if (log) LogSetLevel(log, flag ? kLogNothing : kLogDebugSetting);
}

// Sets the same level as basicEnableLogging with flag 0, so it also ends a silence.
void basicRefreshLogging(LogContext* log) {
  if (log) LogSetLevel(log, kLogDebugSetting);
}

int basicIsLogging(const LogContext* log, DWORD type) {
  // The level is the type plus one, as in the two functions that add entries: an information, type
  // 2, is checked as level 3.
  return log && !log->Drops(type + 1);
}

int basicAddLogEntryArgsA(LogContext* log, DWORD type, const char* format, text::Args values) {
  return log ? LogWriteVA(log, type, type + 1, nullptr, 0, format, values) : 0;
}

int basicAddLogEntryArgsW(LogContext* log, DWORD type, const char16_t* format, text::Args values) {
  return log ? LogWriteVW(log, type, type + 1, nullptr, 0, format, values) : 0;
}
