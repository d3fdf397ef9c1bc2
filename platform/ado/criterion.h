// The comparison by which a recordset finds a record: "entry='o''neil'", "entry=#text#" or "id=5".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/ado/value.h"

namespace ado {

class Criterion {
 public:
  // Raises when the text is no such comparison.
  explicit Criterion(std::u16string_view text);

  const std::u16string& column() const { return column_; }
  bool Matches(const Value& value) const;

 private:
  std::u16string column_;
  std::string text_;
  std::optional<double> number_;  // when the text is one
};

}  // namespace ado
