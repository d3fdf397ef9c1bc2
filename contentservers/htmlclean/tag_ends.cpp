/*
 * Finds the ">" that ends a tag, under two ways of reading quotes. Find goes from mark to mark: a
 * ">" ends the tag, while an opening quote leads on behind its closing one. It keeps the next mark
 * and the quotes that led nowhere between calls, which is why tags must come in order.
 * IsOpenForReaders walks the attributes of one tag and uses only the last ">" and quotes of the
 * document.
 */
#include "contentservers/htmlclean/tag_ends.h"

#include <vector>

#include "platform/text/compare.h"

namespace htmlclean {
namespace {

constexpr size_t kNone = std::u16string_view::npos;

bool IsQuote(char16_t c) {
  return c == '"' || c == '\'';
}

size_t SkipSpace(std::u16string_view text, size_t at) {
  while (at < text.size() && text::IsSpace(text[at])) ++at;
  return at;
}

}  // namespace

TagEnds::TagEnds(std::u16string_view html)
    : html_(html), last_end_(html.rfind('>')), last_single_(html.rfind('\'')), last_double_(html.rfind('"')) {}

size_t TagEnds::Find(size_t from) {
  // A kept mark at or behind `from` is still the first one there, so the text is not searched
  // again.
  if (next_.end == 0 || next_.begin < from) next_ = FindMark(from);
  std::vector<size_t> passed;
  for (Mark mark = next_; mark.kind != 0 && !stuck_.contains(mark.begin);) {
    if (mark.kind == '>') return mark.end;
    passed.push_back(mark.begin);
    const size_t closed = FindQuoteEnd(mark.kind, mark.end);
    if (closed == kNone) break;
    mark = FindMark(closed);
  }
  // Later tags that reach one of these quotes give up at once.
  stuck_.insert(passed.begin(), passed.end());
  return kNone;
}

TagEnds::Mark TagEnds::FindMark(size_t from) const {
  for (size_t at = from; at < html_.size(); ++at) {
    if (html_[at] == '>') return {at, at + 1, '>'};
    if (html_[at] != '=') continue;
    const size_t behind = SkipSpace(html_, at + 1);
    // In `a= "x>y"` the ">" is hidden; in `a="x>y"` it ends the tag.
    if (behind > at + 1 && behind < html_.size() && IsQuote(html_[behind])) return {at, behind + 1, html_[behind]};
    // The loop's step then lands on the first character that is not a blank, which may itself be a
    // mark.
    at = behind - 1;
  }
  return {html_.size(), html_.size(), 0};
}

// Further quotes belong to the closing one, and one single quote between blanks.
size_t TagEnds::FindQuoteEnd(char16_t quote, size_t from) const {
  size_t end = html_.find(quote, from);
  if (end == kNone) return kNone;
  while (end < html_.size() && html_[end] == quote) ++end;
  if (quote == '"') return end;
  const size_t second = SkipSpace(html_, end);
  if (second == end || second >= html_.size() || html_[second] != quote) return end;
  const size_t behind = SkipSpace(html_, second + 1);
  return behind > second + 1 ? behind : end;
}

bool TagEnds::IsOpenForReaders(size_t begin, size_t end) const {
  if (last_end_ == kNone || last_end_ < begin) return true;
  const std::u16string_view tag = html_.substr(0, end);
  const auto skip_word = [&](size_t at) {
    while (at < end && !text::IsSpace(tag[at]) && tag[at] != '>') ++at;
    return at;
  };
  bool has_name = false;  // of an attribute that may get a value
  for (size_t at = std::min(skip_word(begin), tag.find('/', begin + 2)); at < end && tag[at] != '>';) {
    if (tag[at] != '=' || !has_name) {
      has_name = tag[at] != '/' && (has_name || !text::IsSpace(tag[at]));
      ++at;
      continue;
    }
    has_name = false;
    at = SkipSpace(tag, at + 1);
    if (at == end) return false;
    if (!IsQuote(tag[at])) {
      at = skip_word(at);
      continue;
    }
    const size_t closed = tag.find(tag[at], at + 1);
    // A quote of this kind further on in the document could still close the value, so the tag is
    // open only if this is the last one.
    if (closed == kNone) return at == (tag[at] == '"' ? last_double_ : last_single_);
    at = closed + 1;
  }
  return false;
}

}  // namespace htmlclean
