/*
 * Turns HTML into plain text piece by piece, so that neither document has to be in memory as a
 * whole. The source is read twice from the same position: first for its styles, which the reader
 * needs beforehand, then for its text. Bytes become UTF-16 on the way in and return to the same
 * code page on the way out.
 */
#include "outside/textconverters/html_to_text.h"

#include "outside/htmlreader/html_reader.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/block_decoder.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace textconverters {
namespace {

constexpr size_t kPiece = 64 * 1024;

std::string Encode(std::u16string_view text, DWORD code_page) {
  return code_page == text::kAnsiText ? text::ToAnsi(text) : text::Encode(code_page, text).value();
}

}  // namespace

void HtmlToText(IStream* html, IStream* text, DWORD code_page) {
  ULONGLONG start = 0;
  com::Check(html->Seek(0, STREAM_SEEK_CUR, &start));
  const html::Blocks read = [&](const auto& take) {
    com::Check(html->Seek(LONGLONG(start), STREAM_SEEK_SET, nullptr));
    text::BlockDecoder decoder(code_page);
    std::string bytes(kPiece, '\0');
    // The 1 only lets the loop begin. The final, empty read is passed on too, as it tells the
    // decoder that nothing follows.
    for (ULONG read = 1; read != 0;) {
      com::Check(html->Read(bytes.data(), kPiece, &read));
      if (!take(decoder.Decode({bytes.data(), read}, read == 0))) return;
    }
  };
  html::Content content;
  html::Reader reader(&content, html::ReadStyles(read));
  read([&](std::u16string_view block) {
    reader.Read(block);
    // Taking the text out of `content` keeps it from being written again with the next block.
    com::Check(com::WriteAll(text, Encode(std::exchange(content.text, {}), code_page)));
    return true;
  });
  reader.Finish();
  reader.EndLine();
  com::Check(com::WriteAll(text, Encode(content.text, code_page)));
}

}  // namespace textconverters
