#include "console/common/list_data.h"

#include "console/common/progress_dialog.h"
#include "console/common/text_file.h"
#include "modules/keywordcheck/condition_line.h"
#include "platform/ui/host.h"

namespace console {
namespace {

using Text = std::u16string_view;

enum Message { kCannotRead = 250, kImporting = 674 };

constexpr size_t kLongestLine = 1023;

// A line that is too long comes in pieces.
Text TakeLine(Text& rest) {
  Text piece = rest.substr(0, kLongestLine);
  if (const size_t feed = piece.find(u'\n'); feed != piece.npos) {
    piece = piece.substr(0, feed + 1);
  } else if (piece.size() < rest.size() && (piece.back() & 0xFC00) == 0xD800) {
    piece.remove_suffix(1);  // the first half of a character
  }
  rest.remove_prefix(piece.size());
  return piece.substr(0, piece.find_first_of(u"\r\n"));
}

}  // namespace

bool CListData::ImportTextFile(const std::string& path, RowProgress* progress) {
  rows.clear();
  dropped = false;
  const std::optional<std::u16string> text = ReadTextFile(path);
  if (!text || !IsWholeText(*text)) {
    ui::Warn(kCannotRead);
    return false;
  }
  if (progress) progress->Begin(kImporting, std::ranges::count(*text, u'\n'));
  const auto is_short = [&](const keywords::KeywordTerm& term) { return std::ssize(term.word) < min_word_length; };
  size_t lines = 0;
  for (Text rest = *text; !rest.empty();) {
    keywords::KeywordCondition condition = keywords::ReadConditionLine(TakeLine(rest)).condition;
    dropped |= std::erase_if(condition, is_short) > 0;
    if (!condition.empty()) rows.push_back(std::move(condition));
    if (progress) progress->Reach(++lines);
  }
  return true;
}

}  // namespace console
