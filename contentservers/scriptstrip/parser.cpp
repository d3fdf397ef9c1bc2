#include "contentservers/scriptstrip/parser.h"

#include <algorithm>

#include "contentservers/scriptstrip/keyword_table.h"
#include "contentservers/scriptstrip/tokens.h"
#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

constexpr size_t kNone = std::string_view::npos;

// A quote inside a word, as in an unquoted "it's", does not keep a ">" from ending the tag.
struct Quote {
  bool open = false;
  bool protects = false;

  void Pass(char before) {
    open = !open;
    protects = open && (before == '=' || IsBlank(before));
  }
};

bool IsScriptLike(std::string_view name) {
  return text::EqualNoCaseAscii(name, "script") || text::EqualNoCaseAscii(name, "applet") ||
         text::EqualNoCaseAscii(name, "iframe");
}

}  // namespace

bool CParser::Filter(FilterLevel level) {
  CsvLogWrite(log_, kCsvLogInfo, "CParser::Filter with security level %ld", level);
  bool found = false;
  for (size_t begin = FindTag(0); begin < html_.size();) {
    const size_t end = FindTagEnd(begin);
    if (end == kNone) break;
    const CTag tag(html_.substr(0, end), begin, log_);
    found |= FilterTag(tag, level);
    const size_t edits = edits_.size();
    if (IsScriptLike(tag.name())) {
      begin = EncloseScript(end, tag.name());
    } else if (text::EqualNoCaseAscii(tag.name(), "style")) {
      begin = FilterStyle(end, level);
      found |= edits_.size() > edits;
    } else {
      begin = FindTag(end);
    }
  }
  return found;
}

// The next "<" that begins a tag; the document's end when there is none.
size_t CParser::FindTag(size_t from) const {
  size_t at = html_.find('<', from);
  while (at != kNone && at + 1 < html_.size()) {
    if (text::IsLetter(html_[at + 1]) || html_[at + 1] == '/') return at;
    at = html_.find('<', StartsWith(at, "<!--") ? FindCommentEnd(at) : at + 1);
  }
  return html_.size();
}

// The place behind the tag's ">"; kNone for a tag without an end, which is text.
size_t CParser::FindTagEnd(size_t begin) const {
  Quote single_quote, double_quote;
  for (size_t at = begin + 1; at < html_.size(); ++at) {
    const char c = html_[at];
    if (c == '\'') single_quote.Pass(html_[at - 1]);
    if (c == '"') double_quote.Pass(html_[at - 1]);
    if (c == '>' && !single_quote.protects && !double_quote.protects) return at + 1;
  }
  return kNone;
}

// The place behind the comment that begins here. Readers end one at "--!>" too, and take "<!-->" and "<!--->" for whole
// comments.
size_t CParser::FindCommentEnd(size_t begin) const {
  for (size_t at = begin + 2; (at = html_.find("--", at)) != kNone; ++at) {
    if (StartsWith(at, "-->")) return at + 3;
    if (StartsWith(at, "--!>") && at >= begin + 4) return at + 4;
  }
  return html_.size();
}

bool CParser::FilterTag(const CTag& tag, FilterLevel level) {
  const size_t first = edits_.size();
  size_t at = tag.begin();
  while ((at = tag.text().find("&{", at)) != kNone) edits_.push_back({at++, Edit::kReplaceByX});
  const size_t later = edits_.size();
  const bool has_entity = later > first;
  const bool found = tag.Filter(level, &edits_, &decoded_);
  MergeEdits(&edits_, first, later);
  return found || (has_entity && level == FilterLevel::kAll);
}

// Closing tags count only while nine characters are left.
bool CParser::IsClosingTag(size_t at, std::string_view name) const {
  return html_.size() - at >= 9 && StartsWith(at, "</") &&
         text::EqualNoCaseAscii(html_.substr(at + 2, name.size()), name);
}

// Puts what an element holds into comments, for without its name it would be shown or run. Returns the place of its
// closing tag.
size_t CParser::EncloseScript(size_t begin, std::string_view name) {
  if (begin + 1 == html_.size()) return html_.size();
  bool enclosed = false;
  for (size_t at = begin; at < html_.size();) {
    const bool is_end = IsClosingTag(at, name);
    const bool is_comment = StartsWith(at, "<!--");
    if (enclosed && (is_end || is_comment)) edits_.push_back({at, Edit::kCloseComment});
    if (is_end) return at;
    if (is_comment) {
      enclosed = false;
      at = FindCommentEnd(at);
      continue;
    }
    bool ends_comment = StartsWith(at, "-->") || StartsWith(at, "--!>");
    if (!enclosed) {
      edits_.push_back({at, Edit::kOpenComment});
      ends_comment |= StartsWith(at, ">") || StartsWith(at, "->");
      enclosed = true;
    }
    if (ends_comment) edits_.push_back({at, Edit::kReplaceByX});
    ++at;
  }
  return html_.size();
}

size_t CParser::FilterStyle(size_t begin, FilterLevel level) {
  if (begin + 1 == html_.size()) return html_.size();
  size_t end = html_.find("</", begin);
  while (end != kNone && !IsClosingTag(end, "style")) end = html_.find("</", end + 1);
  end = std::min(end, html_.size());
  if (level != FilterLevel::kAll) return end;

  for (size_t at = begin; at < end; ++at) {
    const size_t word = at;
    while (at < end && text::IsLetter(html_[at])) ++at;
    if (at == word || at == end) continue;
    const Keyword keyword = FindKeyword(html_.substr(word, at - word));
    if (keyword == Keyword::kStyleFunction || keyword == Keyword::kScriptLanguage) {
      edits_.push_back({word, Edit::kReplaceByX});
    }
  }
  return end;
}

}  // namespace scriptstrip
