#include "mime/message.h"

#include "mime/parser.h"
#include "mime/writer.h"
#include "platform/com/error.h"
#include "platform/system/clock.h"
#include "platform/system/trace.h"
#include "platform/text/date.h"
#include "platform/text/format.h"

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
  const text::FileTime now = sys::Now();
  const text::DateTime local = text::ToLocal(now);
  const int offset = text::ZoneOffsetMinutes(now);
  const int distance = offset < 0 ? -offset : offset;
  AddRawHeader("Date",
               text::Format("%s, %02d %s %04d %02d:%02d:%02d %c%02d%02d", text::DayName(local.weekday).substr(0, 3),
                            local.day, text::MonthName(local.month).substr(0, 3), local.year, local.hour, local.minute,
                            local.second, offset < 0 ? '-' : '+', distance / 60, distance % 60));
}

}  // namespace mime
