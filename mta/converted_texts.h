// Texts in forms of their own, as mail programs show them.
#pragma once

#include <string>
#include <string_view>

// What an invitation is about, where, who is invited, and its description. Of a contact's card, which is written alike,
// his name and what is noted of him. All of it, if it has none of that.
struct InvitationText {
  std::string text;
  bool is_page = false;  // its description is HTML
};

// Of an iCalendar file ("BEGIN:VCALENDAR ...").
InvitationText TextOfInvitation(std::string_view calendar);

// Of text/enriched and its forerunner text/richtext ("<bold>Now</bold> or <param>red</param> never").
std::string TextOfEnriched(std::string_view enriched);

// Of an RTF document ("{\rtf1 ..."). Behind a flaw, where nobody knows what is shown, stands the whole source.
std::string TextOfRtf(std::string_view rtf);

// Of text/plain with "delsp=yes": a blank at a line's end joins it to the next one, and disappears.
std::string TextOfJoinedLines(std::string_view lines);
