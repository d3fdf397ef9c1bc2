/*
 * Writes a table of quoted, comma-separated fields in UTF-16: Open empties the file and writes the
 * header, then each Write adds a line. Nothing here matches times to modules, so the caller must
 * pass them in the order of the names given to Open.
 */
#include "mta/statistics.h"

#include "mta/message_info.h"
#include "platform/text/format.h"

namespace {

constexpr size_t kLongestMessageId = 480;

// As it stands between the quotes of a field.
std::u16string FieldText(std::u16string_view text) {
  std::u16string field;
  // The cut comes before the doubling, so it can't split a pair of quotes: a"b becomes a""b.
  for (const char16_t c : BlankControls(text.substr(0, kLongestMessageId))) {
    if (c == u'"') field += c;
    field += c;
  }
  return field;
}

}  // namespace

bool StatisticsFile::Open(const std::string& path, const std::vector<std::u16string>& modules) {
  sys::OpenOptions options;
  options.disposition = sys::Disposition::kCreateAlways;
  options.write = true;
  options.mode = sys::kGroupFile;
  if (!file_.Open(path, options)) return false;
  std::u16string header = u"Message-ID,TotalTime";
  for (const std::u16string& module : modules) header += u',' + module;
  WriteLine(header);
  return true;
}

std::u16string StatisticsFile::Write(std::u16string_view message_id, DWORD total_time, std::span<const DWORD> times) {
  std::u16string line = text::Format(u"\"%s\",\"%lu\"", FieldText(message_id), total_time);
  for (const DWORD time : times) line += text::Format(u",\"%lu\"", time);
  WriteLine(line);
  return line;
}

// UTF-16, whose bytes are written as they lie in memory.
void StatisticsFile::WriteLine(std::u16string_view line) {
  // The end is part of the same write, so a line and its end go to the file together.
  const std::u16string ended = std::u16string(line) + u"\r\n";
  file_.Write(ended.data(), ended.size() * sizeof(char16_t));
}
