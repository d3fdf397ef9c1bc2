// Bodies on their way into a mail, streamed block by block.
#pragma once

#include <span>
#include <string>

#include "mime/body_stream.h"
#include "mime/stream_io.h"

namespace mime {

// What becomes of a dot at the start of a line, which SMTP would take for the end of the mail.
enum class Dots { kKept, kDoubledBehindAnyBreak, kDoubledBehindCrLf };

void CopyBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, Dots dots);
// No line will begin like one of the delimiters, whatever the body holds.
void QuotedPrintableEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, bool dot_stuffing,
                               std::span<const std::string> delimiters);
// To the letter of RFC 2045: no line is longer than 76 characters or ends in a blank. None begins with a hyphen.
void StrictQuotedPrintableEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer);
void Base64EncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer);
void UUEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, bool dot_stuffing);

}  // namespace mime
