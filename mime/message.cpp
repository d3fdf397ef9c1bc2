/*
 * Fills a message from a stream and writes it back in MIME form, as plain text, or as the loaded
 * bytes with the changes worked in. Load sets the flags by which the saving functions choose
 * between these. SaveChanges needs a message that a single successful load filled from empty;
 * otherwise it falls back to Save.
 */
#include "mime/message.h"

#include "mime/change_writer.h"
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
    const bool was_empty = !has_one_origin_ && !original_ && GetHeaders().empty() && GetChildren().empty();
    // Cleared before parsing, so that a load that fails halfway leaves a message without one
    // origin.
    has_one_origin_ = false;
    const ParseResult result = ParseMessage(*this, stream);
    needs_mime_form_ = result.followed_root_header;
    doubts_ = result.doubts;
    has_one_origin_ = was_empty;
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

HRESULT CMimeMessage::SaveChanges(IStream* loaded, IStream* stream) {
  if (!loaded || !stream) return E_POINTER;
  if (!has_one_origin_) return Save(stream, false);
  return com::Guard([&] {
    if (!original_) {
      const com::Ptr<IStream> copy = com::Make<CStreamOnFile>(context());
      com::Check(loaded->Seek(0, STREAM_SEEK_SET, nullptr));
      com::Check(com::CopyPieces(loaded, copy.get(), Stretch::kStreamEnd, nullptr, nullptr));
      // Set after the copy is complete, so a failed copy is tried again by the next call.
      original_ = copy;
    }
    WriteChanges(*this, original_.get(), stream);
    return S_OK;
  });
}

void CMimeMessage::SetMimeFormatted(bool mime_formatted) {
  if (mime_formatted) {
    SetRawHeader("MIME-Version", "1.0");
  } else {
    RemoveHeaders("MIME-Version");
  }
  mime_formatted_ = mime_formatted;
  // An explicit choice overrules what Load found out, so false leads to the plain form.
  needs_mime_form_ = false;
}

void CMimeMessage::AddDateIfMissing() {
  if (FindHeader("Date")) return;
  // The field stays in the message, so a second Save writes the same date.
  AddRawHeader("Date", text::MailDate(sys::Now()));
}

}  // namespace mime
