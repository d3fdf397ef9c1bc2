/*
 * Hands a text on in blocks, whatever form it arrives in. ReadText cuts a BSTR into slices, or
 * finds the row of kStreamForms for the content code and reads the rewound stream as that row
 * says. HTML is read through the same function twice, first for its styles and then for its text.
 * A block may lie in a local buffer, so a taker must use it before it returns.
 */
#include "outside/lexmatch/text_source.h"

#include "outside/htmlreader/html_reader.h"
#include "outside/lexmatch/lexmatch.h"
#include "platform/text/block_decoder.h"

namespace lexmatch {
namespace {

constexpr size_t kBlockSize = 8 * 1024;  // in units

using Taker = std::function<bool(std::u16string_view)>;  // false when it wants no more

// Fewer bytes than asked for only at the stream's end.
size_t Fill(IStream& stream, void* buffer, size_t size) {
  // Starting `read` at 1 lets the loop begin. A short read is followed by another, and only one of
  // 0 bytes means the end.
  size_t filled = 0;
  for (ULONG read = 1; read > 0 && filled < size; filled += read)
    com::Check(stream.Read(static_cast<char*>(buffer) + filled, ULONG(size - filled), &read));
  return filled;
}

void ReadUtf16(IStream& stream, const Taker& take) {
  char16_t block[kBlockSize];
  for (size_t size = kBlockSize; size == kBlockSize;) {
    // The division drops an odd last byte: 5 bytes give 2 units.
    size = Fill(stream, block, sizeof block) / sizeof(char16_t);
    if (!take({block, size})) return;
  }
}

void ReadBytes(IStream& stream, const Taker& take) {
  text::BlockDecoder decoder(text::kAnsiText);
  char block[kBlockSize];
  // A stream of 16384 bytes gives blocks of 8192, 8192 and 0 bytes. The empty one is needed, for
  // it tells the decoder that the end has come.
  for (size_t size = kBlockSize; size == kBlockSize;) {
    size = Fill(stream, block, sizeof block);
    if (!take(decoder.Decode({block, size}, size < kBlockSize))) return;
  }
}

struct StreamForm {
  Content content;
  void (*read)(IStream&, const Taker&);
  bool is_html;
};
constexpr StreamForm kStreamForms[] = {
    {kPlainUtf16, ReadUtf16, false}, {kHtmlUtf16, ReadUtf16, true}, {kPlainBytes, ReadBytes, false},
    {kOtherBytes, ReadBytes, false}, {kHtmlBytes, ReadBytes, true},
};

void ReadHtml(const StreamForm& form, IStream& stream, const BlockTaker& take) {
  // Each call is a full pass from the stream's beginning, which is what allows a second one.
  const html::Blocks read = [&](const Taker& take_block) {
    com::Check(stream.Seek(0, STREAM_SEEK_SET, nullptr));
    form.read(stream, take_block);
  };
  html::Content seen;
  html::Reader reader(&seen, html::ReadStyles(read));
  read([&](std::u16string_view block) {
    reader.Read(block);
    take(seen.text);
    // Emptied after each block, so that no text is handed on twice. What is hidden gathers until
    // the end and follows the text on a line of its own.
    seen.text.clear();
    return true;
  });
  reader.Finish();
  take(seen.text.append(u"\r\n").append(seen.hidden));
}

}  // namespace

void ReadText(LONG content, const VARIANT& text, const BlockTaker& take) {
  if (content == kText && text.vt == VT_BSTR) {
    const std::u16string_view whole = com::View(text.bstrVal);
    // 20000 units give slices of 8192, 8192 and 3616, and an empty text gives none. A cut may fall
    // within a word.
    for (size_t at = 0; at < whole.size(); at += kBlockSize) take(whole.substr(at, kBlockSize));
    return;
  }
  const StreamForm* const form = std::ranges::find(kStreamForms, content, &StreamForm::content);
  const com::Ptr<IStream> stream = com::Variant(text).Object<IStream>();
  if (form == std::end(kStreamForms) || !stream) throw _com_error(E_INVALIDARG);
  com::Check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  if (form->is_html) return ReadHtml(*form, *stream, take);
  form->read(*stream, [&](std::u16string_view block) {
    take(block);
    return true;
  });
}

}  // namespace lexmatch
