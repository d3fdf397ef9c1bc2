// A mail in a file has no envelope: its header stands in for it.
#pragma once

#include <optional>
#include <string>

#include "command/scan.h"
#include "platform/smtp/service/new_mail.h"

// How a mail comes to this installation, or how it came when it was here before.
struct MailOrigin {
  smtp::Origin origin;
  size_t start = 0;             // in the file: what other servers have put in front since then is left out
  std::string earlier_id = {};  // of the queue; empty for a mail that was never here
  std::optional<long long> earlier_time = {};  // in seconds since 1970
};

// Throws a std::runtime_error when nobody is to get the mail.
MailOrigin OriginOf(const ScanRequest& request);

// The decoded subject of the mail in a file.
std::u16string SubjectOf(const std::string& file);
