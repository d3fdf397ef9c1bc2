// What the sinks noted on a mail about its last scan, and how to tell people why there was none. `source` is the engine
// for that kind of mail.
#pragma once

#include <optional>
#include <string>

#include "mta/deeds.h"
#include "mta/mta.h"
#include "platform/smtp/message.h"

struct ScanMark {
  HRESULT result;
  DWORD flags;              // the bits of ScanFlag that count for mail from this source
  std::vector<Deed> deeds;  // of the filters
  std::string sent_by;      // the server that they judged; empty for the one that connected
  std::string not_obeyed;   // why the robot has not done what the mail asks for; empty when it has
};

// Before an event, so that what is read afterwards comes from this event.
void ForgetScan(IMailMsgProperties* mail);
// Nothing when there was nothing to scan.
std::optional<ScanMark> ReadScanMark(IMailMsgProperties* mail, EngineId source);
// For which mailing lists the list server got the mail, with or without a scan; empty when it didn't.
std::string ListsOf(IMailMsgProperties* mail);

// Such as "tagged by Header Checking (its reason), but could not be saved or forwarded".
std::string Describe(const Deed& deed, EngineId source);
std::string WhyNotScanned(EngineId source, HRESULT result);
