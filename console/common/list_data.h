// Reads a text file with one keyword or condition a line, as modules/keywordcheck/condition_line.h writes them, or a
// table with them in its first column.
#pragma once

#include "modules/keywordcheck/stored_list.h"

namespace console {

class RowProgress;

struct CListData {
  // False, after a message, when the file cannot be read. No line is an error, but one may give no row.
  bool ImportTextFile(const std::string& path, RowProgress* progress = nullptr);

  int min_word_length = -1;  // terms with shorter words are left out
  std::vector<keywords::KeywordCondition> rows = {};
  std::vector<std::u16string> cut = {};  // the lines that have lost any, and a heading
};

}  // namespace console
