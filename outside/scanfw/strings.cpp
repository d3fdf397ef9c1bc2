/*
 * Reads a file of keyed texts into a map and copies single texts into buffers of the caller. The
 * caller owns the table from VeskInitW to VeskUninit. Both lookups go through Find and then Put,
 * which checks everything before it writes, so that a failure leaves the buffer alone.
 */
#include "outside/scanfw/strings.h"

#include <map>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

struct StringTable {
  // Keys that differ only in case are the same key.
  std::map<std::u16string, std::u16string, text::LessNoCase> texts;
};

namespace {

std::u16string Unescape(std::u16string_view written) {
  std::u16string text;
  for (size_t i = 0; i < written.size(); ++i) {
    // A backslash at the very end has nothing to escape and is kept.
    const bool is_escape = written[i] == '\\' && i + 1 < written.size();
    if (is_escape) ++i;
    text += is_escape && written[i] == 'n' ? u'\n' : written[i];
  }
  return text;
}

// The first = divides the line, so a text may contain more of them. Trimming also removes the \r
// of a Windows line end, and comes before Unescape so that a written \n at the end survives. Of
// two lines with the same key the first counts.
void AddLine(std::u16string_view line, StringTable* table) {
  const size_t equals = line.find('=');
  if (line.starts_with('#') || equals == line.npos) return;
  table->texts.emplace(text::Trim(line.substr(0, equals)), Unescape(text::Trim(line.substr(equals + 1))));
}

const std::u16string* Find(const StringTable* table, const char16_t* key) {
  if (!table) return nullptr;
  const auto text = table->texts.find(text::View(key));
  return text == table->texts.end() ? nullptr : &text->second;
}

int Put(const std::u16string& text, char16_t* buffer, DWORD room) {
  // Equal is too little, for the zero needs a place: 9 characters take a room of 10.
  if (!buffer || text.size() >= room) return 0;
  text.copy(buffer, text.size());
  buffer[text.size()] = 0;
  return 1;
}

}  // namespace

int VeskInitW(StringTable** table, const char16_t* name, const char16_t* folder) {
  if (!table) return 0;
  *table = nullptr;
  const std::string file = text::ToUtf8(text::View(name)) + ".strings";
  const auto content = sys::ReadWholeFile(sys::JoinPath(text::ToUtf8(text::View(folder)), file));
  if (!content) return 0;
  *table = new StringTable;
  const std::u16string lines = text::FromUtf8(*content);
  for (std::u16string_view rest = lines; !rest.empty();) {
    // The last line may lack its line break: find then gives npos, and both minimums stop at the
    // end.
    const size_t size = std::min(rest.find('\n'), rest.size());
    AddLine(rest.substr(0, size), *table);
    rest.remove_prefix(std::min(size + 1, rest.size()));
  }
  return 1;
}

int VeskLoadStringW(const StringTable* table, const char16_t* key, char16_t* buffer, DWORD room) {
  const std::u16string* const text = Find(table, key);
  return text ? Put(*text, buffer, room) : 0;
}

int VeskFormatStringArgsW(const StringTable* table, const char16_t* key, char16_t* buffer, DWORD room,
                          text::Args values) {
  const std::u16string* const text = Find(table, key);
  return text ? Put(text::FormatArgs(*text, values), buffer, room) : 0;
}

int VeskUninit(StringTable* table) {
  if (!table) return 0;
  delete table;
  // The caller's pointer is not cleared and must not be used again.
  return 1;
}
