// What the whitelist has made of a bounce or an out-of-office reply: the value of ORVEL_ASEMSGPROPS_WHITELISTED_NDR.
#pragma once

#include "platform/text/types.h"

enum ReportOutcome : LONG {
  kReportUnknown = 0,
  kReportOfWelcomeRecipient = 1,  // of the mail that it returns
  kReportOfWelcomePostmaster = 2,
};
