// A mail in a file has no envelope: its header stands in for it.
#pragma once

#include <string>

#include "command/scan.h"
#include "platform/smtp/service/new_mail.h"

// Throws a std::runtime_error when nobody is to get the mail.
smtp::Origin OriginOf(const ScanRequest& request);

// The decoded subject of the mail in a file.
std::u16string SubjectOf(const std::string& file);
