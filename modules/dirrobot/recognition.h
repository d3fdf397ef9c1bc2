// Which mail is for the robot. Finding that out costs no database access and no look-up.
#pragma once

#include "mime/mimeobj/mimeobj.h"
#include "modules/dirrobot/context.h"

namespace dirrobot {

struct CommandMail {
  com::Ptr<IMimeMessage> mime;
  text::Address sender;
  bool has_other_recipients;
};

// A command mail has a recipient that is not local, which only a client that may relay can name; the same sender in
// its envelope and its From field; and the robot in its envelope and in a To field.
std::optional<CommandMail> Recognize(const CContext& context, IPropertyBag* bag);

// For the modules behind the robot, such as that for mailing lists, which sends the mail on to all others.
void TakeRobotOffEnvelope(const CContext& context, IPropertyBag* bag);

}  // namespace dirrobot
