/*
 * Splits a setting into the markers of automatic replies and looks for them in subjects. Refresh
 * hands the registry text to Parse, which takes a text without quotes as one marker and leaves any
 * other to ParseQuoted. Both ways end in Store, which fills the set that IsOutOfOffice searches.
 */
#include "modules/framework/out_of_office.h"

#include <algorithm>

#include "modules/framework/text.h"

namespace framework {
namespace {

constexpr std::u16string_view kBuiltInMarker = u"Out of Office AutoReply: ";

bool IsAtEnd(std::u16string_view list, size_t quote) {
  // Also true with one character left, so a comma after the last quote ends the list. Where it is
  // false, list[quote + 1] exists.
  return quote + 2 >= list.size();
}

// A quote belongs to the marker unless a comma follows it or the list ends with it.
size_t FindClosingQuote(std::u16string_view list, size_t start) {
  // In "The "big" trip","Gone" the quotes around big are passed over, as b and a space follow
  // them; the one after trip closes. The result is npos when none does.
  size_t quote = list.find(u'"', start);
  while (quote != list.npos && !IsAtEnd(list, quote) && list[quote + 1] != u',') quote = list.find(u'"', quote + 1);
  return quote;
}

}  // namespace

bool OOParser::Refresh(const OrvelRegConfig& config) {
  logger_.WriteInfoF(u"Refreshing OOParser out-of-office string list ...");
  const auto raw = config.ReadString(u"awx_outofoffice");
  if (raw) Parse(*raw);
  return raw.has_value();
}

void OOParser::Parse(std::u16string_view raw) {
  const std::u16string_view list = TrimCopy(raw, u' ');
  logger_.WriteInfoF(u">> Parsing RAW OO string");
  if (list.empty()) {
    logger_.WriteInfoF(u"Raw out-of-office list is empty ...");
  } else {
    logger_.WriteInfoF(u"Raw out-of-office string list < %s >", list);
    // Comes after the test for an empty text, which has to leave the old markers. A list of ""
    // does clear them, and the built-in marker holds again.
    markers_.clear();
    list.find(u'"') == list.npos ? Store(list) : ParseQuoted(list);
  }
  logger_.WriteInfoF(u"<< Parsing RAW OO string");
}

void OOParser::ParseQuoted(std::u16string_view list) {
  for (size_t opening = list.find(u'"'); opening != list.npos;) {
    const size_t start = opening + 1, closing = FindClosingQuote(list, start);
    // Without a closing quote the count is huge, and substr cuts it to the rest of the list.
    const std::u16string_view marker = TrimCopy(list.substr(start, closing - start), u' ');
    Store(marker);
    if (closing == list.npos) {
      logger_.WriteInfoF(u"Out-of-office string: <%s> [s:%d]", marker, start);
      return logger_.WriteInfoF(u"OOParser finished processing OO list (1)");
    }
    logger_.WriteInfoF(u"Out-of-office string: <%s> [s:%d,l:%d]", marker, start, closing - start);
    if (IsAtEnd(list, closing)) return logger_.WriteInfoF(u"OOParser finished processing OO list (2)");
    opening = list.find(u'"', closing + 1);
  }
}

// An empty one would be found in every subject.
void OOParser::Store(std::u16string_view marker) {
  if (!marker.empty()) markers_.emplace(marker);
}

bool OOParser::IsOutOfOffice(std::u16string_view subject) const {
  const auto is_in_subject = [&](std::u16string_view marker) { return subject.find(marker) != subject.npos; };
  return markers_.empty() ? is_in_subject(kBuiltInMarker) : std::ranges::any_of(markers_, is_in_subject);
}

}  // namespace framework
