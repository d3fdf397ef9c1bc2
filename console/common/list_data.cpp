#include "console/common/list_data.h"

#include "console/common/list_text.h"
#include "console/common/progress_dialog.h"
#include "modules/keywordcheck/condition_line.h"
#include "platform/system/file.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Message { kCannotRead = 250, kImporting = 674 };

// Of a file that the console has exported, which shows in that its rows, exported again, make the same file.
std::optional<std::vector<std::u16string>> ReadExportedLines(const std::string& path) {
  std::optional<std::u16string> text = ReadTextFile(path);
  if (!text || !text->ends_with(u'\n')) return std::nullopt;
  text->pop_back();
  std::vector<std::u16string> lines;
  TextFileWriter again;
  for (const std::u16string_view line : LinesIn(*text)) {
    lines.emplace_back(line);
    ExportRow(keywords::ReadConditionLine(line).condition, &again);
  }
  if (again.bytes() != sys::ReadWholeFile(path)) return std::nullopt;
  return lines;
}

}  // namespace

void ExportRow(const keywords::KeywordCondition& row, TextFileWriter* file) {
  file->Write(keywords::WriteConditionLine(row) + u'\n');
}

bool CListData::ImportTextFile(const std::string& path, RowProgress* progress) {
  rows.clear();
  cut.clear();
  std::optional<std::vector<std::u16string>> lines = ReadExportedLines(path);
  if (!lines) lines = ReadListLines(path, &cut);
  if (!lines) {
    ui::Warn(kCannotRead);
    return false;
  }
  if (progress) progress->Begin(kImporting, lines->size());
  const auto is_short = [&](const keywords::KeywordTerm& term) { return std::ssize(term.word) < min_word_length; };
  size_t done = 0;
  for (const std::u16string& line : *lines) {
    keywords::KeywordCondition condition = keywords::ReadConditionLine(line).condition;
    if (std::erase_if(condition, is_short) > 0) cut.push_back(line);
    if (!condition.empty()) rows.push_back(std::move(condition));
    if (progress) progress->Reach(++done);
  }
  return true;
}

}  // namespace console
