/*
 * One log context is guarded by a shared mutex, and the level is kept beside it as an atomic, so
 * that an unwanted line is dropped without a lock or formatting. WriteArgs hands each line to the
 * log, and WriteError sends its block through it line by line.
 */
#include "common/context/line_log.h"

#include "platform/text/convert.h"

bool LineLog::Open(std::u16string_view source, const std::string& path, DWORD size_limit, DWORD level) {
  const std::unique_lock hold(context_lock_);
  if (!LogInitW(&context_, u"%Source; %Output Type; %Log Level; %CSV Log Path; %Locking; %CSV Limit", source,
                kLogToFile, 1, text::FromUtf8(path), 1, size_limit)) {
    context_ = nullptr;
    return false;
  }
  LogSetLevel(context_, level);
  level_ = level;
  return true;
}

void LineLog::Close() {
  const std::unique_lock hold(context_lock_);
  // Turns new writers away early. One that has already passed the level check finds context_ null
  // once it gets the lock.
  level_ = 0;
  if (context_) LogClose(std::exchange(context_, nullptr));
}

void LineLog::SetLevel(DWORD level) {
  const std::shared_lock hold(context_lock_);
  if (!context_) return;
  LogSetLevel(context_, level);
  level_ = level;
}

void LineLog::WriteArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) {
  if (!LogsLevel(level)) return;
  // Formatted before the lock is taken, to hold it briefly.
  char16_t line[kLogLineRoom];
  const std::u16string_view written(line, text::FormatArgsTo(line, kLogLineRoom, format, values));
  const std::shared_lock hold(context_lock_);
  // The line is passed as a value for "%s", so a percent sign in it is not read as a format.
  if (context_) LogWriteW(context_, type, level, nullptr, 0, u"%s", written);
}

void LineLog::WriteError(const _com_error& error, std::u16string_view frame, std::u16string_view rule) {
  Write(kLogError, 1, frame);
  Write(kLogError, 1, u"# _com_error");
  Write(kLogError, 1, rule);
  Write(kLogError, 1, u"# HRESULT       : [0x%X]", error.Error());
  Write(kLogError, 1, u"# Description   : [%s]", error.Description());
  Write(kLogError, 1, u"# Error Message : [%s]", error.ErrorMessage());
  Write(kLogError, 1, frame);
}
