// Transfer decoders: turn the lines of a body, as the parser hands them on, into the bytes of its stream.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "mime/stream_io.h"

namespace mime {

enum class TransferEncoding { kNone, kQuotedPrintable, kBase64, kUuencode, kBinary };

// By the value of a Content-Transfer-Encoding field. Parser and writer both go by it, so a body leaves as it came.
TransferEncoding ParseTransferEncoding(std::string_view value);
// The one whose name stands anywhere in the value.
TransferEncoding MentionedEncoding(std::string_view value);

// Copies the bytes; the base of all others.
class CBaseDecoder {
 public:
  CBaseDecoder(const CUtils& context, IStream* body) : writer_(context, body) {}
  virtual ~CBaseDecoder() = default;

  // Bytes in any portions, with CR LF between lines.
  virtual void Write(std::string_view bytes) { writer_.Write(bytes); }

  // The last step: what is still pending is decoded and the body is complete.
  void Finish();

  bool went_on_behind_end() const { return went_on_behind_end_; }  // that of the encoding

 protected:
  virtual void FinishInput() {}

  CLazyStreamWriter writer_;
  bool went_on_behind_end_ = false;
};

std::unique_ptr<CBaseDecoder> MakeDecoder(TransferEncoding encoding, const CUtils& context, IStream* body);

// Whether a line holds data that the uuencode decoder would use.
bool IsUuencodedLine(std::string_view line);

}  // namespace mime
