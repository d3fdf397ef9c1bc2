/*
 * Writes and reads the end of a mail's first file, where the record follows the mail and a last
 * line tells where the mail stops. Reading starts from that last line and prefers a separate
 * record file.
 */
#include "platform/smtp/service/mail_files.h"

#include <charconv>

#include "platform/com/last_error.h"
#include "platform/system/path.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

// WriteEnding makes 21 bytes: 20 digits and the line's end. The rest is for longer lines of older
// versions.
constexpr size_t kLongestLastLine = 30;

void Require(bool makes_sense) {
  if (!makes_sense) throw _com_error(HRESULT_FROM_WIN32(ERROR_READ_FAULT));
}

std::string ReadAt(sys::File* file, ULONGLONG offset, size_t size) {
  std::string text(size, '\0');
  com::CheckSystem(file->Seek(LONGLONG(offset), SEEK_SET).has_value());
  Require(file->Read(text.data(), size) == size);
  return text;
}

}  // namespace

void WriteEnding(sys::File* file, ULONGLONG mail_size, std::string_view record) {
  const std::string last_line = text::Format("%020I64u\n", mail_size);
  com::CheckSystem(file->Seek(LONGLONG(mail_size), SEEK_SET) && file->Write(std::string(record) + last_line));
}

SavedMail ReadSavedMail(const std::string& folder, const std::string& id) {
  sys::File first;
  com::CheckSystem(first.Open(sys::JoinPath(folder, id + kMailExtension), {}));
  ULONGLONG mail_size = 0, record_end = first.Size().value_or(0);
  Require(record_end > kLongestLastLine);
  std::string last_line = ReadAt(&first, record_end - kLongestLastLine, kLongestLastLine);
  // The search starts before the final line end, at 28 of 30 bytes. If it finds nothing, npos + 1
  // is 0 and erases nothing.
  last_line.erase(0, last_line.rfind('\n', last_line.size() - 2) + 1);
  const bool is_record_alone = last_line == "end\n";
  if (!is_record_alone) {
    record_end -= last_line.size();
    const auto parsed = std::from_chars(last_line.data(), last_line.data() + last_line.size(), mail_size);
    Require(parsed.ec == std::errc() && mail_size < record_end);
  }

  std::optional<std::string> text = sys::ReadWholeFile(sys::JoinPath(folder, id + kRecordExtension));
  // Only a missing file may lead to the first record. After any other error that record could be
  // out of date.
  com::CheckSystem(text || sys::LastError() == ERROR_FILE_NOT_FOUND);
  std::optional<MailRecord> record = ReadMailRecord(text ? *text : ReadAt(&first, mail_size, record_end - mail_size));
  Require(record.has_value());
  SavedMail saved = {*std::move(record), std::nullopt};
  if (saved.record.content == id + kMailExtension) saved.content_size = mail_size;
  return saved;
}

}  // namespace smtp
