// Content as a stream object of bytes or text, and a mail as a message object over its raw bytes.
// The suite takes such objects from its callers, and makes none itself.
//
// A failing call raises a _com_error with a description. An object is used by one thread at a time.
#pragma once

#include <string>
#include <string_view>

#include "platform/com/interfaces.h"
#include "platform/com/variant.h"

namespace ado {

enum class StreamType { kBinary = 1, kText = 2 };

// What the stream's type or position does not allow.
constexpr HRESULT kNotAllowed = HRESULT(0x800A0C93);

}  // namespace ado

// Positions and sizes count bytes, also in a text. Writing overwrites what follows the position, and the stream grows
// as needed. While it is open, it gives its bytes to whoever asks it for an IStream.
struct _Stream : IDispatch {
  static constexpr IID kId = sys::Guid("{00000565-0000-0010-8000-00AA006D2EA4}");
  virtual void Open() = 0;  // empty, and for text

  virtual LONGLONG Size() = 0;
  virtual LONGLONG Position() = 0;
  virtual void SetPosition(LONGLONG position) = 0;  // also beyond the end
  virtual ado::StreamType Type() = 0;
  virtual void SetType(ado::StreamType type) = 0;            // at position 0 only
  virtual void SetCharset(std::u16string_view charset) = 0;  // of the text: UTF-8 unless it is set

  // As an array of bytes, fewer only at the end; VT_NULL when there are none left.
  virtual com::Variant Read(LONG count) = 0;
  virtual void Write(const VARIANT& bytes) = 0;
  // The next line without its CR LF; behind the last one an empty text.
  virtual std::u16string ReadText() = 0;
  virtual void WriteText(std::u16string_view text) = 0;
  virtual void SetEOS() = 0;  // cuts or extends the stream to the position
  virtual void Flush() = 0;

 protected:
  ~_Stream() = default;
};

struct IMessage : IDispatch {
  static constexpr IID kId = sys::Guid("{CD000020-8B95-11D1-82DB-00C04FB1625D}");
  // A raw mail says itself what it is: its bytes stay the same.
  virtual void SetMimeFormatted(bool mime_formatted) = 0;
  // The whole mail, open at its start. What is written to the stream and flushed is the message's content.
  virtual com::Ptr<_Stream> GetStream() = 0;

 protected:
  ~IMessage() = default;
};
