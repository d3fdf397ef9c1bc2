// Logs: a component opens a log context and writes entries to it, each with a type, a level, a printf text and
// optionally a block of raw bytes. A context writes a CSV file, calls functions of the caller, or both.
//
// Texts come in the ANSI code page (names ending in A) or as UTF-16 (W). Results are non-zero for success. Without a
// context a call means the process default context; each copy of the library has one of its own.
#pragma once

#include "platform/text/format.h"

#ifdef BUILDING_ORVEL_LOG
#define LOG_API __attribute__((visibility("default")))
#else
#define LOG_API
#endif

enum LogEntryType : DWORD { kLogError = 0, kLogWarning = 1, kLogInfo = 2, kLogSection = 3 };

enum LogOutput : DWORD { kLogToFile = 2, kLogToCallbacks = 4 };

enum LogLevel : DWORD {
  kLogNothing = 0,
  kLogErrorContext = 4,         // entries reach the file only when an error follows them in their section
  kLogDebugSetting = DWORD(-1)  // what the "debug" setting of the source says: 3 when it is on, else 1
};

struct LogContext;

// Functions of the caller that get a context's entries; each may be missing. A result of 0 is a failure.
struct LogCallbacks {
  int (*open_a)(const char* source, const char* path, DWORD value, void* user_data);
  int (*open_w)(const char16_t* source, const char16_t* path, DWORD value, void* user_data);
  int (*close)(void* user_data);
  int (*write_a)(void* user_data, DWORD type, DWORD level, const void* data, DWORD length, const char* text);
  int (*write_w)(void* user_data, DWORD type, DWORD level, const void* data, DWORD length, const char16_t* text);
  void (*reserved)();
  int (*open_options_a)(void* user_data, const char* options, text::Args values);
  int (*open_options_w)(void* user_data, const char16_t* options, text::Args values);
};

extern "C" {

// Opens a context from a list of option names separated by semicolons, with one value for each name at its place. It
// becomes the process default when `context` is null.
LOG_API int LogInitVA(LogContext** context, const char* options, text::Args values);
LOG_API int LogInitVW(LogContext** context, const char16_t* options, text::Args values);

// `path` is "path://" and a full path, or a name for a file in the log folder. `value` is the size limit in bytes, 0
// for none. The level is that of the "debug" setting whatever is passed; call LogSetLevel afterwards for another one.
LOG_API int LogInitExA(const char* source, const char* path, DWORD outputs, DWORD level, DWORD value,
                       const LogCallbacks* callbacks, DWORD locking, LogContext** context);
LOG_API int LogInitExW(const char16_t* source, const char16_t* path, DWORD outputs, DWORD level, DWORD value,
                       const LogCallbacks* callbacks, DWORD locking, LogContext** context);

LOG_API int LogClose(LogContext* context);
LOG_API void LogSetLevel(LogContext* context, DWORD level);

// An entry above the context's level is dropped, which is a success.
LOG_API int LogWriteVA(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const char* format,
                       text::Args values);
LOG_API int LogWriteVW(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length,
                       const char16_t* format, text::Args values);

}  // extern "C"

template <class... T>
int LogInitA(LogContext** context, const char* options, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return LogInitVA(context, options, text::Args(args, sizeof...(T)));
}
template <class... T>
int LogInitW(LogContext** context, const char16_t* options, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return LogInitVW(context, options, text::Args(args, sizeof...(T)));
}
template <class... T>
int LogWriteA(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const char* format,
              const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return LogWriteVA(context, type, level, data, length, format, text::Args(args, sizeof...(T)));
}
template <class... T>
int LogWriteW(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const char16_t* format,
              const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return LogWriteVW(context, type, level, data, length, format, text::Args(args, sizeof...(T)));
}

// LogDefaultError1A(data, length, format, values...) and its like write to the process default context.
#define LOG_DEFAULT_SHORTCUTS(name, type, level)                                                               \
  template <class... T>                                                                                        \
  int LogDefault##name##level##A(const void* data, DWORD length, const char* format, const T&... values) {     \
    return LogWriteA(nullptr, type, level, data, length, format, values...);                                   \
  }                                                                                                            \
  template <class... T>                                                                                        \
  int LogDefault##name##level##W(const void* data, DWORD length, const char16_t* format, const T&... values) { \
    return LogWriteW(nullptr, type, level, data, length, format, values...);                                   \
  }
LOG_DEFAULT_SHORTCUTS(Error, kLogError, 1)
LOG_DEFAULT_SHORTCUTS(Error, kLogError, 2)
LOG_DEFAULT_SHORTCUTS(Error, kLogError, 3)
LOG_DEFAULT_SHORTCUTS(Warning, kLogWarning, 1)
LOG_DEFAULT_SHORTCUTS(Warning, kLogWarning, 2)
LOG_DEFAULT_SHORTCUTS(Warning, kLogWarning, 3)
LOG_DEFAULT_SHORTCUTS(Info, kLogInfo, 1)
LOG_DEFAULT_SHORTCUTS(Info, kLogInfo, 2)
LOG_DEFAULT_SHORTCUTS(Info, kLogInfo, 3)
#undef LOG_DEFAULT_SHORTCUTS
