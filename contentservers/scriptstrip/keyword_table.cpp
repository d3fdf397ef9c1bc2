/*
 * Tells which kind of keyword a word is. FindKeyword compares whole words, after a cheap test of
 * length and first letter that spares most of them the search. HidesKeyword looks inside a word
 * instead, and only for style functions and script languages. Both put the word into small letters
 * first, so the lists must hold small letters only.
 */
#include "contentservers/scriptstrip/keyword_table.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>

#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

constexpr std::string_view kElements[] = {"applet", "embed", "object", "script", "iframe"};
constexpr std::string_view kHandlers[] = {
    "onclick",
    "ondblclick",
    "onmousedown",
    "onmouseup",
    "onmouseover",
    "onmousemove",
    "onmouseout",
    "onkeypress",
    "onkeydown",
    "onkeyup",
    "onabort",
    "onbeforeunload",
    "onerror",
    "onload",
    "onmove",
    "onresize",
    "onscroll",
    "onstop",
    "onunload",
    "onblur",
    "onchange",
    "onfocus",
    "onreset",
    "onsubmit",
    "onbounce",
    "onfinish",
    "onstart",
    "onbeforecopy",
    "onbeforecut",
    "onbeforeeditfocus",
    "onbeforepaste",
    "onbeforeupdate",
    "oncontextmenu",
    "oncopy",
    "oncut",
    "ondrag",
    "ondragdrop",
    "ondragend",
    "ondragenter",
    "ondragleave",
    "ondragover",
    "ondragstart",
    "ondrop",
    "onlosecapture",
    "onpaste",
    "onselect",
    "onselectstart",
    "onafterupdate",
    "oncellchange",
    "ondataavailable",
    "ondatasetchanged",
    "ondatasetcomplete",
    "onerrorupdate",
    "onrowenter",
    "onrowexit",
    "onrowsdelete",
    "onrowsinserted",
    "onafterprint",
    "onbeforeprint",
    "onfilterchange",
    "onhelp",
    "onpropertychange",
    "onreadystatechange",
    "datafld",
    "dataformatas",
    "datasrc",
};
constexpr std::string_view kStyleFunctions[] = {"expression", "url"};
constexpr std::string_view kRefreshes[] = {"refresh"};
constexpr std::string_view kScriptLanguages[] = {"javascript", "vbscript", "livescript", "mocha"};

// The lists are searched in this order and the first match decides, so a word belongs in one list
// only.
constexpr struct {
  Keyword kind;
  std::span<const std::string_view> words;
} kLists[] = {
    {Keyword::kElement, kElements},
    {Keyword::kHandler, kHandlers},
    {Keyword::kStyleFunction, kStyleFunctions},
    {Keyword::kRefresh, kRefreshes},
    {Keyword::kScriptLanguage, kScriptLanguages},
};

// The length of "onreadystatechange". A longer word in a list needs a larger value here, for its
// length would index past the end of kFirstLetters.
constexpr size_t kLongest = 18;

// For each length of a word the letters that one can begin with, as bits. Almost no word of a document passes this.
constexpr auto kFirstLetters = [] {
  std::array<DWORD, kLongest + 1> letters = {};
  for (const auto& list : kLists) {
    // "url" sets bit 20 for length 3. As it is the only word of that length, "the" with bit 19 is
    // turned away without a search. A new word must begin with a letter from a to z.
    for (const std::string_view word : list.words) letters[word.size()] |= 1u << (word.front() - 'a');
  }
  return letters;
}();

}  // namespace

Keyword FindKeyword(std::string_view word) {
  if (word.empty() || word.size() > kLongest) return Keyword::kNone;
  const int letter = text::ToLowerAscii(word.front()) - 'a';
  // The range is tested first, because a shift by a negative count is undefined.
  if (letter < 0 || letter >= 26 || !(kFirstLetters[word.size()] >> letter & 1)) return Keyword::kNone;
  // The copy is made only for words that pass the filter.
  const std::string lower = text::ToLowerAscii(word);
  for (const auto& list : kLists) {
    if (std::ranges::find(list.words, lower) != list.words.end()) return list.kind;
  }
  return Keyword::kNone;
}

// There is no limit on length, and harmless words can match: "curling" holds "url". A word that is
// itself such a keyword counts as well.
bool HidesKeyword(std::string_view word) {
  const std::string lower = text::ToLowerAscii(word);
  const auto is_inside = [&](std::string_view keyword) { return lower.find(keyword) != lower.npos; };
  return std::ranges::any_of(kStyleFunctions, is_inside) || std::ranges::any_of(kScriptLanguages, is_inside);
}

}  // namespace scriptstrip
