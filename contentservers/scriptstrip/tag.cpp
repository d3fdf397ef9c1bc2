#include "contentservers/scriptstrip/tag.h"

#include <algorithm>
#include <array>

#include "contentservers/scriptstrip/keyword_table.h"
#include "contentservers/scriptstrip/tokens.h"
#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

using text::EqualNoCaseAscii;

// Attributes whose values can bring a script, and the elements on which they do.
struct ValueRule {
  std::string_view attribute;
  bool is_url;  // a script needs a scheme then: a word and ":"
  std::array<std::string_view, 6> elements;
};
constexpr ValueRule kValueRules[] = {
    {"src", true, {"img", "frame", "frameset"}},
    {"href", true, {"a", "base"}},
    {"content", true, {"meta"}},
    {"http-equiv", false, {"meta"}},
    {"lowsrc", true, {"img"}},
    {"dynsrc", true, {"img"}},
    {"background", true, {"body", "td", "table", "tr", "th", "layer"}},
};
constexpr ValueRule kStyleRule = {"style", false, {}};

const ValueRule* FindValueRule(std::string_view attribute, std::string_view element) {
  if (EqualNoCaseAscii(attribute, kStyleRule.attribute)) return &kStyleRule;
  for (const ValueRule& rule : kValueRules) {
    const auto is_element = [&](std::string_view name) { return EqualNoCaseAscii(name, element); };
    if (EqualNoCaseAscii(attribute, rule.attribute) && std::ranges::any_of(rule.elements, is_element)) return &rule;
  }
  return nullptr;
}

struct Quotes {
  bool in_single = false;
  bool in_double = false;

  bool closed() const { return !in_single && !in_double; }
  void Pass(char c) {
    in_single ^= c == '\'';
    in_double ^= c == '"';
  }
};

}  // namespace

// What a reader of HTML knows in front of a token.
struct CTag::Reader {
  // `attributes` is the tag's text from behind its name to its ">".
  Reader(std::string_view tag, std::string_view attributes)
      : text(tag),
        all_closed(std::ranges::count(attributes, '\'') % 2 == 0 && std::ranges::count(attributes, '"') % 2 == 0) {}

  void Pass(size_t begin, size_t end) {
    const char c = text[begin];
    const bool closed = quotes.closed();
    if (closed && IsBlank(c)) in_value = false;
    if (c == '=' && closed_before_last && BeginsAttribute(last)) {
      attribute = text.substr(last, begin - last);
      in_value = true;
    }
    is_disguised |= IsLineBreak(text.substr(begin, end - begin)) || (c == '&' && text[end] == '#');
    quotes.Pass(c);
    closed_before_last = closed;
    last = begin;
  }
  bool BeginsAttribute(size_t begin) const { return text[begin - 1] == '/' || IsBlank(text[begin - 1]); }

  std::string_view text;
  bool all_closed;  // no quote is open at the tag's end
  Quotes quotes;
  size_t last = 1;                 // where the token before begins
  bool closed_before_last = true;  // no quote was open there
  std::string_view attribute;      // the last name in front of a "="
  bool in_value = false;           // no blank has ended its value
  bool is_disguised = false;       // there may be words in the tag that don't look like it
};

CTag::CTag(std::string_view text, size_t begin, CCsvFileLog* log)
    : text_(text), begin_(begin), name_(text.substr(begin + 1, TokenEnd(text, begin + 1) - begin - 1)), log_(log) {}

bool CTag::Filter(FilterLevel level, Edits* edits, DecodedTag* decoded) const {
  CsvLogWrite(log_, kCsvLogInfo, "CTag::Filter(%ld)", level);
  const size_t element = begin_ + (name_ == "/" ? 2 : 1);
  if (FindKeyword(text_.substr(element, TokenEnd(text_, element) - element)) == Keyword::kElement) {
    edits->push_back({element, Edit::kReplaceByX});
    return true;
  }
  if (level != FilterLevel::kAll) return false;

  const size_t first = edits->size();
  if (FilterAttributes(edits) && decoded) {
    const size_t later = edits->size();
    decoded->Read(text_, begin_);
    CTag(decoded->text(), 0, log_).Filter(level, edits, nullptr);
    for (size_t i = later; i < edits->size(); ++i) (*edits)[i].at = decoded->PlaceOf((*edits)[i].at);
    MergeEdits(edits, first, later);
  }
  return edits->size() > first;
}

// True when some words may be disguised.
bool CTag::FilterAttributes(Edits* edits) const {
  const size_t last = text_.size() - 1;
  size_t begin = begin_ + 1 + name_.size();
  Reader reader(text_, text_.substr(begin, last - begin));
  for (size_t end; begin < last; begin = end) {
    end = TokenEnd(text_, begin);
    if (text_[begin] == '%' && HidesKeyword(text_.substr(begin, end - begin))) {
      edits->push_back({begin, Edit::kReplaceByX});
    } else if (KindOf(text_[begin]) == TokenKind::kWord && IsActive(begin, end, reader)) {
      edits->push_back({begin, Edit::kPutX});
    }
    reader.Pass(begin, end);
  }
  return reader.is_disguised;
}

bool CTag::IsActive(size_t begin, size_t end, const Reader& reader) const {
  const std::string_view word = text_.substr(begin, end - begin);
  const Keyword keyword = FindKeyword(word);
  if (keyword == Keyword::kNone || keyword == Keyword::kElement) return false;
  if (keyword == Keyword::kHandler) {
    return reader.BeginsAttribute(begin) && (reader.quotes.closed() || !reader.all_closed);
  }
  if (EqualNoCaseAscii(word, "url") && EqualNoCaseAscii(text_.substr(end, 7), "(res://")) return false;
  if (keyword == Keyword::kScriptLanguage && EqualNoCaseAscii(name_, "style")) return true;
  if (!reader.all_closed) return true;
  const ValueRule* const rule = FindValueRule(reader.attribute, name_);
  return rule && reader.in_value && (!rule->is_url || text_[end] == ':');
}

}  // namespace scriptstrip
