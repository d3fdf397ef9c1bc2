// A simple debug log for components that need no more: open it by name or by path, add entries, close it.
//
// Texts come in the ANSI code page (names ending in A) or as UTF-16 (W). Without a handle nothing happens. An entry's
// level is its type plus one: error 0, warning 1, information 2.
#pragma once

#include "platform/text/format.h"

struct LogContext;

extern "C" {

// The log-folder setting of the product, or of the files in its directory, places the file. Both may be null; the
// registry key wins. `locking` is that of the logging library: 1, or 2 for a log that several accounts write.
PLATFORM_API int basicInitAutoLoggingA(const char* source, DWORD locking, const char* log_name,
                                       const char* product_registry, const char* product_directory, LogContext** log);
PLATFORM_API int basicInitAutoLoggingW(const char16_t* source, DWORD locking, const char16_t* log_name,
                                       const char16_t* product_registry, const char16_t* product_directory,
                                       LogContext** log);
PLATFORM_API int basicInitLoggingA(const char* source, DWORD locking, const char* log_path, LogContext** log);
PLATFORM_API int basicInitLoggingW(const char16_t* source, DWORD locking, const char16_t* log_path, LogContext** log);
PLATFORM_API void basicTermLogging(LogContext* log);

// A flag silences the log; 0 returns to what the "debug" setting says.
PLATFORM_API void basicEnableLogging(DWORD flag, LogContext* log);
PLATFORM_API void basicRefreshLogging(LogContext* log);
PLATFORM_API int basicIsLogging(const LogContext* log, DWORD type);  // entries of that type

PLATFORM_API int basicAddLogEntryArgsA(LogContext* log, DWORD type, const char* format, text::Args values);
PLATFORM_API int basicAddLogEntryArgsW(LogContext* log, DWORD type, const char16_t* format, text::Args values);

}  // extern "C"

template <class... T>
int basicAddLogEntryA(LogContext* log, DWORD type, const char* format, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return basicAddLogEntryArgsA(log, type, format, text::Args(args, sizeof...(T)));
}
template <class... T>
int basicAddLogEntryW(LogContext* log, DWORD type, const char16_t* format, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return basicAddLogEntryArgsW(log, type, format, text::Args(args, sizeof...(T)));
}
