// The texts of a command mail.
#pragma once

#include <string>

#include "common/log/component_log.h"
#include "mime/mimeobj/mimeobj.h"

namespace dirrobot {

struct Bodies {
  std::u16string text;  // made of the HTML where the mail has no other
  std::u16string html;
};

// Of the first part of each kind that has no file name. One in an unknown charset is empty.
Bodies ReadBodies(const logging::ComponentLog& log, IMimeEntity* mail);

// Its first 65,535 characters, as a reader sees them.
std::u16string ConvertHtmlToText(const logging::ComponentLog& log, const std::u16string& html);

}  // namespace dirrobot
