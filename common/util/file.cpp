/*
 * Reads and writes files on top of sys::File, with lines and single bytes as extras. Peek reads
 * ahead for ReadLine, so the system's position may be ahead of the caller's by unread_ bytes. Read
 * and Write first give these back, and Seek and Position subtract them, so lines and raw access
 * can be mixed. CHlpByteReader keeps a buffer of its own outside this account.
 */
#include "common/util/file.h"

#include "common/util/dump.h"

namespace util {
namespace {

sys::OpenOptions OptionsOf(DWORD mode, sys::Disposition disposition) {
  const DWORD access = mode & 0xFF;
  sys::OpenOptions how;
  how.disposition = disposition;
  how.read = access != kWriteFile;
  how.write = access == kWriteFile || access == kReadWriteFile;
  how.share = mode & kShareAll;
  return how;
}

}  // namespace

int CHlpFile::OpenMode(const TextArg& name, bool at_end, DWORD mode) {
  return Open(name, at_end, OptionsOf(mode, sys::Disposition::kOpenExisting));
}

int CHlpFile::CreateMode(const TextArg& name, DWORD mode) {
  return Open(name, false, OptionsOf(mode, sys::Disposition::kCreateAlways));
}

int CHlpFile::Open(const TextArg& name, bool at_end, const sys::OpenOptions& how) {
  Close();
  if (name.empty() || !file_.Open(name.Native(), how)) return 0;
  if (at_end) SeekFromEnd(0);
  return 1;
}

void CHlpFile::Close() {
  file_.Close();
  unread_ = 0;
}

// Puts the file's position back to where the reader of lines stands.
void CHlpFile::GiveBack() {
  if (unread_ != 0) SeekFromCurrent(0);
}

int CHlpFile::Read(void* data, size_t size, size_t* done) {
  GiveBack();
  const std::optional<size_t> read = file_.Read(data, size);
  if (done) *done = read.value_or(0);
  // Without `done` a short read is a failure. With it the caller has to compare sizes, and a read
  // of 0 bytes is a success.
  return read && (done || *read == size);
}

int CHlpFile::Write(const void* data, size_t size, size_t* done) {
  GiveBack();
  const bool written = file_.Write(data, size);
  if (done) *done = written ? size : 0;
  return written;
}

int CHlpFile::Seek(LONGLONG distance, int whence) {
  // With 100 bytes fetched and 30 of them unread, a move by 0 becomes one by -30. GiveBack relies
  // on this.
  if (whence == SEEK_CUR) distance -= static_cast<LONGLONG>(unread_);
  if (!file_.Seek(distance, whence)) return 0;
  // Only after a successful move, for until then the buffer still fits the file's position.
  unread_ = 0;
  return 1;
}

LONGLONG CHlpFile::Position() {
  const std::optional<ULONGLONG> position = file_.Seek(0, SEEK_CUR);
  return position ? static_cast<LONGLONG>(*position - unread_) : -1;
}

template <class Char>
int TextFile<Char>::WriteLine(std::basic_string_view<Char> text) {
  if (!text.data()) return -1;
  std::basic_string<Char> line(text);
  line += '\r';
  line += '\n';
  return Write(line.data(), line.size() * sizeof(Char)) ? static_cast<int>(text.size() * sizeof(Char)) : 0;
}

template <class Char>
int TextFile<Char>::ReadLine(std::basic_string<Char>& line, size_t maximum) {
  line.clear();
  line_position_ = Position();
  Char unit;
  // Tells the end of the file, -1, from an empty line, 0.
  if (maximum == 0 || !Peek(unit)) return -1;
  while (line.size() < maximum && Peek(unit)) {
    Skip();
    Char next;
    // Only CR LF ends a line; either alone stays in the text. Skip has to come first, so that Peek
    // sees the next unit, even from a new buffer.
    if (unit == '\r' && Peek(next) && next == '\n') {
      Skip();
      break;
    }
    line += unit;
  }
  return static_cast<int>(line.size());
}

template <class Char>
bool TextFile<Char>::Peek(Char& unit) {
  if (unread_ == 0) {
    const size_t read = file_.Read(buffer_, sizeof buffer_).value_or(0);
    buffered_ = unread_ = read - read % sizeof(Char);
    if (unread_ == 0) return false;
  }
  unit = buffer_[(buffered_ - unread_) / sizeof(Char)];
  return true;
}

template <class Char>
int TextFile<Char>::WriteDump(const void* data, size_t length) {
  if (!data || length == 0) return 0;
  const std::string rows = DumpRows(data, length);
  if constexpr (sizeof(Char) == 1) return Write(rows.data(), rows.size());
  const std::u16string wide = text::FromUtf8(rows);
  return Write(wide.data(), wide.size() * sizeof(char16_t));
}

template class TextFile<char>;
template class TextFile<char16_t>;

void CHlpByteReader::Attach(CHlpFile& file) {
  file_ = &file;
  filled_ = next_ = 0;
}

int CHlpByteReader::NextByte() {
  const int byte = PeekByte();
  if (byte >= 0) ++next_;
  return byte;
}

int CHlpByteReader::PeekByte() {
  if (next_ == filled_) {
    next_ = filled_ = 0;
    // Passing filled_ makes Read accept a short last block. After a failure both marks are 0, so
    // the next call tries again.
    if (!file_ || !file_->Read(buffer_, sizeof buffer_, &filled_) || filled_ == 0) return -1;
  }
  return buffer_[next_];
}

}  // namespace util
