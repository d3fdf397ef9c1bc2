// The rules for active content in a tag.
#include <algorithm>
#include <array>

#include "contentservers/scriptstrip/characters.h"
#include "contentservers/scriptstrip/keyword_table.h"
#include "contentservers/scriptstrip/tag.h"
#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

using text::EqualNoCaseAscii;

// Attributes whose values can bring a script, and the elements on which they do.
struct ValueRule {
  std::string_view attribute;
  bool is_url;  // a script needs a scheme then: a word and ":"
  // "background" fills all six places; a rule for more elements needs a larger array.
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
// Kept out of the table because it holds on every element, so it has no list to match.
constexpr ValueRule kStyleRule = {"style", false, {}};

// Null means that the value brings no script on this element: "background" has a rule on "td" but
// none on "p".
const ValueRule* FindValueRule(std::string_view attribute, std::string_view element) {
  if (EqualNoCaseAscii(attribute, kStyleRule.attribute)) return &kStyleRule;
  for (const ValueRule& rule : kValueRules) {
    const auto is_element = [&](std::string_view name) { return EqualNoCaseAscii(name, element); };
    if (EqualNoCaseAscii(attribute, rule.attribute) && std::ranges::any_of(rule.elements, is_element)) return &rule;
  }
  return nullptr;
}

// The two kinds toggle without regard to each other, so an apostrophe inside double quotes counts
// as open: after "it's" in double quotes, in_single is still set.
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
  // Runs over all quotes ahead of the first Pass, because IsActive needs to know from the first
  // word on whether they pair up.
  explicit Reader(const CTag& read) : tag(read) {
    Quotes all;
    for (size_t i = 2; i + 1 < tag.Count(); ++i) all.Pass(tag.First(i));
    all_closed = all.closed();
  }

  // To be called after token i was judged, so that the state tells what stands in front of the
  // next one.
  void Pass(size_t i) {
    const char c = tag.First(i);
    const bool closed = quotes.closed();
    if (closed && !IsGraphic(c)) in_value = false;
    // In "a=b=c" the second "=" has "b" in front, which follows no blank or slash, so the
    // attribute stays "a".
    if (c == '=' && closed_before_last && BeginsAttribute(i - 1)) {
      attribute = i - 1;
      in_value = true;
    }
    quotes.Pass(c);
    closed_before_last = closed;
  }
  bool BeginsAttribute(size_t i) const { return tag.Before(i) == '/' || !IsGraphic(tag.Before(i)); }

  const CTag& tag;
  bool all_closed;  // no quote is open at the tag's end
  Quotes quotes;
  bool closed_before_last = true;  // no quote was open in front of the token before
  size_t attribute = 0;            // the last name in front of a "="
  bool in_value = false;           // no blank has ended its value
};

bool CTag::Filter(FilterLevel level, Edits* edits) const {
  CsvLogWrite(log_, kCsvLogInfo, "CTag::Filter(%ld)", level);
  // With three tokens, Token(2) exists, which a closing tag needs for its name.
  if (Count() < 3) return false;
  const size_t name = Token(1) == "/" ? 2 : 1;
  if (FindKeyword(Token(name)) == Keyword::kElement) {
    edits->push_back({PlaceOf(name), Edit::kReplaceByX});
    return true;
  }
  if (level != FilterLevel::kAll) return false;

  const size_t first = edits->size();
  FilterAttributes(edits);
  const size_t later = edits->size();
  CTag copy(log_);
  // A decoded copy has places_ and is not decoded again, so the recursion ends after one step.
  const bool is_copy = !places_.empty();
  if (!is_copy && Decode(&copy) && copy.Filter(level, edits)) MergeEdits(edits, first, later);
  return edits->size() > first;
}

void CTag::FilterAttributes(Edits* edits) const {
  Reader reader(*this);
  for (size_t i = 2; i + 1 < Count(); ++i) {
    if (First(i) == '%' && HidesKeyword(Token(i))) {
      edits->push_back({PlaceOf(i), Edit::kReplaceByX});
    } else if (ClassOf(First(i)) == CharacterClass::kWord && IsActive(i, reader)) {
      edits->push_back({PlaceOf(i), Edit::kPutX});
    }
    reader.Pass(i);
  }
}

// The order matters: the res: exception comes before the rule for open quotes, so such a URL stays
// even in a tag with a stray quote.
bool CTag::IsActive(size_t i, const Reader& reader) const {
  const std::string_view word = Token(i);
  const Keyword keyword = FindKeyword(word);
  if (keyword == Keyword::kNone || keyword == Keyword::kElement) return false;
  if (keyword == Keyword::kHandler) {
    return reader.BeginsAttribute(i) && (reader.quotes.closed() || !reader.all_closed);
  }
  if (EqualNoCaseAscii(word, "url") && EqualNoCaseAscii(Behind(i, 7), "(res://")) return false;
  if (keyword == Keyword::kScriptLanguage && EqualNoCaseAscii(name(), "style")) return true;
  // With an unpaired quote nobody can say where values end, so any keyword left here counts.
  if (!reader.all_closed) return true;
  const ValueRule* const rule = FindValueRule(Token(reader.attribute), name());
  // "href=javascript" passes, "href=javascript:a()" does not.
  return rule && reader.in_value && (!rule->is_url || Behind(i, 1) == ":");
}

}  // namespace scriptstrip
