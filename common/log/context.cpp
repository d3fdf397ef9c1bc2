/*
 * Opens a log in one of two ways, then formats each entry once and sends it to the file, to
 * callbacks or to both. Both ways of opening settle the outputs, settings, level and lock, and set
 * open_ only at the end. Write uses the lock without asking whether there is one, so an open has
 * to succeed before it.
 */
#include "common/log/context.h"

#include "common/log/options.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace {

constexpr size_t kLongestEntry = 4095;

std::u16string ToWide(std::string_view ansi) {
  return text::FromAnsi(ansi);
}
std::u16string_view ToWide(std::u16string_view text) {
  return text;
}

// The callback of the call's width.
template <class Char, class Narrow, class Wide>
auto OfWidth(Narrow narrow, Wide wide) {
  // The two callbacks may differ in type, so the other return has to be discarded at compile time
  // for auto to have one type.
  if constexpr (sizeof(Char) == 1) {
    return narrow;
  } else {
    return wide;
  }
}

}  // namespace

template <class Char>
bool LogContext::OpenFromOptions(std::basic_string_view<Char> list, text::Args values) {
  const logging::Options options(text::ToUtf8(ToWide(list)), values);
  settings_ = logging::LogSettings::FromOptions(options);
  const auto level = options.Number("%loglevel", 1);
  const auto outputs = options.Number("%outputtype", kLogToFile);
  const auto locking = options.Number("%locking", 0);
  const auto* callbacks = static_cast<const LogCallbacks*>(options.Pointer("%userfunctions"));
  if (!settings_ || !level || !outputs || !locking || !SetOutputs(*outputs, callbacks, *locking)) return false;

  SetLevel(kLogDebugSetting);
  // SetLevel has just chosen 3 or 1 from the debug setting. At 3 nothing up to that level is
  // dropped, so entries are held back for an error only at 1.
  if (*level == kLogErrorContext && Drops(3)) level_ = kLogErrorContext;

  const bool to_file = outputs_ & kLogToFile;
  if (to_file && !file_.ConfigureFromOptions(options, *settings_, level_ == kLogErrorContext)) return false;
  const auto open = OfWidth<Char>(callbacks_.open_options_a, callbacks_.open_options_w);
  if (open && !open(this, list.data(), values)) return false;
  lock_.emplace(to_file ? u"" : text::FromUtf8(settings_->source));
  open_ = true;
  return true;
}

template <class Char>
bool LogContext::OpenExplicit(std::basic_string_view<Char> source, std::basic_string_view<Char> path, DWORD outputs,
                              DWORD value, const LogCallbacks* callbacks, DWORD locking) {
  if (!SetOutputs(outputs, callbacks, locking)) return false;
  settings_.emplace(ToWide(source));
  SetLevel(kLogDebugSetting);

  const std::string place = text::ToUtf8(ToWide(path));
  lock_.emplace(text::FromUtf8(sys::FileNameOf(place)));
  if (outputs_ & kLogToFile) file_.ConfigureExplicit(*settings_, place, value);
  const auto open = OfWidth<Char>(callbacks_.open_a, callbacks_.open_w);
  if (open && !open(source.data(), path.data(), value, this)) return false;
  open_ = true;
  return true;
}

bool LogContext::SetOutputs(DWORD outputs, const LogCallbacks* callbacks, DWORD locking) {
  outputs_ = outputs & (kLogToFile | kLogToCallbacks);
  locking_ = locking;
  // A copy is kept, so the caller's structure need not outlive the open.
  if (outputs_ & kLogToCallbacks && callbacks) callbacks_ = *callbacks;
  // With neither of the two outputs chosen, or a locking value above 2, the open fails.
  return outputs_ != 0 && locking <= 2;
}

void LogContext::Close() {
  file_.CloseFiles();
  // A log whose open failed gets no close callback, though its files are closed all the same.
  if (open_ && callbacks_.close) callbacks_.close(this);
  open_ = false;
}

void LogContext::SetLevel(DWORD level) {
  // Holding entries back can be neither begun nor ended here; OpenFromOptions sets that level
  // itself.
  if (level == kLogErrorContext || level_ == kLogErrorContext || !settings_) return;
  if (level == kLogDebugSetting) {
    level_ = settings_->DebugIsOn() ? 3 : 1;
  } else {
    level_ = level <= 3 ? level : 1;
  }
}

template <class Char>
bool LogContext::Write(DWORD type, DWORD level, const void* data, DWORD length, std::basic_string_view<Char> format,
                       text::Args values) {
  // The extra place is for the terminating zero, which the callbacks need because they get the
  // bare array.
  Char entry[kLongestEntry + 1];
  const std::basic_string_view<Char> written(entry, text::FormatArgsTo(entry, std::size(entry), format, values));

  util::CHlpMutexLock guard(*lock_);
  // With locking 0, and for all but errors while entries are held back, the lock is given up
  // before anything is written.
  if (locking_ == 0 || (level_ == kLogErrorContext && type != kLogError)) guard.Unlock();

  // When the file cannot be written, the callback is not called either.
  if (outputs_ & kLogToFile && !file_.WriteEntry(type, level, data, length, ToWide(written))) return false;
  const auto write = OfWidth<Char>(callbacks_.write_a, callbacks_.write_w);
  return !write || write(this, type, level, data, length, entry) != 0;
}

// The templates are defined here, so other files can link only to the two widths instantiated
// below.
template bool LogContext::OpenFromOptions(std::string_view, text::Args);
template bool LogContext::OpenFromOptions(std::u16string_view, text::Args);
template bool LogContext::OpenExplicit(std::string_view, std::string_view, DWORD, DWORD, const LogCallbacks*, DWORD);
template bool LogContext::OpenExplicit(std::u16string_view, std::u16string_view, DWORD, DWORD, const LogCallbacks*,
                                       DWORD);
template bool LogContext::Write(DWORD, DWORD, const void*, DWORD, std::string_view, text::Args);
template bool LogContext::Write(DWORD, DWORD, const void*, DWORD, std::u16string_view, text::Args);
