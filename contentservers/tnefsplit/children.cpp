// The child items that come out of a message: attachments, and bodies in up to three forms.
#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/plugin.h"
#include "contentservers/tnefsplit/rtf_stream.h"
#include "contentservers/tnefsplit/rtf_text.h"
#include "platform/com/stream.h"
#include "platform/text/block_decoder.h"
#include "platform/text/characters.h"
#include "platform/text/convert.h"

namespace tnefsplit {

namespace {

// The data is at fault, as opposed to reading or writing it.
bool IsDamagedRtf(HRESULT result) {
  // These results make Convert return null, and the message goes on without that body. Any other
  // failure is raised there.
  return result == MAPI_E_CORRUPT_DATA || result == MAPI_E_NOT_FOUND || result == E_ABORT;
}

}  // namespace

com::Ptr<IPackedFile> CTnefsplit::AddChild(Unpacking& item, Source& source, ULONGLONG length, const ChildFacts& facts) {
  // Must come before the copy and before the subtraction below, which would wrap if the length
  // were more than bytes_left.
  CheckLimits(item, length);
  const ChildData data = LogFailure(kCsvLogError, "FAILED: HrData2Stream() (%#x)",
                                    [&] { return HrData2Stream(source, length, temp_folder_); });
  const com::Ptr<IPackedFile> child = LogFailure(kCsvLogError, "FAILED: AddPACKITEMNode() = %0#010X\n",
                                                 [&] { return AddPACKITEMNode(*item.root, data, plugin_id_, facts); });
  // Counted only once the child exists, so a failure before this uses up nothing.
  item.bytes_left -= DWORD(length);
  --item.files_left;
  return child;
}

void CTnefsplit::EmitRtfBodies(Unpacking& item, Message& message) {
  if (!message.rtf) return;
  const DWORD length = message.rtf_extent.length;
  // Taking the stream out of the message makes a second call return at the top.
  Source source(std::exchange(message.rtf, nullptr), message.rtf_extent.position, length);
  CheckLimits(item, length);
  // The compressed data is read up to three times, once for the RTF and once or twice for the
  // text, so it needs a stream that can go back to its start.
  const com::Ptr<IStream> compressed = com::NewTemporaryStream(temp_folder_);
  source.CopyTo(compressed.get(), length);

  com::Ptr<IStream> body;
  com::Check(compressed->Seek(0, STREAM_SEEK_SET, nullptr));
  const HRESULT result = CCompressedRtfStream::Open(compressed.get(), body.Out());
  // The body may be null when opening failed. Convert looks at the result first and does not touch
  // the body then.
  if (const com::Ptr<IStream> rtf = Convert(item, result, body.get())) AddBody(item, rtf, u"text/rtf");
  // The RTF body may just have used up bytes and a file, so the limits are asked again before the
  // text is made.
  CheckLimits(item, length);
  message.has_text = AddTextOfRtf(item, *compressed, message.properties.code_page().value_or(0));
}

// In the code page of the message, or in UTF-8 when that lacks a character.
bool CTnefsplit::AddTextOfRtf(Unpacking& item, IStream& compressed, DWORD code_page) {
  for (const DWORD page : {code_page, text::kUtf8}) {
    com::Check(compressed.Seek(0, STREAM_SEEK_SET, nullptr));
    com::Ptr<CRtfTextStream> text;
    const HRESULT result = CRtfTextStream::Open(&compressed, &text, page);
    const com::Ptr<IStream> converted = Convert(item, result, text.get());
    if (!converted) return false;
    // Known only after Convert has read the text. What was converted is dropped, and the next
    // round starts over in UTF-8.
    if (text->lacks_characters()) continue;
    const com::Ptr<IPackedFile> child = AddBody(item, converted, u"text/plain");
    // Set only when the text is not in the message's own page: a message in 1252 with a Russian
    // letter gets UTF-8 here.
    if (page != code_page) SetProperty(*child, PACKITEM_PROP_CODE_PAGE, LONG(page));
    return true;
  }
  return false;
}

com::Ptr<IPackedFile> CTnefsplit::AddBody(Unpacking& item, const com::Ptr<IStream>& body,
                                          std::u16string_view content_type) {
  ULONGLONG size = 0;
  com::Check(com::SizeOf(body.get(), &size));
  Source source(body, 0, size);
  return AddChild(item, source, size, {.content_type = content_type});
}

// Null for damaged RTF. A mail can be full of it, so it does not cost a file before it has proved good.
com::Ptr<IStream> CTnefsplit::Convert(const Unpacking& item, HRESULT opened, IStream* body) {
  if (IsDamagedRtf(opened)) return nullptr;
  com::Check(opened);
  // With 100 bytes left at most 101 are copied, and AddChild then checks that size. The ULL keeps
  // the sum from wrapping at the highest DWORD.
  const com::Ptr<IStream> converted = com::NewTemporaryStream(temp_folder_);
  // The first byte beyond the limit tells enough.
  const HRESULT result = body->CopyTo(converted.get(), item.bytes_left + 1ULL, nullptr, nullptr);
  // Opening can succeed and the damage show only while the data is read, so the result is sorted a
  // second time.
  if (IsDamagedRtf(result)) return nullptr;
  com::Check(result);
  return converted;
}

void CTnefsplit::Parse_BodyValue(Unpacking& item, Source& source, DWORD length) {
  Log(kCsvLogInfo, ">> Parse_BodyValue(%d)\n", length);
  LogResult("<< Parse_BodyValue() = %d\n", [&] { AddChild(item, source, length, {.content_type = u"text/plain"}); });
}

void CTnefsplit::AddWideText(Unpacking& item, Source text) {
  constexpr DWORD kUtf16 = 1200;
  constexpr ULONGLONG kPiece = 64 * 1024;
  // UTF-8 needs at least one byte for every two of UTF-16, so 1000 bytes give no fewer than 500.
  // The exact size is checked in AddChild.
  CheckLimits(item, text.end() / 2);
  const com::Ptr<IStream> body = com::NewTemporaryStream(temp_folder_);
  // One decoder serves all pieces, because a surrogate pair can lie across the border between two.
  text::BlockDecoder decoder(kUtf16);
  while (text.position() < text.end()) {
    const std::string piece = text.ReadBytes(std::min(kPiece, text.end() - text.position()));
    // The position has already moved past the piece, so the comparison is true for the last one.
    // An empty text skips the loop and still gives an empty body.
    const std::u16string characters = decoder.Decode(piece, text.position() == text.end());
    com::Check(com::WriteAll(body.get(), text::ToUtf8(characters)));
  }
  SetProperty(*AddBody(item, body, u"text/plain"), PACKITEM_PROP_CODE_PAGE, LONG(text::kUtf8));
}

// Returns when damage is to be skipped, so the caller must be able to go on without the
// attachment. Otherwise the root gets its status before the exception leaves.
void CTnefsplit::SkipAttachment(const Unpacking& item, const char* reason) {
  if (!item.stop_on_corruption) return Log(kCsvLogWarning, "WARNING: %s (skipped)", reason);
  Log(kCsvLogError, "FAILED: %s", reason);
  SetStatus(*item.root, PACKITEM_ERROR_CORRUPT, "FAILED: Invalid/missing attach data.");
  throw BadItem();
}

}  // namespace tnefsplit
