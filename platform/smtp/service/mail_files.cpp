#include "platform/smtp/service/mail_files.h"

#include <zlib.h>

#include <charconv>

#include "platform/com/last_error.h"
#include "platform/system/path.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr size_t kLastLine = 30;  // 20 digits, a blank, 8 digits, and the line's end

void Require(bool makes_sense) {
  if (!makes_sense) throw _com_error(HRESULT_FROM_WIN32(ERROR_READ_FAULT));
}

std::string ReadAt(sys::File* file, ULONGLONG offset, size_t size) {
  std::string text(size, '\0');
  com::CheckSystem(file->Seek(LONGLONG(offset), SEEK_SET).has_value());
  Require(file->Read(text.data(), size) == size);
  return text;
}

// Of the file's first `size` bytes.
std::string LastLine(sys::File* file, ULONGLONG size, ULONGLONG mail_size) {
  uLong checksum = 0;
  for (ULONGLONG offset = 0; offset < size; offset += kPiece) {
    const std::string piece = ReadAt(file, offset, std::min<ULONGLONG>(kPiece, size - offset));
    checksum = crc32_z(checksum, reinterpret_cast<const Bytef*>(piece.data()), piece.size());
  }
  return text::Format("%020I64u %08lX\n", mail_size, DWORD(checksum));
}

struct FirstFile {
  FirstFile(const std::string& folder, const std::string& id) {
    com::CheckSystem(file.Open(sys::JoinPath(folder, id + kMailExtension), {}));
    const ULONGLONG size = file.Size().value_or(0);
    Require(size >= kLastLine);
    last_line = ReadAt(&file, size - kLastLine, kLastLine);
    is_record_alone = last_line.ends_with("\nend\n") && ReadMailRecord(ReadAt(&file, 0, size));
    record_end = is_record_alone ? size : size - kLastLine;
    if (is_record_alone) return;
    const auto [end, error] = std::from_chars(last_line.data(), &last_line.back(), mail_size);
    Require(error == std::errc() && *end == ' ' && mail_size < record_end);
  }
  std::string Record() { return ReadAt(&file, mail_size, record_end - mail_size); }

  sys::File file;
  bool is_record_alone = false;
  ULONGLONG mail_size = 0;
  ULONGLONG record_end = 0;
  std::string last_line;
};

}  // namespace

void WriteEnding(sys::File* file, ULONGLONG mail_size, std::string_view record) {
  com::CheckSystem(file->Seek(LONGLONG(mail_size), SEEK_SET) && file->Write(record));
  const ULONGLONG record_end = mail_size + record.size();
  const std::string last_line = LastLine(file, record_end, mail_size);
  com::CheckSystem(file->Seek(LONGLONG(record_end), SEEK_SET) && file->Write(last_line));
}

void RequireWholeMail(const std::string& folder, const std::string& id) {
  if (sys::FileExists(sys::JoinPath(folder, id + kRecordExtension))) return;  // it was flushed, or restored
  FirstFile first(folder, id);
  if (first.is_record_alone) return;  // that got its name after the flush
  Require(first.last_line == LastLine(&first.file, first.record_end, first.mail_size));
}

SavedMail ReadSavedMail(const std::string& folder, const std::string& id) {
  FirstFile first(folder, id);
  std::optional<std::string> text = sys::ReadWholeFile(sys::JoinPath(folder, id + kRecordExtension));
  com::CheckSystem(text || sys::LastError() == ERROR_FILE_NOT_FOUND);
  std::optional<MailRecord> record = ReadMailRecord(text ? *text : first.Record());
  Require(record.has_value());
  SavedMail saved = {*std::move(record), std::nullopt};
  if (saved.record.content == id + kMailExtension) saved.content_size = first.mail_size;
  return saved;
}

}  // namespace smtp
