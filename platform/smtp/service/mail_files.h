// The files of a mail in the queue. To accept a mail takes one file; most never need more. The sender waits only until
// a copy of it is on the disk (fresh_copies.h): the file itself is flushed with many others.
//
//   ID.mail      the mail as it was accepted, its first record, and a last line with the size of the mail. A mail is in
//                the queue as long as this file is there
//   ID.record    the record that counts, once it was saved again
//   ID.*.eml     a mail that is arriving, or content that a handler has changed
//
// An older version may have left an ID.mail that holds only the record, which then names an ID.1.eml as the content. Or
// the last line goes on with a checksum.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/smtp/service/mail_record.h"
#include "platform/system/file.h"

namespace smtp {

constexpr char kMailExtension[] = ".mail";
constexpr char kRecordExtension[] = ".record";

constexpr size_t kPiece = 64 * 1024;  // of a mail, that is in memory at a time

// Most disks have one file for so many bytes. Where room is shared, a smaller mail counts as much.
constexpr ULONGLONG kLeastRoom = 16 * 1024;

// The functions throw a _com_error when files cannot be used, or make no sense.

// Writes what stands behind the mail in its first file.
void WriteEnding(sys::File* file, ULONGLONG mail_size, std::string_view record);

struct SavedMail {
  MailRecord record;
  std::optional<ULONGLONG> content_size;  // when the content is still that of the first file
};

SavedMail ReadSavedMail(const std::string& folder, const std::string& id);

}  // namespace smtp
