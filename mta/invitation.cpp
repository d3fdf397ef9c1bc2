/*
 * Collects the readable text of an iCalendar file. TextOfInvitation takes one unfolded line after
 * another, keeps those whose property name is in kShown, and adds their unescaped values in the
 * order of the file, each followed by an empty line. At the end it guesses from the tags in the
 * whole text whether that is HTML.
 */
#include "mta/invitation.h"

#include <algorithm>

#include "platform/text/compare.h"

namespace {

constexpr std::string_view kShown[] = {"SUMMARY", "LOCATION", "DESCRIPTION", "X-ALT-DESC", "URL"};

// A line goes on behind a line break and a blank.
std::string TakeLine(std::string_view& rest) {
  std::string line;
  do {
    const std::string_view piece = rest.substr(0, rest.find('\n'));
    // The last line may lack its line break, so no more is removed than is left.
    rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
    line += piece.substr(0, piece.size() - piece.ends_with('\r'));
    if (!rest.starts_with(' ') && !rest.starts_with('\t')) break;
    rest.remove_prefix(1);
  } while (!rest.empty());
  return line;
}

// Behind the property's name and parameters, which may hold a ":" in quotes.
std::string_view ValueOf(std::string_view line) {
  bool is_quoted = false;
  for (size_t at = 0; at < line.size(); ++at) {
    if (line[at] == '"') is_quoted = !is_quoted;
    if (line[at] == ':' && !is_quoted) return line.substr(at + 1);
  }
  return {};
}

// Turns "a\, b\nc" into "a, b", a line break and "c". A backslash at the very end stays.
std::string WithoutEscapes(std::string_view value) {
  std::string text;
  for (size_t at = 0; at < value.size(); ++at) {
    const bool is_escaped = value[at] == '\\' && at + 1 < value.size();
    if (is_escaped) ++at;
    if (is_escaped && text::ToLowerAscii(value[at]) == 'n')
      text += "\r\n";
    else
      text += value[at];
  }
  return text;
}

}  // namespace

InvitationText TextOfInvitation(std::string_view calendar) {
  InvitationText invitation;
  while (!calendar.empty()) {
    const std::string line = TakeLine(calendar);
    // Parameters start with a semicolon, so "SUMMARY;LANGUAGE=en:Lunch" has the name SUMMARY too.
    const std::string_view name = std::string_view(line).substr(0, line.find_first_of(":;"));
    const auto is_it = [&](std::string_view shown) { return text::EqualNoCaseAscii(name, shown); };
    if (std::ranges::any_of(kShown, is_it)) invitation.text += WithoutEscapes(ValueOf(line)) + "\r\n\r\n";
  }
  const std::string lower = text::ToLowerAscii(invitation.text);
  invitation.is_page = lower.find("</") != lower.npos || lower.find("<br") != lower.npos;
  return invitation;
}
