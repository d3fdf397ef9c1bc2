/*
 * Implements the exported log functions: it checks the caller's texts, picks the context and hands
 * the work to LogContext. The narrow and wide functions share templates over the character type. A
 * null context stands for default_context, which an open without a context fills and LogClose
 * takes out again. Opening and writing run inside Guarded, where a standard exception becomes a
 * trace and the result 0.
 */
#include "common/log/log.h"

#include "common/log/context.h"
#include "platform/system/trace.h"

namespace {

constexpr size_t kLongestOpenText = 512;
constexpr size_t kLongestFormat = 2048;

std::atomic<LogContext*> default_context = nullptr;

LogContext* OrDefault(LogContext* context) {
  return context ? context : default_context.load(std::memory_order_acquire);
}

// Nothing for a missing text and for one that does not end within `longest` characters.
template <class Char>
std::optional<std::basic_string_view<Char>> Read(const Char* text, size_t longest) {
  // Searches one character more than `longest` to make room for the terminator: with 512, a text
  // of 512 characters passes and one of 513 does not.
  const Char* end = text ? std::char_traits<Char>::find(text, longest + 1, Char()) : nullptr;
  return end ? std::optional(std::basic_string_view<Char>(text, end)) : std::nullopt;
}

// No exception leaves the library: it may be called from anywhere.
template <class Action>
int Guarded(const Action& action) {
  try {
    return action();
  } catch (const std::exception& error) {
    sys::Trace(error.what());
    return 0;
  }
}

// A process default that cannot be opened stays in place, unusable, until it is closed.
template <class Open>
int OpenContext(LogContext** context, const Open& open) {
  return Guarded([&] {
    auto made = std::make_unique<LogContext>();
    LogContext& opened = *made;
    // The default is published before it is opened, so from here on LogClose has to free it. A
    // context meant for the caller stays owned by `made`, which deletes it if the open fails or
    // throws.
    if (!context) default_context = made.release();
    if (!open(opened)) return 0;
    if (context) *context = made.release();
    return 1;
  });
}

template <class Char>
int OpenFromOptions(LogContext** context, const Char* options, text::Args values) {
  if (context) *context = nullptr;
  const auto list = Read(options, kLongestOpenText);
  // A default that failed to open also blocks a second one until LogClose.
  if (!list || (!context && default_context)) return 0;
  return OpenContext(context, [&](LogContext& opened) { return opened.OpenFromOptions(*list, values); });
}

template <class Char>
int OpenExplicit(const Char* source, const Char* path, DWORD outputs, DWORD level, DWORD value,
                 const LogCallbacks* callbacks, DWORD locking, LogContext** context) {
  if (context) *context = nullptr;
  const auto name = Read(source, kLongestOpenText);
  const auto place = Read(path, kLongestOpenText);
  if (!name || !place || (!context && default_context)) return 0;
  return OpenContext(context, [&](LogContext& opened) {
    // The level serves only to refuse the buffered mode and is not passed on. For the default
    // context this refusal comes after publishing, so an unusable default remains.
    return level != kLogErrorContext && opened.OpenExplicit(*name, *place, outputs, value, callbacks, locking);
  });
}

template <class Char>
int Write(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const Char* format,
          text::Args values) {
  context = OrDefault(context);
  // Data and length must come together: ("abc", 3) and (nullptr, 0) pass, ("abc", 0) and (nullptr,
  // 3) fail.
  if (!format || !data != !length || !context || !context->is_open()) return 0;
  // Comes before the format is measured, so a dropped entry succeeds even with a format that is
  // too long.
  if (context->Drops(level)) return 1;
  // The limit applies to the format, not to the text it expands to.
  const auto readable = Read(format, kLongestFormat);
  return readable && Guarded([&] { return context->Write(type, level, data, length, *readable, values); });
}

}  // namespace

int LogInitVA(LogContext** context, const char* options, text::Args values) {
  return OpenFromOptions(context, options, values);
}

int LogInitVW(LogContext** context, const char16_t* options, text::Args values) {
  return OpenFromOptions(context, options, values);
}

int LogInitExA(const char* source, const char* path, DWORD outputs, DWORD level, DWORD value,
               const LogCallbacks* callbacks, DWORD locking, LogContext** context) {
  return OpenExplicit(source, path, outputs, level, value, callbacks, locking, context);
}

int LogInitExW(const char16_t* source, const char16_t* path, DWORD outputs, DWORD level, DWORD value,
               const LogCallbacks* callbacks, DWORD locking, LogContext** context) {
  return OpenExplicit(source, path, outputs, level, value, callbacks, locking, context);
}

int LogClose(LogContext* context) {
  // The exchange empties the default in one step, so two threads closing it at once cannot both
  // get the same pointer.
  const std::unique_ptr<LogContext> closed(context ? context : default_context.exchange(nullptr));
  if (closed) closed->Close();
  return 0;
}

void LogSetLevel(LogContext* context, DWORD level) {
  context = OrDefault(context);
  if (context) context->SetLevel(level);
}

int LogWriteVA(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const char* format,
               text::Args values) {
  return Write(context, type, level, data, length, format, values);
}

int LogWriteVW(LogContext* context, DWORD type, DWORD level, const void* data, DWORD length, const char16_t* format,
               text::Args values) {
  return Write(context, type, level, data, length, format, values);
}
