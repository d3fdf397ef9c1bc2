// Which texts of a mail people see. Whoever judges a mail by its text asks here.
#pragma once

#include <vector>

#include "mime/mimeobj/mimeobj.h"

struct Worksheet;

struct ShownText {
  com::Ptr<IMimeEntity> part;
  bool is_page;  // HTML
  // People may see it without the others: it stands in a mail or a file that this one brings along, or is an invitation
  // or a form that only some mail programs show.
  bool is_apart = false;
  bool is_other_form = false;  // of a text that mail programs show in its place, as the plain text beside a page
};

// Of a part that holds no others: whether it is a file or a mail that the mail brings along, and not one of its texts.
// People may be shown it all the same.
bool IsAttachment(IMimeEntity* part);

// Whatever some mail program may show as a text is one here. In the order in which they are read: first what stands in
// the mail, then what is apart, then the other forms. If all stand apart, none does. What fails raises a _com_error.
std::vector<ShownText> ShownTexts(IMimeEntity* mail);
// With the worksheet of a message in the engine they are collected once for all modules. Without one, anew.
std::vector<ShownText> ShownTexts(IMimeMessage* mail, Worksheet* sheet);
