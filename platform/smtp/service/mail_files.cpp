#include "platform/smtp/service/mail_files.h"

#include <charconv>

#include "platform/smtp/service/failure.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr size_t kLastLine = 21;  // 20 digits and the line's end

void Require(bool makes_sense) {
  if (!makes_sense) throw _com_error(HRESULT_FROM_WIN32(ERROR_READ_FAULT));
}

std::string ReadAt(sys::File* file, ULONGLONG offset, size_t size) {
  std::string text(size, '\0');
  Check(file->Seek(LONGLONG(offset), SEEK_SET).has_value());
  Require(file->Read(text.data(), size) == size);
  return text;
}

}  // namespace

std::string EndingOf(const MailRecord& record, ULONGLONG mail_size) {
  return WriteMailRecord(record) + text::Format("%020I64u\n", mail_size);
}

SavedMail ReadSavedMail(const std::string& folder, const std::string& id) {
  sys::File file;
  Check(file.Open(sys::JoinPath(folder, id + kMailExtension), {}));
  const ULONGLONG file_size = file.Size().value_or(0);
  Require(file_size >= kLastLine);
  const ULONGLONG record_end = file_size - kLastLine;
  const std::string line = ReadAt(&file, record_end, kLastLine);
  ULONGLONG mail_size = 0;
  Require(std::from_chars(line.data(), &line.back(), mail_size).ptr == &line.back() && mail_size < record_end);

  std::optional<std::string> text = sys::ReadWholeFile(sys::JoinPath(folder, id + kRecordExtension));
  Check(text || sys::LastError() == ERROR_FILE_NOT_FOUND);
  std::optional<MailRecord> record = ReadMailRecord(text ? *text : ReadAt(&file, mail_size, record_end - mail_size));
  Require(record.has_value());
  SavedMail saved = {*std::move(record), std::nullopt};
  if (saved.record.content == id + kMailExtension) saved.content_size = mail_size;
  return saved;
}

}  // namespace smtp
