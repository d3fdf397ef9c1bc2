// Buffered reading and writing of streams. The parser sees lines, the writer single texts; the streams see large
// blocks.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "mime/utils.h"
#include "platform/com/interfaces.h"

namespace mime {

// Reads a stream by lines. In line mode a line ends at CR LF or a lone LF; in binary mode only at CR LF.
class CStreamTextReader {
 public:
  CStreamTextReader(const CUtils& context, IStream* stream);

  void SetBinary(bool binary) { binary_ = binary; }

  // The next line without its break, valid until the next call.
  std::string_view ReadLine();

  // The rest of the line, or as much of it as is at hand: a line may be as long as the mail.
  struct Piece {
    std::string_view bytes;
    bool ends_line;
  };
  Piece ReadPiece();

  // True once a line was ended by the end of the input.
  bool met_end() const { return met_end_; }

  // At least `size` bytes that come next, fewer only at the end of the input. Nothing is taken.
  std::string_view Peek(size_t size);
  bool IsAtEnd() { return Peek(1).empty(); }

  // Position in the stream of the next byte, and going back to one.
  ULONGLONG GetPosition() const { return position_; }
  void SeekTo(ULONGLONG position);

  // Gives back what was read ahead: the stream stands behind the last byte taken.
  void Finish() { SeekStream(position_); }

 private:
  bool Fill();
  void MakeRoom();
  void Take(size_t size);
  void SeekStream(ULONGLONG position);
  size_t FindBreak(size_t from, size_t* length) const;

  com::Ptr<IStream> stream_;
  CUtils::Buffer buffer_;
  std::unique_ptr<char[]> long_buffer_;  // takes the buffer's place once a longer stretch was needed in one piece
  char* storage_;                        // holds the stream's bytes from its start to the end of `ahead_`
  size_t capacity_ = CUtils::kBufferSize;
  std::string_view ahead_;  // read, not yet taken
  ULONGLONG position_ = 0;
  bool binary_ = true;
  bool input_ended_ = false;
  bool met_end_ = false;
};

// Collects what is written and hands it on in large blocks. Flush is the last step and reports failure.
class CLazyStreamWriter {
 public:
  CLazyStreamWriter(const CUtils& context, IStream* stream) : stream_(stream), buffer_(context) {}

  void Put(char byte) { *Reserve(1) = byte, fill_ += 1; }
  void Write(std::string_view bytes);
  // Up to `size` bytes of a stream from a position on; returns how many it had.
  ULONGLONG Copy(IStream& from, ULONGLONG position, ULONGLONG size = ULONGLONG(-1));
  void Flush();

  bool is_empty() const { return fill_ == 0 && !last_flushed_; }
  char last_byte() const { return fill_ > 0 ? buffer_.data()[fill_ - 1] : last_flushed_.value_or('\0'); }

  // Room for up to `size` bytes (a few kilobytes at most); Advance tells how many were put there.
  char* Reserve(size_t size) {
    if (CUtils::kBufferSize - fill_ < size) Flush();
    return buffer_.data() + fill_;
  }
  void Advance(const char* end) { fill_ = size_t(end - buffer_.data()); }

 private:
  com::Ptr<IStream> stream_;
  CUtils::Buffer buffer_;
  size_t fill_ = 0;
  std::optional<char> last_flushed_;
};

}  // namespace mime
