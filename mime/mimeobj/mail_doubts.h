// What a message object offers beside IMimeMessage to those who must know whether all read the mail alike.
#pragma once

#include "mime/doubts.h"
#include "platform/com/interfaces.h"

struct IMailDoubts : IUnknown {
  static constexpr IID kId = sys::Guid("{D41F6C39-7B05-4E8A-8C52-36A9E1D07F84}");
  virtual DWORD Doubts() = 0;  // bits of mime::Doubt
};
