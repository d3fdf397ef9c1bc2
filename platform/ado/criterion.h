// The comparisons by which a recordset finds and filters records: "entry='o''neil'", "entry=#text#" or "id>=5".
#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ado/value.h"

namespace ado {

class Criterion {
 public:
  // Raises when the text is no such comparison.
  explicit Criterion(std::u16string_view text);

  const std::u16string& column() const { return column_; }
  bool Matches(const Value& value) const;

 private:
  std::partial_ordering Compare(const Value& value) const;

  std::u16string column_;
  std::u16string signs_;  // of "<", "=" and ">": how a value may stand to the text
  std::string text_;
  std::optional<double> number_;  // when the text is one
};

// Of comparisons that are joined by AND; none for a blank text.
std::vector<Criterion> SplitCriteria(std::u16string_view text);

}  // namespace ado
