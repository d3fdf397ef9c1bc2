#include "console/common/list_text.h"

#include <algorithm>

#include "console/common/text_file.h"
#include "console/common/validation.h"
#include "platform/text/compare.h"

namespace console {
namespace {

using Text = std::u16string_view;
using Texts = std::vector<std::u16string>;

constexpr Text kCellEnds = u"\t;,|";

// Where the entry in quotes ends with which the text begins, or 0.
size_t ReadQuoted(Text text, std::u16string* entry) {
  if (!text.starts_with(u'"')) return 0;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == u'"' && !text.substr(++i).starts_with(u'"')) return i;
    *entry += text[i];
  }
  return 0;
}

size_t EndOfCell(Text line, char16_t separator) {
  bool is_quoted = false;
  for (size_t i = 0; i < line.size(); ++i) {
    if (line[i] == u'"') is_quoted = !is_quoted;
    if (line[i] == separator && !is_quoted) return i;
  }
  return line.size();
}

// Most rows have a second cell. Behind a comma within a phrase stands a blank.
bool IsTable(const Texts& lines, char16_t separator) {
  size_t rows = 0;
  for (const Text line : lines) {
    const Text others = line.substr(EndOfCell(line, separator));
    if (others.substr(0, 2).ends_with(u' ')) return false;
    rows += !others.empty();
  }
  return lines.size() > 1 && 2 * rows > lines.size();
}

// Such as "Keywords", "Word or phrase" or "Stichwort".
bool IsHeading(Text line) {
  constexpr Text kNames[] = {
      u"keyword",         u"keywords", u"word",      u"words",      u"phrase",    u"phrases",     u"entry",
      u"entries",         u"or",       u"condition", u"conditions", u"stichwort", u"stichwörter", u"schlüsselwort",
      u"schlüsselwörter", u"wort",     u"wörter",    u"begriff",    u"begriffe",  u"oder"};
  return std::ranges::all_of(WordsIn(line), [&](Text word) {
    return std::ranges::any_of(kNames, [&](Text name) { return text::EqualNoCaseAscii(word, name); });
  });
}

// In a table of words, those in another column only number the rows.
bool HasLetter(Text cell) {
  return std::ranges::any_of(cell, [](char16_t c) { return text::IsLetter(c) || c >= 0x80; });
}

// Of a table the first column in which half of the rows have an entry. Another one may name those who have written the
// list.
void KeepColumn(Texts* lines, const std::function<bool(Text)>& is_entry, Texts* left_out) {
  const auto separator = std::ranges::find_if(kCellEnds, [&](char16_t each) { return IsTable(*lines, each); });
  if (separator == kCellEnds.end()) return;
  std::vector<Text> rests(lines->begin(), lines->end());
  while (std::ranges::any_of(rests, std::not_fn(&Text::empty))) {
    Texts cells;
    for (size_t i = 0; i < rests.size(); ++i) {
      const size_t end = EndOfCell(rests[i], *separator);
      cells.emplace_back(is_entry(rests[i].substr(0, end)) ? rests[i].substr(0, end) : Text());
      rests[i].remove_prefix(std::min(end + 1, rests[i].size()));
    }
    if (2 * std::ranges::count(cells, u"") > std::ssize(cells)) continue;
    for (size_t i = 0; i < cells.size(); ++i)
      if (cells[i].empty()) left_out->push_back((*lines)[i]);
    std::erase(cells, u"");
    return void(*lines = std::move(cells));
  }
}

void KeepWords(Texts* lines, Texts* left_out) {
  for (std::u16string& line : *lines) {
    line.resize(line.find_last_not_of(kCellEnds) + 1);
    // Spreadsheets double the quotes of a cell, and put others round it.
    std::u16string cell;
    if (ReadQuoted(line, &cell) == line.size() && cell.find(u'"') != cell.npos) line = cell;
  }
  if (lines->size() < 2 || !IsHeading(lines->front())) return;
  left_out->push_back(lines->front());
  lines->erase(lines->begin());
}

// A web page, or an exported list that was cut off: its rows would pass for lines.
bool IsMarkup(Text text) {
  constexpr Text kStarts[] = {u"<?xml", u"<xml", u"<html", u"<!doctype"};
  return std::ranges::any_of(kStarts,
                             [&](Text start) { return text::EqualNoCaseAscii(text.substr(0, start.size()), start); });
}

}  // namespace

Texts EntriesIn(Text text, Text separators) {
  Texts entries;
  while (!(text = TrimBlanks(text)).empty()) {
    std::u16string quoted;
    const size_t end = ReadQuoted(text, &quoted), next = std::min(text.find_first_of(separators, end), text.size());
    const Text behind = text.substr(end, next - end);
    // Other quotes belong to the entry, as in: "to be", he said
    const bool hides_separator = quoted.find_first_of(separators) != quoted.npos;
    const bool is_quoted = end > 0 && (hides_separator || TrimBlanks(behind).empty());
    const std::u16string whole = is_quoted ? quoted.append(behind) : std::u16string(text.substr(0, next));
    if (const Text entry = TrimBlanks(whole); !entry.empty()) entries.emplace_back(entry);
    text.remove_prefix(std::min(next + 1, text.size()));
  }
  return entries;
}

std::optional<Texts> ReadListLines(const std::string& path, Texts* left_out,
                                   const std::function<bool(Text)>& is_address) {
  const std::optional<std::u16string> content = ReadTextFile(path);
  if (!content || !IsWholeText(*content) || IsMarkup(TrimBlanks(*content))) return std::nullopt;
  Texts lines;
  for (Text line : LinesIn(*content))
    if (line = TrimBlanks(line); line.find_first_not_of(kCellEnds) != line.npos) lines.emplace_back(line);
  // By this line, programs tell a spreadsheet what parts the cells.
  if (!lines.empty() && lines[0].size() <= 5 && lines[0].starts_with(u"sep=")) lines.erase(lines.begin());
  KeepColumn(&lines, is_address ? is_address : HasLetter, left_out);
  if (!is_address) KeepWords(&lines, left_out);
  return lines;
}

std::u16string FirstOf(const Texts& lines) {
  constexpr size_t kMost = 8, kWidth = 80;
  std::u16string first;
  for (size_t i = 0; i < std::min(lines.size(), kMost); ++i)
    first.append(i > 0 ? u"\n" : u"").append(lines[i], 0, kWidth).append(lines[i].size() > kWidth ? u"…" : u"");
  return lines.size() > kMost ? first + u"\n…" : first;
}

}  // namespace console
