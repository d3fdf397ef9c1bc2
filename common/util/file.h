// Files of bytes or of text lines, by names of either width. Results are non-zero for success.
#pragma once

#include <string>
#include <string_view>

#include "common/util/text_arg.h"
#include "platform/system/file.h"

namespace util {

// How a file is opened: the access, and what others may do with the file meanwhile. Nothing shared keeps them out.
enum FileMode : DWORD {
  kReadFile = 0,
  kWriteFile = 1,
  kReadWriteFile = 2,
  kShareRead = 0x100,
  kShareWrite = 0x200,
  kShareDelete = 0x400,
  kShareAll = 0x700,
};

// Opening closes the file that was open before.
class CHlpFile {
 public:
  virtual ~CHlpFile() = default;

  // An existing file.
  int OpenA(std::string_view name, bool at_end, DWORD mode) { return OpenMode(name, at_end, mode); }
  int OpenW(std::u16string_view name, bool at_end, DWORD mode) { return OpenMode(name, at_end, mode); }
  // A new file in place of any old one.
  int CreateA(std::string_view name, DWORD mode) { return CreateMode(name, mode); }
  int CreateW(std::u16string_view name, DWORD mode) { return CreateMode(name, mode); }
  // With exactly these options.
  int OpenExA(std::string_view name, bool at_end, const sys::OpenOptions& how) { return Open(name, at_end, how); }
  int OpenExW(std::u16string_view name, bool at_end, const sys::OpenOptions& how) { return Open(name, at_end, how); }
  int CreateFileA(std::string_view name, const sys::OpenOptions& how) { return Open(name, false, how); }
  int CreateFileW(std::u16string_view name, const sys::OpenOptions& how) { return Open(name, false, how); }
  void Close();

  // Without `done`, fewer bytes than asked for are a failure.
  int Read(void* data, size_t size, size_t* done = nullptr);
  int Write(const void* data, size_t size, size_t* done = nullptr);

  int SeekFromStart(LONGLONG distance) { return Seek(distance, SEEK_SET); }
  int SeekFromEnd(LONGLONG distance) { return Seek(distance, SEEK_END); }
  int SeekFromCurrent(LONGLONG distance) { return Seek(distance, SEEK_CUR); }
  LONGLONG Position();  // -1 on failure

 protected:
  sys::File file_;
  size_t unread_ = 0;  // bytes that a reader of lines has taken from the file and not handed out yet

 private:
  int OpenMode(const TextArg& name, bool at_end, DWORD mode);
  int CreateMode(const TextArg& name, DWORD mode);
  int Open(const TextArg& name, bool at_end, const sys::OpenOptions& how);
  int Seek(LONGLONG distance, int whence);
  void GiveBack();
};
using CHlpWideFile = CHlpFile;

// Lines end in CR LF. Reading lines mixes freely with the other operations.
template <class Char>
class TextFile : public CHlpFile {
 public:
  // The number of bytes of the text, 0 when it could not be written, -1 without a text.
  int WriteLine(std::basic_string_view<Char> text);

  // The line's length, -1 at the end of the file. What a line has beyond `maximum` is left for the next call.
  int ReadLine(std::basic_string<Char>& line, size_t maximum = std::string::npos);
  LONGLONG LinePosition() const { return line_position_; }  // where the last line read begins

  // The data as rows of 16 bytes, in hexadecimal and as characters.
  int WriteDump(const void* data, size_t length);

 private:
  bool Peek(Char& unit);
  void Skip() { unread_ -= sizeof(Char); }

  Char buffer_[256];
  size_t buffered_ = 0;  // bytes in the buffer; the last of them are unread
  LONGLONG line_position_ = 0;
};
using CHlpTextFile = TextFile<char>;
using CHlpWideTextFile = TextFile<char16_t>;

// Reads a file byte by byte.
class CHlpByteReader {
 public:
  void Attach(CHlpFile& file);  // which must outlive its use
  int NextByte();               // -1 at the end of the file
  int PeekByte();               // without advancing

 private:
  CHlpFile* file_ = nullptr;
  BYTE buffer_[4096];
  size_t filled_ = 0;
  size_t next_ = 0;
};

}  // namespace util
