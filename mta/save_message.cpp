/*
 * Writes a changed message back over its own stream. SaveMessage first builds the new content in a
 * temporary stream, so the old one stays whole until that is complete; ReplaceContent then copies
 * it over.
 */
#include "mta/save_message.h"

#include "mime/mimeobj/mail_editing.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace {

void CopyPart(IStream* from, IStream* to, ULONGLONG begin, ULONGLONG end) {
  com::Check(from->Seek(LONGLONG(begin), STREAM_SEEK_SET, nullptr));
  com::Check(to->Seek(LONGLONG(begin), STREAM_SEEK_SET, nullptr));
  ULONGLONG written = 0;
  com::Check(from->CopyTo(to, end - begin, nullptr, &written));
  // CopyTo may report success although the source ended early, so the count is compared too.
  if (written != end - begin) throw _com_error(STG_E_READFAULT);
}

}  // namespace

HRESULT SaveMessage(IMimeMessage* message, IStream* stream) {
  if (!message || !stream) return E_POINTER;
  return com::Guard([&] {
    const com::Ptr<IStream> saved = com::NewTemporaryStream();
    com::Check(com::Ptr<IMimeMessage>(message).As<IMailEditing>()->SaveChanges(stream, saved.get()));
    return ReplaceContent(saved.get(), stream);
  });
}

HRESULT ReplaceContent(IStream* saved, IStream* stream) {
  return com::Guard([&] {
    ULONGLONG size = 0, old_size = 0;
    com::Check(com::SizeOf(saved, &size));
    com::Check(com::SizeOf(stream, &old_size));
    if (size == 0) return E_FAIL;

    // What goes behind the old content comes first: a full disk shows before a byte of it is overwritten.
    if (size > old_size) {
      const HRESULT grown = com::Guard([&] { return CopyPart(saved, stream, old_size, size), S_OK; });
      if (FAILED(grown)) {
        stream->SetSize(old_size);
        return grown;
      }
    }
    // From 100 to 130 bytes, bytes 100 to 129 are already written and 0 to 99 follow here. From
    // 100 to 70, bytes 0 to 69 are copied and the rest is cut off afterwards.
    CopyPart(saved, stream, 0, std::min(size, old_size));
    if (size < old_size) com::Check(stream->SetSize(size));
    return com::Check(stream->Commit(0));
  });
}
