#include "mime/message.h"

#include "mime/parser.h"
#include "mime/writer.h"
#include "platform/com/error.h"
#include "platform/system/clock.h"
#include "platform/system/trace.h"
#include "platform/text/mail_date.h"

namespace mime {

HRESULT CMimeMessage::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  const HRESULT result = com::Guard([&] {
    needs_mime_form_ = ParseMessage(*this, stream);
    mime_formatted_ = FindHeader("MIME-Version") != nullptr;
    return S_OK;
  });
  if (result == E_UNEXPECTED) sys::Trace("MimeLib: general exception caught while parsing");
  return result;
}

HRESULT CMimeMessage::Save(IStream* stream, bool dot_stuffing) {
  if (!stream) return E_POINTER;
  return com::Guard([&] {
    AddDateIfMissing();
    if (mime_formatted_ || needs_mime_form_) {
      SaveMime(*this, stream, dot_stuffing);
    } else {
      SavePlain(*this, stream, dot_stuffing);
    }
    return S_OK;
  });
}

void CMimeMessage::SetMimeFormatted(bool mime_formatted) {
  if (mime_formatted) {
    SetRawHeader("MIME-Version", "1.0");
  } else {
    while (RemoveHeader("MIME-Version")) {
    }
  }
  mime_formatted_ = mime_formatted;
  needs_mime_form_ = false;
}

void CMimeMessage::AddDateIfMissing() {
  if (FindHeader("Date")) return;
  AddRawHeader("Date", text::MailDate(sys::Now()));
}

}  // namespace mime
