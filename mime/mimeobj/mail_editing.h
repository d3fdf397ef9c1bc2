// What a message object offers beside IMimeMessage to those who change a mail that is on its way to somebody.
#pragma once

#include "platform/com/interfaces.h"

struct IMailEditing : IUnknown {
  static constexpr IID kId = sys::Guid("{6D0B5C1E-93A4-4F27-B8D1-2E7C40A9F358}");
  // Writes the mail with the bytes and in the order that it came in, but for the fields and bodies that were changed,
  // added or removed since. `original` is the stream that it was loaded from. The first call takes a copy of it, so the
  // caller may overwrite it from then on.
  virtual HRESULT SaveChanges(IStream* original, IStream* stream) = 0;
  // All fields of the mail's own header with that name.
  virtual HRESULT RemoveHeaders(const char* name) = 0;
};
