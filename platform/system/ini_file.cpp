/*
 * Reads and changes INI files directly as text, without building a model of them, so that
 * untouched lines keep their exact bytes. Reading loads the whole file and walks it line by line,
 * with SectionOf and EntryOf deciding what a line means. Writing and deleting go through Change,
 * which locks the folder, reads the file, applies a function to its text and replaces the file.
 * Readers take no lock.
 */
#include "platform/system/ini_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/ini_sections.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

// Compared as UTF-16 so that case is ignored beyond ASCII too: "größe" equals "GRÖßE".
bool SameName(std::string_view a, std::string_view b) {
  return text::EqualNoCase(text::FromUtf8(a), text::FromUtf8(b));
}

// A byte order mark would hide the '[' of a first line such as [First]. The result is a view into
// the caller's text.
std::string_view Clean(std::string_view line) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (line.starts_with(kByteOrderMark)) line.remove_prefix(kByteOrderMark.size());
  return text::Trim(line);
}

std::optional<std::string_view> SectionOf(std::string_view line) {
  line = Clean(line);
  if (!line.starts_with('[')) return std::nullopt;
  line.remove_prefix(1);
  // What follows the bracket is ignored, so "[ SECOND ] rest" names SECOND. Without a closing
  // bracket, the rest of the line is the name.
  return text::Trim(line.substr(0, line.find(']')));
}

struct Entry {
  std::string_view key;
  std::string_view value;
};
std::optional<Entry> EntryOf(std::string_view line) {
  line = Clean(line);
  // The first equals sign divides, so "spaced = c = d" has the value "c = d".
  const size_t equals = line.find('=');
  if (line.starts_with(';') || equals == line.npos) return std::nullopt;
  std::string_view value = text::Trim(line.substr(equals + 1));
  // Blanks outside the quotes are gone by now, those inside stay. The size check keeps a single
  // quote character from counting as its own pair.
  if (value.size() >= 2 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'')) {
    value = value.substr(1, value.size() - 2);
  }
  return Entry{text::Trim(line.substr(0, equals)), value};
}

// The line that starts at `begin`, with its line break.
std::string_view LineAt(std::string_view content, size_t begin) {
  const size_t end = content.find('\n', begin);
  // The result is not empty while `begin` lies inside the content, so loops that advance by its
  // size come to an end.
  return content.substr(begin, end == content.npos ? end : end + 1 - begin);
}

// Where a key stands, or where a new one goes: behind the last line of its section that isn't blank.
struct KeyLine {
  size_t begin;
  size_t length = 0;  // of the key's line, 0 when there is none
  bool has_section = false;
};
// Sections of the same name count as one, and the first matching key wins. Without the section,
// `begin` stays at the end of the content.
KeyLine FindKey(std::string_view content, std::string_view section, std::string_view key) {
  KeyLine found{.begin = content.size()};
  bool inside = false;
  for (size_t begin = 0; begin < content.size();) {
    const std::string_view line = LineAt(content, begin);
    if (const auto name = SectionOf(line)) {
      inside = SameName(*name, section);
    } else if (const auto entry = EntryOf(line); inside && entry && SameName(entry->key, key)) {
      return {begin, line.size(), true};
    }
    begin += line.size();
    // `begin` is already behind the line here. The header counts as a line too, so a section
    // without entries gets its first one right below it.
    if (inside && !Clean(line).empty()) found = {.begin = begin, .has_section = true};
  }
  return found;
}

// Comments behind the section's last entry stay: they are about what follows.
std::string WithoutSection(std::string_view content, std::string_view section) {
  std::string result;
  std::string behind_last_entry;
  bool inside = false;
  for (size_t begin = 0; begin < content.size();) {
    const std::string_view line = LineAt(content, begin);
    begin += line.size();
    if (const auto name = SectionOf(line)) {
      // Lines held back since the last entry turn out to belong to what follows, so they are kept,
      // even when the next header names the same section again.
      result += std::exchange(behind_last_entry, {});
      inside = SameName(*name, section);
      if (inside) continue;
    }
    if (!inside) {
      result += line;
    } else if (EntryOf(line)) {
      // Another entry follows, so the lines held back stood between entries and go with the
      // section.
      behind_last_entry.clear();
    } else {
      behind_last_entry += line;
    }
  }
  return result + behind_last_entry;
}

