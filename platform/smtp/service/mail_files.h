// The files of a mail in the queue. To accept a mail takes one file and one flush of it; most never need more.
//
//   ID.mail      the mail as it was accepted, its first record, and a last line with the size of the mail.
//                A mail is in the queue as long as this file is there
//   ID.record    the record that counts, once it was saved again
//   ID.1.eml …   a mail that is arriving, or content that a handler has changed
#pragma once

#include <string>

#include "platform/smtp/service/mail_record.h"

namespace smtp {

constexpr char kMailExtension[] = ".mail";
constexpr char kRecordExtension[] = ".record";

// What stands behind the mail in its first file.
std::string EndingOf(const MailRecord& record, ULONGLONG mail_size);

struct SavedMail {
  MailRecord record;
  std::optional<ULONGLONG> content_size;  // when the content is still that of the first file
};

// Throws a _com_error when the files cannot be read, or make no sense.
SavedMail ReadSavedMail(const std::string& folder, const std::string& id);

}  // namespace smtp
