// Goes through an HTML document tag by tag and breaks what is active in it. Text in any 8-bit code will do.
#pragma once

#include <string>
#include <string_view>

#include "contentservers/scriptstrip/edits.h"
#include "contentservers/scriptstrip/tag.h"

namespace scriptstrip {

class CParser {
 public:
  // The document must outlive the parser.
  CParser(std::string_view html, CCsvFileLog* log) : html_(html), log_(log) {}

  // True when active content was found.
  bool Filter(FilterLevel level);
  // The whole document with its active content broken, behind `start`.
  std::string Rebuild(std::string start) const { return ApplyEdits(std::move(start), html_, edits_); }

 private:
  size_t FindTag(size_t from) const;
  size_t FindTagEnd(size_t begin) const;
  size_t FindCommentEnd(size_t begin) const;
  bool StartsWith(size_t at, std::string_view text) const { return html_.substr(at, text.size()) == text; }
  bool IsClosingTag(size_t at, std::string_view name) const;

  bool FilterTag(const CTag& tag, FilterLevel level);
  size_t EncloseScript(size_t begin, std::string_view name);
  size_t FilterStyle(size_t begin, FilterLevel level);

  const std::string_view html_;
  CCsvFileLog* const log_;
  Edits edits_;
  DecodedTag decoded_;
};

}  // namespace scriptstrip