// The line for an entry, or nothing when it would not read back as the same one.
std::optional<std::string> MakeLine(std::string_view key, std::string_view value) {
  // Tried plain first, then in quotes. The value " 10 " would read back as "10" when plain, so it
  // gets quotes. A key such as "x=y" or ";x" fails both ways.
  for (const char* quote : {"", "\""}) {
    std::string line = std::string(key) + "=" + quote + std::string(value) + quote;
    const auto entry = EntryOf(line);
    const bool one_line = line.find_first_of("\r\n") == line.npos && !SectionOf(line);
    if (one_line && entry && !key.empty() && entry->key == key && entry->value == value) return line;
  }
  return std::nullopt;
}

// Keeps other writers of the folder's INI files away. The file itself can't be locked for it, since each change puts a
// new one into its place.
class WriterLock {
 public:
  explicit WriterLock(const std::string& path) {
    const std::string folder = FolderOf(path);
    descriptor_ = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // The lock belongs to this one opening of the folder, so it also keeps threads of the same
    // process apart. A wait that a signal interrupts is taken up again.
    is_held_ = descriptor_ >= 0 && TEMP_FAILURE_RETRY(flock(descriptor_, LOCK_EX)) == 0;
    if (!is_held_) FailWithErrno(path);
  }
  ~WriterLock() {
    // Closing alone would not release the lock while a process forked in the meantime still has
    // the descriptor.
    if (is_held_) flock(descriptor_, LOCK_UN);
    if (descriptor_ >= 0) close(descriptor_);
  }
  bool is_held() const { return is_held_; }

 private:
  int descriptor_;
  bool is_held_;
};

bool Change(const std::string& path, const std::function<std::string(std::string)>& change) {
  WriterLock lock(path);
  if (!lock.is_held()) return false;
  std::optional<std::string> content = ReadWholeFile(path);
  // A missing file counts as empty. After another error the old content is unknown, and going on
  // would replace it with the new entry alone.
  if (!content && LastError() != ERROR_FILE_NOT_FOUND) return false;
  const std::string changed = change(content.value_or(""));
  // Unchanged text is not written, so deleting from a missing file does not create one.
  return changed == content.value_or("") || ReplaceFile(path, changed);
}

}  // namespace

std::optional<std::string> ReadIniValue(const std::string& path, std::string_view section, std::string_view key) {
  const std::optional<std::string> content = ReadWholeFile(path);
  if (!content) return std::nullopt;
  const KeyLine found = FindKey(*content, section, text::Trim(key));
  if (found.length == 0) return std::nullopt;
  // A length other than 0 means that FindKey has parsed this line as an entry, so EntryOf has a
  // result.
  return std::string(EntryOf(LineAt(*content, found.begin))->value);
}

std::optional<std::vector<std::string>> ReadIniSections(const std::string& path) {
  const std::optional<std::string> content = ReadWholeFile(path);
  if (!content) return std::nullopt;
  std::vector<std::string> names;
  for (size_t begin = 0; begin < content->size();) {
    const std::string_view line = LineAt(*content, begin);
    if (const auto name = SectionOf(line)) names.emplace_back(*name);
    begin += line.size();
  }
  return names;
}

bool WriteIniValue(const std::string& path, std::string_view section, std::string_view key, std::string_view value) {
  const std::optional<std::string> entry = MakeLine(key, value);
  const std::string header = "[" + std::string(section) + "]";
  // The header must read back as the same name: "a]" would become "a", and blanks at the ends
  // would be lost.
  if (!entry || section.empty() || SectionOf(header) != section || section.find_first_of("\r\n") != section.npos) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return false;
  }
  return Change(path, [&](std::string content) {
    const std::string line_break = LineAt(content, 0).ends_with("\r\n") ? "\r\n" : "\n";
    // Must come before FindKey, which counts positions in this text. Otherwise new text would join
    // a last line that has no line break.
    if (!content.empty() && !content.ends_with('\n')) content += line_break;
    const KeyLine found = FindKey(content, section, key);
    const std::string new_section = found.has_section ? "" : header + line_break;
    // With length 0 this inserts; otherwise it replaces the old line together with its line break.
    return content.replace(found.begin, found.length, new_section + *entry + line_break);
  });
}

bool DeleteIniValue(const std::string& path, std::string_view section, std::string_view key) {
  return Change(path, [&](std::string content) {
    // A key may stand in its section several times. If only the first went, the next one would
    // come to light for readers.
    for (;;) {
      const KeyLine found = FindKey(content, section, text::Trim(key));
      if (found.length == 0) return content;
      content.erase(found.begin, found.length);
    }
  });
}

bool DeleteIniSection(const std::string& path, std::string_view section) {
  return Change(path, [&](const std::string& content) { return WithoutSection(content, section); });
}

}  // namespace sys
