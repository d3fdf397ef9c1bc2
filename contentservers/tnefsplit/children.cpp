// The child items that come out of a message: attachments, and bodies in up to three forms.
#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/plugin.h"
#include "contentservers/tnefsplit/rtf_stream.h"
#include "contentservers/tnefsplit/rtf_text.h"
#include "platform/com/stream.h"

namespace tnefsplit {

namespace {

// The data is at fault, as opposed to reading or writing it.
bool IsDamagedRtf(HRESULT result) {
  return result == MAPI_E_CORRUPT_DATA || result == MAPI_E_NOT_FOUND || result == E_ABORT;
}

}  // namespace

com::Ptr<IPackedFile> CTnefsplit::AddChild(Unpacking& item, Source& source, ULONGLONG length, const ChildFacts& facts) {
  CheckLimits(item, length);
  const ChildData data = LogFailure(kCsvLogError, "FAILED: HrData2Stream() (%#x)",
                                    [&] { return HrData2Stream(source, length, temp_folder_); });
  const com::Ptr<IPackedFile> child = LogFailure(kCsvLogError, "FAILED: AddPACKITEMNode() = %0#010X\n",
                                                 [&] { return AddPACKITEMNode(*item.root, data, plugin_id_, facts); });
  item.bytes_left -= DWORD(length);
  --item.files_left;
  return child;
}

void CTnefsplit::EmitRtfBodies(Unpacking& item, Message& message) {
  if (!message.rtf) return;
  const DWORD length = message.rtf_place.length;
  Source source(std::exchange(message.rtf, nullptr), message.rtf_place.position, length);
  CheckLimits(item, length);
  const com::Ptr<IStream> compressed = com::NewTemporaryStream(temp_folder_);
  source.CopyTo(compressed.get(), length);

  com::Ptr<IStream> body;
  com::Check(compressed->Seek(0, STREAM_SEEK_SET, nullptr));
  HRESULT result = CCompressedRtfStream::Open(compressed.get(), body.Out());
  AddConverted(item, result, body.get(), u"text/rtf");
  CheckLimits(item, length);
  com::Check(compressed->Seek(0, STREAM_SEEK_SET, nullptr));
  result = CRtfTextStream::Open(compressed.get(), body.Out(), message.properties.code_page().value_or(0));
  message.has_text = AddConverted(item, result, body.get(), u"text/plain");
}

// Damaged RTF has no such body. A mail can be full of it, so it does not cost a file before it has proved good.
bool CTnefsplit::AddConverted(Unpacking& item, HRESULT opened, IStream* body, std::u16string_view content_type) {
  if (IsDamagedRtf(opened)) return false;
  com::Check(opened);
  const com::Ptr<IStream> converted = com::NewTemporaryStream(temp_folder_);
  ULONGLONG size = 0;
  // The first byte beyond the limit tells enough.
  const HRESULT result = body->CopyTo(converted.get(), item.bytes_left + 1ULL, nullptr, &size);
  if (IsDamagedRtf(result)) return false;
  com::Check(result);
  Source source(converted, 0, size);
  AddChild(item, source, size, {.content_type = content_type});
  return true;
}

void CTnefsplit::Parse_BodyValue(Unpacking& item, Source& source, DWORD length) {
  Log(kCsvLogInfo, ">> Parse_BodyValue(%d)\n", length);
  LogResult("<< Parse_BodyValue() = %d\n", [&] { AddChild(item, source, length, {.content_type = u"text/plain"}); });
}

void CTnefsplit::SkipAttachment(const Unpacking& item, const char* reason) {
  if (!item.stop_on_corruption) return Log(kCsvLogWarning, "WARNING: %s (skipped)", reason);
  Log(kCsvLogError, "FAILED: %s", reason);
  SetStatus(*item.root, PACKITEM_ERROR_CORRUPT, "FAILED: Invalid/missing attach data.");
  throw BadItem();
}

}  // namespace tnefsplit
