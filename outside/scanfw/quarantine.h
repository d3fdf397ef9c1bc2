// The quarantine store: one SQLite file, quarantine.edb, with all mails in it. It lies in the folder that config.mdb
// names, beside a folder Logs; quarantine_move.h moves the two. Failures are exceptions. Link quarantine_store.
#pragma once

#include <optional>

#include "outside/scanfw/request.h"
#include "platform/text/date.h"

namespace scanfw {

constexpr char kQuarantineFile[] = "quarantine.edb";

// As config.mdb names it at this moment.
std::string QuarantineFolder();

// The mail is on the disk when it returns. A missing store is made.
void PutIntoQuarantine(const Request& request, IStream* mail);

// Texts are UTF-8, and as the mail has them.
struct QuarantinedMail {
  LONGLONG id;
  text::DateTime time;  // local
  std::string sender;   // empty for the null sender
  std::string recipients;
  std::string module_id;
  std::string reason;  // of that filter, for people
  std::string subject;
};
std::vector<QuarantinedMail> ListQuarantine();  // the oldest first

// Nothing when there is no such mail.
std::optional<std::string> ReadQuarantined(LONGLONG id);

// Sends the mail to its recipients, whom no filter keeps from it any more. It leaves the store when it is safe in the
// pickup folder. False when there is no such mail.
bool ReleaseQuarantined(LONGLONG id);

// Deletes the mails that had come before that local time, and gives their room back to the disk: a few at a time, so
// that no mail on its way into the store waits for it. Returns how many they were.
LONGLONG ClearQuarantine(text::OleDate before);

}  // namespace scanfw
