// The header of a downloaded mail. It stays the bytes that have arrived: fields are looked up in them, taken out, and
// put in behind the last.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pullsvc {

// With the empty line that ends it; all of the mail when it has none.
size_t HeaderSize(std::string_view mail);

class COrvelMsgHeader {
 public:
  explicit COrvelMsgHeader(std::string text = {}) : text_(std::move(text)) {}

  const std::string& GetHeader() const { return text_; }
  // Of the first field with that name, in any case; unfolded, and cut where the filters cut it. Empty without one.
  std::string GetFieldValue(std::string_view name) const;
  // Of all of them, from above.
  std::vector<std::string> GetFieldValues(std::string_view name) const;
  // From each Received field the address behind "for", with its brackets. A broken clause ends the list.
  std::vector<std::string> GetForClauseList() const;

  // Takes out all fields of that name, and gives the value of the first, if there is one.
  std::optional<std::string> TakeFields(std::string_view name);
  void InsertField(std::string_view name, std::string_view value);

 private:
  std::string text_;
};

}  // namespace pullsvc
