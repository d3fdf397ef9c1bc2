/*
 * Turns the bytes of a mail's text into UTF-16, either in blocks for a text of any length or whole
 * for a short one that the worksheet keeps. Both ways choose the encoding from the declared
 * charset and the bytes at hand, and both clean the result in Decode. RoomOf and AddPiece measure
 * what a reader can see.
 */
#include "mta/text_blocks.h"

#include "mta/mail_parts.h"
#include "outside/htmlreader/html_reader.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/block_decoder.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace {

DWORD EncodingOf(const ShownText& text, std::string_view start) {
  com::Bstr charset;
  com::Check(text.part->get_Charset(charset.Out()));
  return text::EncodingOfText(text::ToUtf8(charset.view()), text.is_page, start).value_or(text::kAnsiText);
}

std::u16string Decode(text::BlockDecoder* decoder, std::string_view bytes, bool is_last) {
  std::u16string text = decoder->Decode(bytes, is_last);
  std::ranges::replace(text, u'\uFFFD', u'_');
  if (bytes.find('\0') != bytes.npos) std::erase(text, u'\0');
  return text;
}

constexpr bool IsSeen(char16_t unit) {
  // The cast makes a unit below the range wrap round to a large number, so one comparison checks
  // both ends: 0x41 - 0x2000 becomes 0xE041, which is above 0x0A.
  const auto is_in = [=](char16_t first, char16_t last) { return char16_t(unit - first) <= last - first; };
  const bool is_blank = (unit <= ' ') | (unit == 0xA0) | is_in(0x2000, 0x200A) | (unit == 0x202F) | (unit == 0x205F) |
                        (unit == 0x2800) | (unit == 0x3000) | (unit == 0x3164) | (unit == 0xFFA0);
  const bool has_no_width = (unit == 0xAD) | is_in(0x300, 0x36F) | is_in(0x200B, 0x200F) | is_in(0x202A, 0x202E) |
                            is_in(0x2060, 0x206F) | is_in(0xFE00, 0xFE0F) | (unit == 0xFEFF);
  return !(is_blank | has_no_width);
}

}  // namespace

size_t RoomOf(std::u16string_view text) {
  return size_t(std::ranges::count_if(text, IsSeen));
}

size_t AddPiece(std::u16string_view piece, std::u16string* text) {
  // Three zero-width spaces add one blank and return 0, so the words on both sides stay apart. An
  // empty piece adds nothing.
  const size_t room = RoomOf(piece);
  *text += room > 0 || piece.empty() ? piece : u" ";
  return room;
}

void ReadInBlocks(const ShownText& text, const std::function<bool(std::u16string_view)>& take) {
  constexpr ULONG kBlockSize = 16 * 1024;
  const com::Ptr<IStream> data = DataOf(text.part.get());
  if (!data) return;
  std::optional<text::BlockDecoder> decoder;
  char bytes[kBlockSize];
  // The loop also runs for the read that returns 0 bytes: that empty block tells the decoder that
  // the text has ended, so it can give out what it held back.
  for (ULONG read = kBlockSize; read > 0;) {
    com::Check(data->Read(bytes, kBlockSize, &read));
    const std::string_view block(bytes, read);
    // The first block alone decides the encoding, and the one decoder is kept, since a character
    // may be split between two blocks.
    if (!decoder) decoder.emplace(EncodingOf(text, block));
    const std::u16string decoded = Decode(&*decoder, block, read == 0);
    if (!decoded.empty() && !take(decoded)) return;
  }
}

html::StyleSheet StylesOf(const ShownText& page) {
  return html::ReadStyles([&](const auto& take) { ReadInBlocks(page, take); });
}

Worksheet::ShortText* KeptText(const ShownText& text, Worksheet* sheet) {
  const com::Ptr<IStream> data = sheet ? DataOf(text.part.get()) : nullptr;
  if (!data) return nullptr;
  ULONGLONG size = 0;
  com::Check(com::SizeOf(data.get(), &size));
  // This check comes before the buffer is sized, and it also bounds the cast to ULONG below.
  if (size > Worksheet::kLongestInput) return nullptr;
  // The encoding is part of the key, as the same bytes give another text under another charset.
  std::pair<DWORD, std::string> input;
  auto& [encoding, bytes] = input;
  bytes.resize(size);
  com::Check(com::ReadExactly(data.get(), bytes.data(), ULONG(size)));
  encoding = EncodingOf(text, bytes);
  return &WorkOutOnce(&sheet->text_by_encoding_and_bytes, input, [&] {
    text::BlockDecoder decoder(encoding);
    return Worksheet::ShortText{Decode(&decoder, bytes, true)};
  });
}

const html::Content& PageIn(Worksheet::ShortText* text) {
  // The page is read at the first call and kept in the text, so the reference lives only as long
  // as that does.
  if (!text->page) text->page = html::Read(text->text);
  return *text->page;
}
