// Which texts of a mail people see. Whoever judges a mail by its text asks here.
#pragma once

#include <vector>

#include "mime/mimeobj/mimeobj.h"

struct Worksheet;

struct ShownText {
  com::Ptr<IMimeEntity> part;
  bool is_page;                // HTML
  bool is_other_form = false;  // of a text that mail programs show in its place, as the plain text beside a page
};

// Of a part that holds no others. A mail within the mail is none itself, though it may hold some.
bool IsShownText(IMimeEntity* part);

// In the order in which they are read, the texts of invitations behind the others; the other forms stand last. What
// is called an attachment and has a name is none, unless the mail has no other. A mail within the mail is read like a
// part of it, and so is what an S/MIME signature holds. What fails raises a _com_error.
std::vector<ShownText> ShownTexts(IMimeEntity* mail);
// With the worksheet of a message in the engine they are collected once for all modules. Without one, anew.
std::vector<ShownText> ShownTexts(IMimeMessage* mail, Worksheet* sheet);
