// What an entity object offers beside IMimeEntity to those who keep a record of mail.
#pragma once

#include "platform/com/interfaces.h"

struct IPartSize : IUnknown {
  static constexpr IID kId = sys::Guid("{3F8A1C57-6E20-4B9D-A4C3-81D5E07B26F4}");
  // The bytes that its content took in the mail when that was loaded, still encoded. 0 for a part that was added since.
  virtual ULONGLONG SizeInMail() = 0;
};
