// Sending a mail once more through the SMTP service: when the list server takes a mail out of its way, those of its
// recipients that are no lists still have to get it.
#pragma once

#include <string>
#include <vector>

#include "common/context/module_context.h"

namespace listroute {

struct Feedback {
  std::string sender;
  std::vector<std::string> recipients;
  std::u16string earlier_id;  // of the mail, as the sinks give it
  bool is_junk;
};

// `channels` are those of the engine. Success means that the copy lies in the pickup folder, complete; a failure raises
// a _com_error, and there is none.
void SubmitFeedback(context::CModuleContext* module, const VARIANT* channels, const Feedback& copy, IStream* mail);

}  // namespace listroute
