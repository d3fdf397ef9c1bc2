// One tag, and the rules that say what in it a reader of HTML would run.
#pragma once

#include <string_view>

#include "contentservers/csvlog/csvlog.h"
#include "contentservers/scriptstrip/decoded_tag.h"
#include "contentservers/scriptstrip/edits.h"

namespace scriptstrip {

// How many of the keywords count: the elements, or all.
enum class FilterLevel : int { kElements = 5, kAll = 78 };

class CTag {
 public:
  // The tag stands in `text` from `begin` to the end.
  CTag(std::string_view text, size_t begin, CCsvFileLog* log);

  std::string_view text() const { return text_; }
  size_t begin() const { return begin_; }
  std::string_view name() const { return name_; }

  // Adds what breaks the tag's active content; true when there is any. `decoded` is room for a look behind disguises;
  // without it there is none.
  bool Filter(FilterLevel level, Edits* edits, DecodedTag* decoded) const;

 private:
  struct Reader;

  bool FilterAttributes(Edits* edits) const;
  bool IsActive(size_t begin, size_t end, const Reader& reader) const;

  std::string_view text_;
  size_t begin_;
  std::string_view name_;
  CCsvFileLog* log_;
};

}  // namespace scriptstrip
