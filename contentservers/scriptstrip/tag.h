// One tag, cut into tokens: punctuation characters one by one, words, and the blanks between them. The rules find in it
// what a reader of HTML would run.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "contentservers/csvlog/csvlog.h"
#include "contentservers/scriptstrip/edits.h"

namespace scriptstrip {

// How many of the keywords count: the elements, or all.
enum class FilterLevel : int { kElements = 5, kAll = 78 };

class CTag {
 public:
  explicit CTag(CCsvFileLog* log) : log_(log) {}
  CTag(const CTag&) = delete;
  CTag& operator=(const CTag&) = delete;

  // The document must outlive the tag. For the lower level the first tokens are enough.
  void Read(std::string_view document, size_t begin, size_t end, FilterLevel level);
  std::string_view name() const { return Token(1); }

  // Adds what breaks the tag's active content; true when there is any.
  bool Filter(FilterLevel level, Edits* edits) const;

 private:
  struct Reader;

  size_t Count() const { return starts_.size() - 1; }
  std::string_view Token(size_t i) const { return text_.substr(starts_[i], starts_[i + 1] - starts_[i]); }
  char First(size_t i) const { return text_[starts_[i]]; }
  char Before(size_t i) const { return text_[starts_[i] - 1]; }
  std::string_view Behind(size_t i, size_t length) const { return text_.substr(starts_[i + 1], length); }
  size_t PlaceOf(size_t i) const { return places_.empty() ? starts_[i] : places_[i]; }

  void FilterAttributes(Edits* edits) const;
  bool IsActive(size_t i, const Reader& reader) const;

  // Makes a copy in which references to letters are letters and line breaks are gone, as readers take them. False when
  // there are none.
  bool Decode(CTag* copy) const;
  size_t SkipHidden(size_t i, std::string* letter) const;

  CCsvFileLog* const log_;
  std::string_view text_;
  std::vector<size_t> starts_;  // of the tokens, and the end of the last one
  std::string decoded_;         // the text of a copy
  std::vector<size_t> places_;  // of a copy's tokens in the document
};

}  // namespace scriptstrip
