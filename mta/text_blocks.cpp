#include "mta/text_blocks.h"

#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/text/block_decoder.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

void ReadInBlocks(const ShownText& text, const std::function<bool(std::u16string_view)>& take) {
  constexpr ULONG kBlockSize = 16 * 1024;
  const com::Ptr<IStream> data = DataOf(text.part.get());
  if (!data) return;
  com::Bstr charset;
  com::Check(text.part->get_Charset(charset.Out()));
  std::optional<text::BlockDecoder> decoder;
  std::string bytes(kBlockSize, '\0');
  for (ULONG read = kBlockSize; read > 0;) {
    com::Check(data->Read(bytes.data(), kBlockSize, &read));
    const std::string_view block(bytes.data(), read);
    if (!decoder) {
      const auto encoding = text::EncodingOfText(text::ToUtf8(charset.view()), text.is_page, block);
      decoder.emplace(encoding.value_or(text::kAnsiText));
    }
    std::u16string decoded = decoder->Decode(block, read == 0);
    if (block.find('\0') != block.npos) std::erase(decoded, u'\0');
    if (!decoded.empty() && !take(decoded)) return;
  }
}
