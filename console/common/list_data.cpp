#include "console/common/list_data.h"

#include "console/common/progress_dialog.h"
#include "console/common/text_file.h"
#include "console/common/validation.h"
#include "modules/keywordcheck/condition_line.h"
#include "platform/ui/host.h"

namespace console {
namespace {

enum Message { kCannotRead = 250, kImporting = 674 };

}  // namespace

bool CListData::ImportTextFile(const std::string& path, RowProgress* progress) {
  rows.clear();
  dropped = false;
  std::optional<std::u16string> text = ReadTextFile(path);
  if (!text || !IsWholeText(*text)) {
    ui::Warn(kCannotRead);
    return false;
  }
  if (progress) progress->Begin(kImporting, std::ranges::count(*text, u'\n'));
  const auto is_short = [&](const keywords::KeywordTerm& term) { return std::ssize(term.word) < min_word_length; };
  size_t lines = 0;
  for (LineReader reader(*std::move(text)); !reader.at_end();) {
    keywords::KeywordCondition condition = keywords::ReadConditionLine(TrimBlanks(reader.ReadLine())).condition;
    dropped |= std::erase_if(condition, is_short) > 0;
    if (!condition.empty()) rows.push_back(std::move(condition));
    if (progress) progress->Reach(++lines);
  }
  return true;
}

}  // namespace console
