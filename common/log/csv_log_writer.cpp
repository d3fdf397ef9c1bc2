/*
 * Turns log entries into CSV rows and appends them to a log file. WriteEntry formats the row and
 * its dump without a lock, then stamps the time and writes under files_lock_, which thus guards
 * both files and the time kept from the last entry. While buffer_path_ is empty, lines go straight
 * to log_; otherwise WriteBuffered holds them in a temporary file until an error makes FlushBuffer
 * copy them over. One of the Configure functions has to set the place and the source beforehand,
 * and neither takes the lock.
 */
#include "common/log/csv_log_writer.h"

#include <pthread.h>
#include <unistd.h>

#include "common/log/log.h"
#include "common/util/dump.h"
#include "common/util/utf8.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace logging {
namespace {

constexpr size_t kLongestRow = 4095;
constexpr DWORD kLongestDump = 4096;
constexpr size_t kFlushedAtOnce = 1 << 20;

// Looks for the dot in the file name alone: "two.csv" stays as it is, while "/a.b/one" becomes
// "/a.b/one.orvel_log.txt".
std::string WithExtension(const std::string& path) {
  return sys::FileNameOf(path).find('.') == std::string::npos ? path + ".orvel_log.txt" : path;
}

const char* TypeWord(DWORD type) {
  // Indexed by LogEntryType, so the order must follow that enum. The blanks pad each word to seven
  // characters.
  static constexpr const char* kWords[] = {"error  ", "warning", "info   ", "section"};
  return type < std::size(kWords) ? kWords[type] : "n/a";
}

// The columns that name the writing process and thread. They are made once a thread, and again in a forked process.
const char* WriterColumns() {
  static thread_local char columns[32];  // no string: entries are still written while the process ends
  // The child handler runs in the thread that called fork, the one thread the child has, so
  // clearing its own columns is enough. If the registration fails, the columns are made anew on
  // every call, since a child could otherwise keep its parent's ids.
  static const int forgets_in_child = pthread_atfork(nullptr, nullptr, [] { columns[0] = '\0'; });
  if (!columns[0] || forgets_in_child != 0) {
    text::FormatTo(columns, sizeof columns, ",\"#%08x\",\"#%08x\",\"", getpid(), gettid());
  }
  return columns;
}

// In UTF-8 unit by unit, with a blank for each control character.
void AppendText(std::string* line, std::u16string_view text) {
  // Line breaks turn into blanks too, which keeps a text of several lines in one row.
  for (const char16_t unit : text) {
    if (unit >= 0x20 && unit < 0x7F) {
      *line += char(unit);
    } else if (unit < 0xA0) {
      *line += ' ';
    } else {
      util::HlpUtf8AppendUtf16(*line, {&unit, 1});
    }
  }
}

std::string FormatDump(const void* data, DWORD length) {
  return text::Format("Raw data: [Address:#%08x] [Length:%4d]\r\n", data, length) + util::DumpRows(data, length) +
         "\r\n";
}

}  // namespace

bool CsvLogWriter::ConfigureFromOptions(const Options& options, const LogSettings& settings, bool buffered) {
  const bool by_path = options.Has("%csvlogpath");
  if (by_path == options.Has("%csvlogname")) return false;
  if (by_path && (options.Has("%productdirectory") || options.Has("%productregistry"))) return false;
  const auto place = options.Text(by_path ? "%csvlogpath" : "%csvlogname");
  const auto size_limit = options.Number("%csvlimit", 0);
  if (!place || !size_limit) return false;

  const std::string file = WithExtension(text::ToUtf8(*place));
  std::string path = by_path ? file : sys::JoinPath(settings.LogFolder(), file);
  // A log folder that is not absolute is dropped altogether: with "logs" the file lands in the
  // installation folder itself, not in a "logs" folder below it.
  if (!by_path && !path.starts_with('/')) path = sys::JoinPath(sys::InstallationFolder(), file);
  log_.SetPlace(path, *size_limit);
  source_ = text::FromUtf8(settings.source);
  // The buffer lies beside the log; the ids in its name keep it apart from those of other
  // processes and threads.
  if (buffered) buffer_path_ = text::Format("%s.%x.%x.tmp", path, getpid(), gettid());
  return true;
}

void CsvLogWriter::ConfigureExplicit(const LogSettings& settings, const std::string& path, DWORD size_limit) {
  constexpr std::string_view kFullPath = "path://";
  std::string place = path;
  if (!place.starts_with(kFullPath)) {
    const std::string folder = ProductLogFolder();
    place = sys::JoinPath(folder.empty() ? sys::InstallationFolder() : folder, place);
  } else {
    place.erase(0, kFullPath.size());
  }
  log_.SetPlace(WithExtension(place), size_limit);
  source_ = text::FromUtf8(settings.source);
}

