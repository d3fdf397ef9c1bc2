// Keyword lists as text files, with one keyword or condition a line as in modules/keywordcheck/condition_line.h. What
// the console has exported is read as it stands. Any other file may also be a table, or have a heading.
#pragma once

#include "console/common/text_file.h"
#include "modules/keywordcheck/stored_list.h"

namespace console {

class RowProgress;

void ExportRow(const keywords::KeywordCondition& row, TextFileWriter* file);

struct CListData {
  // False, after a message, when the file cannot be read. No line is an error, but one may give no row.
  bool ImportTextFile(const std::string& path, RowProgress* progress = nullptr);

  int min_word_length = -1;  // terms with shorter words are left out
  std::vector<keywords::KeywordCondition> rows = {};
  std::vector<std::u16string> cut = {};  // the lines that have lost any, and a heading
};

}  // namespace console
