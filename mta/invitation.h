// The text of an invitation, as mail programs show it beside the mail: what it is about, where, and its description.
#pragma once

#include <string>
#include <string_view>

struct InvitationText {
  std::string text;      // in the charset of the invitation; empty when it has none
  bool is_page = false;  // its description is HTML
};

// Of an iCalendar file ("BEGIN:VCALENDAR ...").
InvitationText TextOfInvitation(std::string_view calendar);
