/*
 * Judges whether a style attribute hides its element, and follows the tags from there until that
 * element ends. Takes counts the open elements of its name and the blocks begun in it, and so must
 * be told of each tag in the page's order.
 */
#include "outside/htmlreader/hiding.h"

#include <algorithm>

#include "outside/htmlreader/layout.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

constexpr Name kParagraph = "p";
constexpr Name kWithoutContent[] = {"area",  "base", "br",   "col",   "embed",  "hr",    "img",
                                    "input", "link", "meta", "param", "source", "track", "wbr"};
constexpr Name kEndedByItsLike[] = {"dd", "dt", "li", "option", "p", "td", "th", "tr"};

// "0px" and "0.0em" are nothing, "0.5em" is not.
bool IsNothing(Text size) {
  return size.starts_with('0') && std::ranges::none_of(size, [](char16_t c) { return c >= '1' && c <= '9'; });
}

}  // namespace

Sight SightByStyle(Text style) {
  Sight sight = Sight::kUnsaid;
  while (!style.empty()) {
    const Text declaration = style.substr(0, style.find(u';'));
    style.remove_prefix(std::min(declaration.size() + 1, style.size()));
    const size_t colon = declaration.find(u':');
    if (colon == declaration.npos) continue;
    const Text name = text::Trim(declaration.substr(0, colon)), value = text::Trim(declaration.substr(colon + 1));
    // The last declaration that says something wins: "display:none;display:block" is kShown. A
    // font size other than zero says nothing.
    if (text::EqualNoCaseAscii(name, u"display"))
      sight = text::StartsNoCaseAscii(value, u"none") ? Sight::kHidden : Sight::kShown;
    else if (text::EqualNoCaseAscii(name, u"font-size") && IsNothing(value))
      sight = Sight::kHidden;
  }
  return sight;
}

bool Hiding::Takes(Name tag, bool is_end, bool hides) {
  const bool is_block = Layout::IsBlock(tag);
  if (is_on() && is_end) {
    if (tag == element_) return --depth_, true;
    if (!is_block || blocks_ > 0) return blocks_ -= is_block, true;
    depth_ = 0;  // an element around it ends
    return false;
  }
  if (is_on()) {
    const bool ends =
        tag == element_ ? std::ranges::count(kEndedByItsLike, tag) > 0 : element_ == kParagraph && is_block;
    if (!ends) return depth_ += tag == element_, blocks_ += is_block, true;
    // The tag is still looked at below, as it may begin a stretch itself, like the second of two
    // hidden li.
    depth_ = 0;
  }
  // An element without content has no end tag, and its stretch would run on over what follows.
  if (is_end || !hides || std::ranges::count(kWithoutContent, tag) > 0) return false;
  element_ = tag;
  depth_ = 1;
  blocks_ = 0;
  return true;
}

}  // namespace html
