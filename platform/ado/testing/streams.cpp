/*
 * Stream and message objects over an IStream, for tests to hand in. CStream keeps its own position
 * and seeks there before it reads or writes, so several streams can share one content without
 * disturbing each other's place. Open gives it temporary content; a stream made by CMessage starts
 * with the mail as content and is open from the beginning. Reading and writing check the type
 * first, then go through BytesAt and WriteBytes, and a failing call raises.
 */
#include "platform/ado/testing/streams.h"

#include "platform/ado/ado.h"
#include "platform/ado/object.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

using com::Check;

constexpr DWORD kUtf8 = 65001;
constexpr std::string_view kLineEnd = "\r\n";
constexpr LONG kPieceOfLine = 1024;

class CStream final : public Object<_Stream> {
 public:
  CStream() = default;
  explicit CStream(com::Ptr<IStream> content) : content_(std::move(content)) {}

  // An IStream is answered by the content itself, which knows nothing of position_. Before Open
  // there is no content, and the base class answers.
  HRESULT QueryInterface(const IID& id, void** object) override {
    return id == IStream::kId && content_ ? content_->QueryInterface(id, object) : Object::QueryInterface(id, object);
  }

  void Open() override {
    if (content_) throw _com_error(kObjectOpen, u"The stream is open.");
    content_ = com::NewTemporaryStream();
  }

  LONGLONG Size() override {
    ULONGLONG size = 0;
    Check(com::SizeOf(&Content(), &size));
    return LONGLONG(size);
  }
  LONGLONG Position() override { return position_; }
  void SetPosition(LONGLONG position) override {
    if (position < 0) throw _com_error(kInvalidArgument, u"A position is not negative.");
    position_ = position;
  }
  StreamType Type() override { return type_; }
  void SetType(StreamType type) override {
    if (position_ != 0) throw _com_error(kNotAllowed, u"The type can change only at the start of the stream.");
    type_ = type;
  }
  void SetCharset(std::u16string_view name) override {
    // CR LF must encode to exactly the bytes 0D 0A, as ReadText searches for these. UTF-16 makes
    // four bytes of it and is refused.
    const auto charset = text::FindCharset(text::ToUtf8(name));
    // Lines are found by their bytes.
    if (!charset || text::Encode(charset->encoding, u"\r\n") != kLineEnd) {
      throw _com_error(kInvalidArgument, u"Text of this charset cannot be read or written: " + std::u16string(name));
    }
    encoding_ = charset->encoding;
  }

  com::Variant Read(LONG count) override {
    Require(StreamType::kBinary);
    const std::string bytes = BytesAt(position_, count);
    position_ += LONGLONG(bytes.size());
    if (!bytes.empty()) return com::BytesToVariant(bytes);
    com::Variant none;
    none.vt = VT_NULL;
    return none;
  }
  void Write(const VARIANT& bytes) override {
    Require(StreamType::kBinary);
    if (bytes.vt != (VT_ARRAY | VT_UI1)) throw _com_error(kInvalidArgument, u"Only an array of bytes can be written.");
    WriteBytes(com::BytesOf(bytes));
  }

  // Fetches pieces until one holds a CR LF or the content ends, then moves the position behind the
  // line end. For a line of 5000 characters in UTF-8, five pieces of 1024 bytes are joined and the
  // position moves by 5002, not by all that was fetched.
  std::u16string ReadText() override {
    Require(StreamType::kText);
    std::string line;
    size_t end = line.npos;
    while (end == line.npos) {
      const std::string piece = BytesAt(position_ + LONGLONG(line.size()), kPieceOfLine);
      if (piece.empty()) break;
      // Starts one byte back, because a CR may end one piece and its LF begin the next.
      const size_t searched = line.empty() ? 0 : line.size() - 1;
      line += piece;
      end = line.find(kLineEnd, searched);
    }
    position_ += LONGLONG(end == line.npos ? line.size() : end + kLineEnd.size());
    return text::Decode(encoding_, std::string_view(line).substr(0, end)).value();
  }
  void WriteText(std::u16string_view text) override {
    Require(StreamType::kText);
    WriteBytes(text::Encode(encoding_, text).value());
  }

  void SetEOS() override { Check(Content().SetSize(ULONGLONG(position_))); }
  void Flush() override { Check(Content().Commit(0)); }

 private:
  // Content is reached through here, so that a stream not yet opened raises kObjectClosed instead
  // of following an empty pointer.
  IStream& Content() {
    if (!content_) throw _com_error(kObjectClosed, u"The stream is closed.");
    return *content_;
  }
  void Require(StreamType type) {
    if (type_ != type) throw _com_error(kNotAllowed, u"The stream is of the other type, text or binary.");
  }

  // Fewer than `count` only at the end.
  std::string BytesAt(LONGLONG position, LONG count) {
    // Behind the end the difference is negative and becomes 0. With 9 bytes, position 3 and a
    // count of 100, 6 are read.
    std::string bytes(size_t(std::clamp<LONGLONG>(Size() - position, 0, std::max(count, 0))), '\0');
    Check(Content().Seek(position, STREAM_SEEK_SET, nullptr));
    size_t done = 0;
    // One Read may give less than it was asked for, so it is repeated until all is there or
    // nothing more comes. The 1 only lets the loop begin.
    for (ULONG read = 1; done < bytes.size() && read > 0; done += read) {
      read = 0;
      Check(Content().Read(bytes.data() + done, ULONG(bytes.size() - done), &read));
    }
    bytes.resize(done);
    return bytes;
  }
  void WriteBytes(std::string_view bytes) {
    Check(Content().Seek(position_, STREAM_SEEK_SET, nullptr));
    Check(com::WriteAll(&Content(), bytes));
    // Moved only after everything is written: a failed write leaves the position where it was.
    position_ += LONGLONG(bytes.size());
  }

  com::Ptr<IStream> content_;  // none until the stream is open
  LONGLONG position_ = 0;
  StreamType type_ = StreamType::kText;
  DWORD encoding_ = kUtf8;
};

class CMessage final : public Object<IMessage> {
 public:
  explicit CMessage(com::Ptr<IStream> raw_mail) : raw_mail_(std::move(raw_mail)) {}

  void SetMimeFormatted(bool) override {}
  // Each call makes a new stream at position 0 and of the text type, over the same mail, so
  // changes reach the object that NewMessage was given.
  com::Ptr<_Stream> GetStream() override { return com::Make<CStream>(raw_mail_); }

 private:
  const com::Ptr<IStream> raw_mail_;
};

}  // namespace

com::Ptr<_Stream> NewStream() {
  return com::Make<CStream>();
}

com::Ptr<IMessage> NewMessage(const com::Ptr<IStream>& raw_mail) {
  return com::Make<CMessage>(raw_mail);
}

}  // namespace ado
