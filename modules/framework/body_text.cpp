#include "modules/framework/body_text.h"

#include "mta/mail_parts.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/block_decoder.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace framework {
namespace {

constexpr size_t kBlockSize = 32 * 1024;

std::u16string Decode(text::BlockDecoder* decoder, std::string_view bytes, bool is_last) {
  std::u16string text = decoder->Decode(bytes, is_last);
  std::ranges::replace(text, u'\uFFFD', u'_');
  if (bytes.find('\0') != bytes.npos) std::erase(text, u'\0');  // mail programs show nothing for them
  return text;
}

}  // namespace

BodyText::BodyText(IMimeEntity* part, IPropertyBag* bag) : content_type_(ContentTypeOf(part)), bag_(bag) {
  is_page_ = text::ToLowerAscii(content_type_).find(u"text/html") != content_type_.npos;
  data_ = DataOf(part);
  com::Bstr charset;
  com::Check(part->get_Charset(charset.Out()));
  charset_ = charset.str();
}

ULONGLONG BodyText::size() const {
  ULONGLONG size = 0;
  if (data_) com::Check(com::SizeOf(data_.get(), &size));
  return size;
}

bool BodyText::is_charset_known() const {
  return text::FindCharset(text::ToUtf8(charset_)).has_value();
}

bool BodyText::is_short() const {
  return size() <= Worksheet::kLongestInput;
}

DWORD BodyText::EncodingFor(std::string_view start) const {
  return text::EncodingOfText(text::ToUtf8(charset_), is_page(), start).value_or(text::kAnsiText);
}

std::u16string BodyText::Read(size_t limit) const {
  std::u16string text;
  ForEachBlock([&](std::u16string_view block) {
    text += block.substr(0, limit - text.size());
    return text.size() < limit;
  });
  return text;
}

void BodyText::WriteSeen(IStream* stream, HiddenText hidden) const {
  const auto write = [&](std::u16string_view text) {
    com::Check(com::WriteAll(stream, {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)}));
  };
  const bool is_cut = hidden == HiddenText::kLeftOut;
  Worksheet::BodyText* const kept = is_page() && !is_cut ? KeptText() : nullptr;
  if (kept && kept->seen) return write(*kept->seen);
  html::Content seen;
  html::Reader page(&seen);
  ForEachBlock([&](std::u16string_view block) {
    if (!is_page()) return write(block), true;
    page.Read(block);
    if (!kept) write(std::exchange(seen.text, {}));
    return true;
  });
  page.Finish();
  write(seen.text.append(u"\r\n").append(is_cut ? u"" : seen.hidden));
  if (kept) kept->seen = std::move(seen.text);
}

void BodyText::ForEachBlock(const std::function<bool(std::u16string_view)>& take) const {
  if (!data_) return;
  if (const Worksheet::BodyText* const kept = KeptText()) {
    if (!kept->text.empty()) take(kept->text);
    return;
  }
  com::Check(data_->Seek(0, STREAM_SEEK_SET, nullptr));
  std::optional<text::BlockDecoder> decoder;
  char buffer[kBlockSize];
  for (bool is_last = false; !is_last;) {
    ULONG read = 0;
    com::Check(data_->Read(buffer, sizeof buffer, &read));
    const std::string_view bytes(buffer, read);
    is_last = bytes.empty();
    if (!decoder) decoder.emplace(EncodingFor(bytes));
    const std::u16string block = Decode(&*decoder, bytes, is_last);
    if (!block.empty() && !take(block)) return;
  }
}

// Null without a worksheet, and for a long text.
Worksheet::BodyText* BodyText::KeptText() const {
  if (kept_) return kept_;
  const com::Ptr<Worksheet> sheet = Worksheet::In(bag_);
  if (!sheet || !data_ || !is_short()) return nullptr;
  std::pair<DWORD, std::string> input;
  auto& [encoding, bytes] = input;
  com::Check(com::ReadAll(data_.get(), &bytes));
  encoding = EncodingFor(bytes);
  return kept_ = &WorkOutOnce(&sheet->text_by_encoding_and_bytes, input, [&] {
           text::BlockDecoder decoder(input.first);
           return Worksheet::BodyText{Decode(&decoder, input.second, true)};
         });
}

com::Ptr<IStream> SeenText(const std::vector<BodyText>& bodies, const com::Ptr<IStream>& work_file, HiddenText hidden) {
  ULONGLONG size = 0;
  for (const BodyText& body : bodies) size += body.size();
  const com::Ptr<IStream> text = size <= Worksheet::kLongestInput ? com::NewMemoryStream() : work_file;
  com::Check(text->SetSize(0));
  com::Check(text->Seek(0, STREAM_SEEK_SET, nullptr));
  for (const BodyText& body : bodies) body.WriteSeen(text.get(), hidden);
  com::Check(text->Seek(0, STREAM_SEEK_SET, nullptr));
  return text;
}

com::Ptr<IStream> OpenWorkFile(const std::string& path) {
  const auto file = com::Create<IStreamOnFile>(CLSID_StreamOnFile);
  if (!file) return {};
  const HRESULT opened = file->InitFile(text::FromUtf8(path).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr,
                                        CREATE_ALWAYS, FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr);
  return SUCCEEDED(opened) ? file.As<IStream>() : nullptr;
}

void LogCharset(const CModuleLogger& logger, const BodyText& body) {
  if (!logger.is_enabled()) return;
  logger.WriteInfoF(u"MimeEntity Info => CTYPE: [%s], CSET: [%s], LEN: [%d]", body.content_type(), body.charset(),
                    LONG(body.size()));
  if (body.charset().empty())
    logger.WriteWarningF(u"Could not verify email charset, using '%s' as default charset.", u"us-ascii");
  else if (!body.is_charset_known())
    logger.WriteInfoF(u"Failed to get charset info for '%s', defaulting to 'us-ascii'", body.charset());
}

}  // namespace framework
