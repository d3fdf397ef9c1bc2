// How a content module waits for the network without holding up other mail. ProcessMessage3 puts what it has to ask
// into the bag, and returns without a verdict. The engine lets other messages through the chain while it has that
// asked, and then calls the module for the message once more, from InitMessage3 on. The answers are in
// ORVEL_MTA_Findings then.
#pragma once

#include "platform/com/interfaces.h"

constexpr char16_t ORVEL_MTA_Questions[] = u"ORVEL_MTA_Questions";  // VT_UNKNOWN, an IQuestions

struct IQuestions : IUnknown {
  static constexpr IID kId = sys::Guid("{7B0C6F0E-52D4-4E0B-9C1D-6E1B7A3F4C58}");
  // On the message's own thread, beside all functions of the module's context and after a change of its settings. Of
  // the bag it may use the message alone: the information retriever and the channels serve others meanwhile.
  virtual void Ask() = 0;
};
