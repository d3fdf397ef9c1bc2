/*
 * Appends lines of comma-separated values to a log file that several threads and processes may
 * share. A log is opened by a product's registry settings or by a path, and lives in an object of
 * its own or, for a null pointer, in one for the whole process. A message is checked against the
 * level, formatted, and appended with the file opened just for it. Missing and oversized files are
 * dealt with under a mutex named after the path.
 */
#include "contentservers/csvlog/csvlog.h"

#include <unistd.h>

#include <cstdlib>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace {

constexpr char kHeader[] =
    "Date,Time,Milliseconds,Log Level,Process ID,Thread ID,Event Type,Source,Description\r\n\r\n";
constexpr size_t kLongestMessage = 1024;
constexpr ULONGLONG kLargestFile = 5 * 1024 * 1024;

// Blanks and control characters.
bool IsBlank(char c) {
  return c >= 1 && c <= 32;
}

std::string Trimmed(std::string_view text) {
  while (!text.empty() && IsBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
  return std::string(text);
}

// A given key wins, even if trimming leaves nothing of it. Otherwise the key is looked up by
// folder, and the environment variable is asked just when no folder was named either.
std::string ProductKey(const util::TextArg& given, const util::TextArg& folder) {
  if (!given.empty()) return Trimmed(given.Narrow());
  const std::string place = folder.empty() ? sys::InstallationFolder() : folder.Native();
  std::string key = Trimmed(text::ToUtf8(sys::ProductKey(place)));
  if (key.empty() && folder.empty()) key = text::View(std::getenv("ORVEL_USEKEY"));
  return key;
}

// The extra 1 is the dot: for "scan.csv", 8 - 3 - 1 leaves the four characters of "scan".
std::string WithoutExtension(const std::string& path) {
  const std::string extension = sys::ExtensionOf(path);
  return extension.empty() ? path : path.substr(0, path.size() - extension.size() - 1);
}

// Several writers may find that there is no file, or that it is too large: the lock lets one of them act on it.
class FileChange {
 public:
  explicit FileChange(const std::string& path) : lock_(text::FromUtf8(path)), guard_(lock_) {}

 private:
  sys::NamedMutex lock_;
  std::lock_guard<sys::NamedMutex> guard_;
};

bool StartFile(const std::string& path) {
  const FileChange change(path);
  return sys::FileExists(path) || sys::ReplaceFile(path, kHeader, sys::kGroupFile);
}

// The size is read again under the lock, as another writer may have rolled the file over since
// Write looked. StartFile then takes the same lock a second time, so the named mutex has to admit
// the thread that holds it.
void RollOver(const std::string& path) {
  const FileChange change(path);
  if (sys::FileSize(path).value_or(0) <= kLargestFile) return;
  if (sys::MoveFile(path, WithoutExtension(path) + ".bak", true)) StartFile(path);
}

// Tries again just when the file was missing and StartFile has seen to it. Other errors, such as a
// refused access, return false at once and let Write turn to the thread's own file.
bool OpenToAppend(const std::string& path, sys::File* file) {
  sys::OpenOptions options;
  options.write = options.append = true;
  // The file is missing at first, and for a moment whenever another writer rolls it over.
  do {
    if (file->Open(path, options)) return true;
  } while (sys::LastError() == ERROR_FILE_NOT_FOUND && StartFile(path));
  return false;
}

const char* TypeWord(int level) {
  return level == kCsvLogError ? "error  " : level == kCsvLogWarning ? "warning" : "info   ";
}

}  // namespace

class CCsvFileLog {
 public:
  void Open(const std::string& source, bool locking, const std::string& path, const std::u16string& settings_key) {
    const auto guard = Lock();
    source_ = source;
    locking_ = locking;
    path_ = path;
    settings_key_ = settings_key;
    level_ = ReadLevel();
  }
  void Close() { Open({}, false, {}, {}); }

  void SetLevel(int level) {
    const auto guard = Lock();
    if (!path_.empty()) level_ = level;
  }
  void Refresh() {
    const auto guard = Lock();
    if (!settings_key_.empty()) level_ = ReadLevel();
  }

  // Errors are wanted as long as the log is open, everything else when the level is not 0: the
  // level is a switch, not a threshold.
  bool Wants(int level) const {
    const auto guard = Lock();
    return !path_.empty() && (level == kCsvLogError || level_ != 0);
  }

  bool Write(int level, std::string_view message) {
    const auto guard = Lock();
    sys::File file;
    if (!OpenToAppend(path_, &file) && !OpenToAppend(ThreadPath(), &file)) return false;
    if (!file.Write(FormatLine(level, message))) return false;
    // Measured after the line is in, so a file can pass the limit before it is moved. The path is
    // asked of the file, since it may be the thread's own.
    const bool too_large = file.Size().value_or(0) > kLargestFile;
    const std::string path = file.path();
    file.Close();
    if (too_large) RollOver(path);
    return true;
  }

