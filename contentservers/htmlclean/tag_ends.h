// Where tags end. Quotes hide a ">" only when a blank stands between them and the "=" before.
#pragma once

#include <string_view>
#include <unordered_set>

namespace htmlclean {

class TagEnds {
 public:
  explicit TagEnds(std::u16string_view html);

  // The place behind the ">" of a tag whose name ends at `from`; npos for a tag without an end. Tags come in order.
  size_t Find(size_t from);

  // Whether readers of HTML, who judge quotes in another way, find no end either for a tag. They meet it unchanged up
  // to `end`.
  bool IsOpenForReaders(size_t begin, size_t end) const;

 private:
  struct Mark {
    size_t begin;
    size_t end;
    char16_t kind;  // ">", the quote that opens, or 0 at the end of the document
  };

  Mark FindMark(size_t from) const;
  size_t FindQuoteEnd(char16_t quote, size_t from) const;

  std::u16string_view html_;
  size_t last_end_, last_single_, last_double_;  // the last ">" and the last quotes; npos without any
  Mark next_ = {};                               // the first mark behind the last tag's name
  std::unordered_set<size_t> stuck_;             // opening quotes from which no way leads to an end
};

}  // namespace htmlclean
