// Finds in HTML what the scrubber has to look at: tags, style sheets, comments, and what the configuration ignores or
// lets pass. Every search goes on from where it was, so a document costs one pass however it is made up.
#pragma once

#include <string_view>

#include "contentservers/htmlclean/scrub_config.h"

namespace htmlclean {

// Text given as such, or the content of a stream: each has its own idea of what passes.
enum class Form { kText, kStream };

struct Finding {
  enum Kind {
    kNothing,  // the end of the document
    kPassing,
    kStyleSheet,
    kIgnored,
    kTag,  // ends behind its first "<" or "</"
  };

  Kind kind;
  size_t begin;
  size_t end;
};

// The next place of something that is searched for from ever later positions.
class NextPlace {
 public:
  using Search = size_t(std::u16string_view text, size_t from);  // npos when there is none

  NextPlace(std::u16string_view text, Search* search) : text_(text), search_(search) {}
  size_t From(size_t position);

 private:
  std::u16string_view text_;
  Search* search_;
  bool is_known_ = false;
  size_t place_ = 0;
};

// The same for the matches of a configured expression.
class NextMatch {
 public:
  NextMatch(std::u16string_view text, const Pattern& pattern) : text_(text), pattern_(pattern) {}
  text::RegexGroup From(size_t position);

 private:
  std::u16string_view text_;
  const Pattern& pattern_;
  bool is_known_ = false;
  text::RegexGroup match_;
};

class Scanner {
 public:
  Scanner(std::u16string_view html, Form form, const ScrubConfig& config);

  // The first finding from a position on. Positions only grow. Throws text::BadPattern and text::TooComplex.
  Finding Next(size_t position);

 private:
  text::RegexGroup FindJapaneseText(size_t position);
  text::RegexGroup FindComment(size_t position);
  text::RegexGroup FindStyleSheet(size_t position);

  std::u16string_view html_;
  Form form_;
  NextMatch whitelist_;
  NextMatch ignore_;
  NextPlace tag_;
  NextPlace comment_, comment_end_;
  NextPlace japanese_, japanese_end_;
  NextPlace style_, style_tag_end_, style_end_;
};

}  // namespace htmlclean
