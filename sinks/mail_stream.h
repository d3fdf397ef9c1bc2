// The content of a mail in the queue as a stream that others may change without changing the mail: the first write
// makes a copy, which lives in a temporary file when it is large. The mail gets the changed content from
// WriteBackContent.
#pragma once

#include <optional>

#include "platform/com/stream.h"
#include "platform/smtp/message.h"
#include "platform/system/spool.h"

constexpr HRESULT STG_E_WRITEFAULT = HRESULT(0x8003001D);

namespace sinks {

// Used by one thread at a time. It answers for IUnknown and IStream only.
class CMailMsgStream final : public com::StreamBase {
 public:
  explicit CMailMsgStream(IMailMsgProperties* item) : item_(item) {}

  // A position outside the content is STG_E_WRITEFAULT. An unknown origin leaves the position as it is.
  HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;
  // The stream is again as it was at first.
  HRESULT Revert() override;

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override;
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override;
  HRESULT Resize(ULONGLONG size) override;
  ULONGLONG Size() override;
  void* FindOther(const IID&) override { return nullptr; }

  HRESULT MakeCopy();

  const com::Ptr<IMailMsgProperties> item_;
  std::optional<sys::Spool> copy_;  // as soon as something was written
};

// Fails when the mail has no content that could be read.
HRESULT DuplicateContent(IMailMsgProperties* item, com::Ptr<IStream>* copy);

// A mail has to end with CR LF. One of less than two bytes is left as it is.
HRESULT EnsureTrailingCrlf(IStream* stream);

// The mail's content becomes that of the stream, all of it or nothing.
HRESULT WriteBackContent(IStream* stream, IMailMsgProperties* item);

}  // namespace sinks