 private:
  // An empty guard stands for no locking. The guard itself knows whether it holds the mutex, so
  // Open may change locking_ while one is held.
  std::unique_lock<std::mutex> Lock() const {
    return locking_ ? std::unique_lock(state_lock_) : std::unique_lock<std::mutex>();
  }

  // Any number but 0 becomes 1; without a key, or without the value, the level is 0.
  int ReadLevel() const {
    sys::RegKey key;
    if (settings_key_.empty() || key.Open(sys::RegRoot::kLocalMachine, settings_key_) != ERROR_SUCCESS) return 0;
    return key.Number(u"Debug").value_or(0) != 0;
  }

  // For a thread that finds the log in somebody's exclusive use, or may not write to it.
  std::string ThreadPath() const { return WithoutExtension(path_) + text::Format("%08x%08x.log", getpid(), gettid()); }

  std::string FormatLine(int level, std::string_view message) const {
    const text::DateTime now = sys::LocalTime();
    const std::string line =
        text::Format("%04d-%02d-%02d,%02d:%02d:%02d,%03d,%d,\"#%08x\",\"#%08x\",\"%s\",\"%s\",\"%s\"\n", now.year,
                     now.month, now.day, now.hour, now.minute, now.second, now.millisecond, level_, getpid(), gettid(),
                     TypeWord(level), source_, message);
    std::string with_line_ends;
    for (const char c : line) {
      if (c == '\n') with_line_ends += '\r';
      with_line_ends += c;
    }
    return with_line_ends;
  }

  mutable std::mutex state_lock_;
  bool locking_ = false;
  std::string source_;
  std::string path_;
  std::u16string settings_key_;  // empty when the log was opened by its path
  int level_ = 0;
};

namespace {

CCsvFileLog& Chosen(CCsvFileLog* log) {
  static CCsvFileLog process_log;
  return log ? *log : process_log;
}

// Fails before anything is allocated, so *log stays untouched. The file itself is not created
// until the first write. A new log belongs to the caller, who ends it with CsvLogClose.
bool Start(const std::string& source, bool locking, const std::string& path, const std::u16string& settings_key,
           CCsvFileLog** log) {
  if (source.empty() || !sys::FolderExists(sys::FolderOf(path))) return false;
  if (log) *log = new CCsvFileLog;
  Chosen(log ? *log : nullptr).Open(source, locking, path, settings_key);
  return true;
}

}  // namespace

bool CsvLogOpen(const util::TextArg& source, bool locking, const util::TextArg& file_name,
                const util::TextArg& registry_key, const util::TextArg& folder, CCsvFileLog** log) {
  const std::string name = Trimmed(file_name.Native());
  const std::string product = ProductKey(registry_key, folder);
  if (name.empty() || product.empty()) return false;
  const std::u16string settings_key = text::FromAnsi(product) + u"\\Config";
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, settings_key) != ERROR_SUCCESS) return false;
  const std::string log_folder = Trimmed(text::ToUtf8(key.Text(u"LogDir").value_or(u"")));
  if (log_folder.empty()) return false;
  return Start(Trimmed(source.Narrow()), locking, sys::JoinPath(log_folder, name), settings_key, log);
}

// Without a settings key the level starts at 0, so just errors are written until CsvLogSetLevel
// changes it, and CsvLogRefresh has no effect.
bool CsvLogOpenPath(const util::TextArg& source, bool locking, const util::TextArg& path, CCsvFileLog** log) {
  return Start(Trimmed(source.Narrow()), locking, Trimmed(path.Native()), {}, log);
}

void CsvLogClose(CCsvFileLog* log) {
  if (log)
    delete log;
  else
    Chosen(nullptr).Close();
}

void CsvLogSetLevel(int level, CCsvFileLog* log) {
  Chosen(log).SetLevel(level);
}

void CsvLogRefresh(CCsvFileLog* log) {
  Chosen(log).Refresh();
}

bool CsvLogWants(CCsvFileLog* log, int level) {
  return Chosen(log).Wants(level);
}

// An unwanted message counts as success. Blanks at the end are cut so that a message ending in a
// line feed does not break the line before its closing quote.
bool CsvLogWriteArgs(CCsvFileLog* log, int level, std::string_view format, text::Args values) {
  if (!CsvLogWants(log, level)) return true;
  char message[kLongestMessage + 1];
  size_t length = text::FormatArgsTo(message, sizeof message, format, values);
  while (length > 0 && IsBlank(message[length - 1])) --length;
  return Chosen(log).Write(level, {message, length});
}

// The finished text goes on as a value and not as the format; a % in it would otherwise be read as
// a placeholder.
bool CsvLogWriteArgs(CCsvFileLog* log, int level, std::u16string_view format, text::Args values) {
  const std::u16string message = text::FormatArgs(format, values);
  const text::Arg message_value[] = {message};
  return CsvLogWriteArgs(log, level, "%S", message_value);
}
