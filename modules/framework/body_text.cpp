/*
 * Turns body parts into UTF-16, either as they stand or as people see them, and joins several into
 * one stream. The constructor collects only the facts about a part; the text is decoded when Read
 * or WriteSeen asks for it. Both go through ForEachBlock, which uses the text kept in the
 * message's worksheet if there is one and otherwise decodes block by block. SeenText lets each
 * body write itself in turn and chooses where the result lives.
 */
#include "modules/framework/body_text.h"

#include "mta/mail_parts.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace framework {

// `text_` is built from `content_type_`, so the class has to go on declaring `content_type_`
// first.
BodyText::BodyText(IMimeEntity* part, IPropertyBag* bag)
    : content_type_(ContentTypeOf(part)),
      text_{part, text::ToLowerAscii(content_type_).find(u"text/html") != content_type_.npos},
      data_(DataOf(part)),
      bag_(bag) {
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

std::u16string BodyText::Read(size_t limit) const {
  std::u16string text;
  ForEachBlock([&](std::u16string_view block) {
    // The subtraction cannot wrap, since reading stops once the limit is reached. With a limit of
    // 10 and blocks of 6, the first gives 6 units, the second 4, and then the answer is false.
    text += block.substr(0, limit - text.size());
    return text.size() < limit;
  });
  return text;
}

void BodyText::WriteSeen(IStream* stream, HiddenText hidden) const {
  const auto write = [&](std::u16string_view text) {
    // The units are written as they lie in memory, two bytes each, without a byte order mark.
    com::Check(com::WriteAll(stream, {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)}));
  };
  const auto write_page = [&](const html::Content& page) {
    write(page.text);
    write(u"\r\n");
    if (hidden == HiddenText::kBehindSeen) write(page.hidden);
  };
  // A kept page goes out in one piece, without a reader of its own.
  if (Worksheet::ShortText* const kept = is_page() ? Kept() : nullptr) return write_page(PageIn(kept));
  html::Content rest;
  html::Reader page(&rest, is_page() ? StylesOf(text_) : html::StyleSheet());
  ForEachBlock([&](std::u16string_view block) {
    if (!is_page()) return write(block), true;
    page.Read(block);
    // Emptied after each block, so that the seen text of a long page does not pile up in memory.
    // The hidden text stays in `rest` until the end, because it belongs behind all that is seen.
    write(std::exchange(rest.text, {}));
    return true;
  });
  page.Finish();
  // For plain text `rest` is still empty, so this adds just the line end.
  write_page(rest);
}

void BodyText::ForEachBlock(const std::function<bool(std::u16string_view)>& take) const {
  const Worksheet::ShortText* const kept = Kept();
  if (!kept) return ReadInBlocks(text_, take);
  // The kept text is a single block, so the answer of `take` does not matter. An empty one is not
  // handed over.
  if (!kept->text.empty()) take(kept->text);
}

Worksheet::ShortText* BodyText::Kept() const {
  // Only a text that was found is remembered; after a null the next call asks again.
  if (!kept_) kept_ = KeptText(text_, Worksheet::In(bag_).get());
  return kept_;
}

com::Ptr<IStream> SeenText(const std::vector<BodyText>& bodies, const com::Ptr<IStream>& work_file, HiddenText hidden) {
  ULONGLONG size = 0;
  // Counts the undecoded bytes of all parts together, so many short parts can also need the work
  // file.
  for (const BodyText& body : bodies) size += body.size();
  const com::Ptr<IStream> text = size <= Worksheet::kLongestInput ? com::NewMemoryStream() : work_file;
  // The work file may still hold an earlier text, which would otherwise show behind a shorter new
  // one.
  com::Check(text->SetSize(0));
  com::Check(text->Seek(0, STREAM_SEEK_SET, nullptr));
  for (const BodyText& body : bodies) body.WriteSeen(text.get(), hidden);
  // Back to the start, because writing has left the stream at its end.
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
  // Spares asking for the size and looking up the charset when nothing would be written.
  if (!logger.is_enabled()) return;
  logger.WriteInfoF(u"MimeEntity Info => CTYPE: [%s], CSET: [%s], LEN: [%d]", body.content_type(), body.charset(),
                    LONG(body.size()));
  if (body.charset().empty())
    logger.WriteWarningF(u"Could not verify email charset, using '%s' as default charset.", u"us-ascii");
  else if (!body.is_charset_known())
    logger.WriteInfoF(u"Failed to get charset info for '%s', defaulting to 'us-ascii'", body.charset());
}

}  // namespace framework
