/*
 * Turns four forms of mail text into what a reader sees, each by a function that keeps no state
 * between calls. Three of them cut pieces off the front of a view until it is empty or holds no
 * more line breaks; RTF goes through a converting stream instead. An invitation's lines are joined
 * first, then reduced to their shown part, and only then freed of escapes, so that an escaped line
 * break cannot split a line too early.
 */
#include "mta/converted_texts.h"

#include <algorithm>

#include "contentservers/tnefsplit/rtf_text.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/characters.h"
#include "platform/text/compare.h"
#include "platform/text/starts.h"

namespace {

constexpr std::string_view kShown[] = {
    "SUMMARY",    "LOCATION", "DESCRIPTION", "STYLED-DESCRIPTION", "X-ALT-DESC", "URL",  "COMMENT", "CONTACT",
    "CATEGORIES", "ATTACH",   "CONFERENCE",  "RESOURCES",          "FN",         "NOTE", "TITLE",   "ORG"};
constexpr std::string_view kPeople[] = {"ORGANIZER", "ATTENDEE"};

// A line goes on behind a line break and a blank.
std::string TakeLine(std::string_view& rest) {
  std::string line;
  do {
    const std::string_view piece = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
    line += piece.substr(0, piece.size() - piece.ends_with('\r'));
    if (!rest.starts_with(' ') && !rest.starts_with('\t')) break;
    // Only one blank goes: "NOTE:Call", then a break and two blanks before "me", give "NOTE:Call
    // me".
    rest.remove_prefix(1);
  } while (!rest.empty());
  return line;
}

// The piece of a line up to a sign that stands outside quotes; the line begins behind that afterwards.
std::string_view TakeUpTo(std::string_view signs, std::string_view& line) {
  bool is_quoted = false;
  size_t end = 0;
  // The sign itself stays at the front of the line, where ShownOf tests it. A quote that is never
  // closed takes the whole rest.
  for (; end < line.size() && (is_quoted || signs.find(line[end]) == signs.npos); ++end) {
    if (line[end] == '"') is_quoted = !is_quoted;
  }
  const std::string_view piece = line.substr(0, end);
  line.remove_prefix(end);
  return piece;
}

std::string WithoutEscapes(std::string_view value) {
  std::string text;
  for (size_t at = 0; at < value.size(); ++at) {
    // A backslash at the very end escapes nothing and stays. The value "Room 1\, left\nBerg" gives
    // "Room 1, left", a line break and "Berg".
    const bool is_escaped = value[at] == '\\' && at + 1 < value.size();
    if (is_escaped) ++at;
    if (is_escaped && text::ToLowerAscii(value[at]) == 'n')
      text += "\r\n";
    else
      text += value[at];
  }
  return text;
}

// Of a line such as `ORGANIZER;CN="Ann Berg":mailto:ann@example.com` or, as Apple writes it, `item1.NOTE:Call me`.
// Prose is none, but some mail programs show the whole part.
std::string_view ShownOf(std::string_view line) {
  const std::string_view whole = line;
  std::string_view name = TakeUpTo(";:", line);
  if (name.find(' ') != name.npos) return whole;
  // Without a dot rfind gives npos, and adding 1 wraps to 0, so nothing is cut.
  name.remove_prefix(name.rfind('.') + 1);
  const auto is_it = [&](std::string_view shown) { return text::EqualNoCaseAscii(name, shown); };
  const bool is_person = std::ranges::any_of(kPeople, is_it);
  while (line.starts_with(';')) {
    line.remove_prefix(1);
    const std::string_view parameter = TakeUpTo(";:", line);
    // An organizer or attendee is shown by the CN alone, with its quotes if it has any. Without a
    // CN nothing is shown, since neither name is in kShown.
    if (is_person && text::StartsNoCaseAscii(parameter, "CN=")) return parameter.substr(3);
  }
  return !line.empty() && std::ranges::any_of(kShown, is_it) ? line.substr(1) : std::string_view();
}

}  // namespace

InvitationText TextOfInvitation(std::string_view calendar) {
  const std::string_view whole = calendar;
  InvitationText invitation;
  while (!calendar.empty()) {
    const std::string line = TakeLine(calendar);
    const std::string_view shown = ShownOf(line);
    if (!shown.empty()) invitation.text += WithoutEscapes(shown) + "\r\n\r\n";
  }
  if (invitation.text.empty()) invitation.text = whole;
  const std::string lower = text::ToLowerAscii(invitation.text);
  // Looks for signs of HTML such as a closing tag; a lone "a < b" is not one.
  invitation.is_page = lower.find("</") != lower.npos || lower.find("<br") != lower.npos;
  return invitation;
}

std::string TextOfEnriched(std::string_view enriched) {
  std::string text;
  bool is_parameter = false;
  while (!enriched.empty()) {
    const std::string_view piece = enriched.substr(0, enriched.find('<'));
    if (!is_parameter) text += piece;
    enriched.remove_prefix(std::min(piece.size() + 1, enriched.size()));
    // A doubled sign stands for a single one: "a<<b" gives "a<b".
    if (enriched.starts_with('<')) {
      enriched.remove_prefix(1);
      text += '<';
      continue;
    }
    const std::string_view command = enriched.substr(0, enriched.find('>'));
    enriched.remove_prefix(std::min(command.size() + 1, enriched.size()));
    // Other commands vanish alone, but param takes the text up to its end with it, so "red" in the
    // header's example is dropped.
    if (text::EqualNoCaseAscii(command, "param")) is_parameter = true;
    if (text::EqualNoCaseAscii(command, "/param")) is_parameter = false;
  }
  return text;
}

std::string TextOfRtf(std::string_view rtf) {
  // The length is given because the literal holds zero bytes, and a view made from the bare
  // pointer would end at the first.
  constexpr std::string_view kUncompressed("\0\0\0\0\0\0\0\0MELA\0\0\0\0", 16);  // as Outlook's mails hold it
  const auto stored = com::NewMemoryStream(std::string(kUncompressed).append(rtf));
  com::Ptr<IStream> stream;
  com::Check(tnefsplit::CRtfTextStream::Open(stored.get(), stream.Out(), text::kUtf8));
  std::string text;
  char piece[4096];
  HRESULT result = S_OK;
  for (ULONG read = 1; read > 0 && SUCCEEDED(result); text.append(piece, read)) {
    result = stream->Read(piece, sizeof piece, &read);
  }
  return SUCCEEDED(result) ? text : text.append(rtf);
}

std::string TextOfJoinedLines(std::string_view lines) {
  std::string text;
  for (size_t end; (end = lines.find('\n')) != lines.npos;) {
    std::string_view line = lines.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    const bool goes_on = line.ends_with(' ');
    // The lines ">one " and ">two" join to ">onetwo". A line without a blank at its end keeps its
    // break as it came.
    text += goes_on ? line.substr(0, line.size() - 1) : lines.substr(0, end + 1);
    lines.remove_prefix(end + 1);
    if (!goes_on) continue;
    lines.remove_prefix(std::min(lines.find_first_not_of('>'), lines.size()));  // of a quotation
    if (lines.starts_with(' ')) lines.remove_prefix(1);                         // it only guards the line's beginning
  }
  // A last line without a break is added as it is, even with a blank at its end.
  return text.append(lines);
}
