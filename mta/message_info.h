// What the actions and the monitor need to know about the message being processed. Its texts hold no control
// characters. The message's property holder carries the record's handle as ORVEL_MTA_MessageInfo.
#pragma once

#include <string>
#include <vector>

#include "platform/text/date.h"
#include "platform/text/types.h"

enum MessageResult : DWORD {
  kResultNone = 0,
  kResultOk = 1,
  kResultBlocked = 2,
  kResultWhitelisted = 3,
  kResultFailed = 4,
};

class CIMessageInfo {
 public:
  explicit CIMessageInfo(DWORD engine_id);

  // Lines for the monitor, their fields separated by tabs.
  std::u16string GetArrivalLine() const;
  std::u16string GetVerdictLine() const;
  void SetResult(MessageResult code);

  std::vector<std::u16string> recipients;  // the envelope's, in their order
  std::vector<std::u16string> senders;     // one: the From field, else the envelope's sender
  std::u16string unique_id;
  std::u16string message_id = u"N\\A";
  DWORD source_id;
  MessageResult result_code = kResultNone;
  std::u16string subject = u"N\\A";
  std::u16string status_text;
  std::u16string module_name;
  text::DateTime arrival_time;  // local
  text::DateTime verdict_time;
};

// Text that goes into lines and fields: a line break in it would begin another one.
std::u16string BlankControls(std::u16string_view text);
