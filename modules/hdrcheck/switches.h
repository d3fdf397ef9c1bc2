// The switches of the header checks, in the order in which they are read: for the checks and for the console.
#pragma once

#include "platform/text/types.h"

namespace hdrcheck {

// A column of config.mdb, in which any number but 0 is on.
struct Switch {
  const char16_t* table;
  const char16_t* column;
  const char16_t* label;  // in the log
  // The column with its limit, which counts only while the switch is on.
  const char16_t* limit = nullptr;
  const char16_t* limit_label = nullptr;
};

inline constexpr Switch kSwitches[] = {
    {u"antispam2", u"checkemptyfrom", u"Empty MIME FROM check enabled"},
    {u"antispam2", u"checkemailformat", u"Malformed MIME FROM check enabled"},
    {u"antispam2", u"checkstructure", u"Doubtful structure check enabled"},
    {u"antispam2", u"checkrecipcount", u"Maximum recipient count check enabled", u"maxrecipcount",
     u"Maximum recipient count:"},
    {u"antispam2", u"checkvalidto", u"Different MIME/SMTP TO check enabled"},
    {u"antispam2", u"enable_remoteimage", u"Remote images check enabled", u"remoteimage_bytecount",
     u"Maximum body size:"},
    {u"antispam2", u"checkdnslookup", u"DNS lookup on sending domain enabled"},
    {u"antispam2", u"enable_numaddr", u"Digits in address check enabled", u"numaddr", u"Maximum digits allowed:"},
    {u"antispam2", u"enable_recipientinsubject", u"Recipient in subject check enabled"},
    {u"antispam2", u"enable_encodedip", u"Encoded IP check enabled"},
    {u"edt", u"embeddedgifblocker_enabled", u"Embedded images check enabled"},
    {u"edt", u"checkpdfspam_enabled", u"File and Pdf checks enabled"},
    {u"antispam2", u"enable_charsets", u"Language/charset checks enabled"},
};

}  // namespace hdrcheck
