// The text form in which callers write and seek rows: "IP=[1.2.3.4] Sender=[ann@x.org] ".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace jetstore {

struct RowText {
  std::vector<std::string> names;
  std::vector<std::string> values;
};

// "=[" ends a name and "] " a value, wherever they stand. What follows the last of them is dropped.
RowText ParseRowText(std::string_view text);

}  // namespace jetstore