bool CsvLogWriter::WriteEntry(DWORD type, DWORD level, const void* data, DWORD length, std::u16string_view text) {
  std::string lines = FormatRow(type, level, text);
  // The head of the dump shows the capped length, so 5000 bytes are announced as 4096.
  if (data) lines += FormatDump(data, std::min(length, kLongestDump));
  std::lock_guard guard(files_lock_);
  StampTime(&lines);
  return buffer_path_.empty() ? log_.Append(lines) : WriteBuffered(type, lines);
}

// The row with room for its time.
std::string CsvLogWriter::FormatRow(DWORD type, DWORD level, std::u16string_view text) const {
  std::string row;
  row.reserve(kTimeSize + 64 + source_.size() + text.size());
  row.assign(kTimeSize, ' ');
  row += std::to_string(int(level));
  row += WriterColumns();
  row += TypeWord(type);
  row += "\",\"";
  // The 3 is the separator between source and text. With a one-digit level and the source "A1", 61
  // characters come before the source, which leaves 4095 - 61 - 2 - 3 = 4029 for the text. The
  // count is in UTF-16 units, so a text beyond ASCII can make the row longer in bytes.
  const size_t room = kLongestRow - row.size() - source_.size() - 3;
  AppendText(&row, source_);
  row += "\",\"";
  AppendText(&row, text.substr(0, room));
  if (text.size() < room) row += '"';
  row += "\r\n";
  return row;
}

// An entry gets its time when its turn to be written has come, so times never go back in a log.
void CsvLogWriter::StampTime(std::string* lines) {
  constexpr text::FileTime kMillisecond = 10'000;
  const text::FileTime now = sys::Now() / kMillisecond;
  // The conversion to local time runs only when the second changes; otherwise just the
  // milliseconds below are replaced.
  if (now / 1000 != second_) {
    second_ = now / 1000;
    const text::DateTime local = text::ToLocal(now * kMillisecond);
    text::FormatTo(time_, sizeof time_, "%04d-%02d-%02d,%02d:%02d:%02d,000,", local.year, local.month, local.day,
                   local.hour, local.minute, local.second);
  }
  // Fills positions 22, 21 and 20 from the last digit on: 123 gives '3', '2', '1'. Position 23
  // keeps its comma.
  for (DWORD digits = now % 1000, at = kTimeSize - 2; at > kTimeSize - 5; --at, digits /= 10) {
    time_[at] = char('0' + digits % 10);
  }
  lines->replace(0, kTimeSize, time_, kTimeSize);
}

// An error brings with it what its section wrote before; a new section forgets it.
bool CsvLogWriter::WriteBuffered(DWORD type, std::string_view lines) {
  // Opened even for an entry that is only held back, so a log that cannot be opened is reported at
  // once.
  if (!log_.Open()) return false;
  // Closing deletes the file, and the held entries with it.
  if (type == kLogSection) buffer_.Close();
  if (!buffer_.is_open()) {
    if (type == kLogError) return log_.Append(lines);
    sys::OpenOptions options;
    options.disposition = sys::Disposition::kCreateAlways;
    options.write = options.delete_on_close = true;
    if (!buffer_.Open(buffer_path_, options)) return false;
  }
  // An error joins the buffer before the flush, so it follows its section's earlier entries in the
  // log.
  const bool done = buffer_.Write(lines) && (type != kLogError || FlushBuffer());
  if (!done) buffer_.Close();
  return done;
}

bool CsvLogWriter::FlushBuffer() {
  const auto size = buffer_.Size();
  if (!size) return false;
  for (ULONGLONG done = 0; done < *size;) {
    std::string lines(std::min<ULONGLONG>(*size - done, kFlushedAtOnce), '\0');
    if (!buffer_.Seek(done, SEEK_SET) || buffer_.Read(lines.data(), lines.size()) != lines.size()) return false;
    // Cuts the piece after its last whole line; the next one starts there. The loop needs a line
    // feed in each piece: without one, npos + 1 gives 0 and `done` would not move.
    lines.resize(lines.rfind('\n') + 1);
    if (!log_.Append(lines)) return false;
    done += lines.size();
  }
  // The buffer stays open and empty, so later entries of the section wait for the next error.
  return buffer_.Seek(0, SEEK_SET) && buffer_.SetSize(0);
}

void CsvLogWriter::CloseFiles() {
  std::lock_guard guard(files_lock_);
  log_.Close();
  buffer_.Close();
}

}  // namespace logging
