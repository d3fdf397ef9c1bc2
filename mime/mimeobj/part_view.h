// What an entity object offers beside IMimeEntity to those who read what people see.
#pragma once

#include "platform/com/interfaces.h"

struct IPartView : IUnknown {
  static constexpr IID kId = sys::Guid("{B5E0D7A2-48C1-4D3F-9A66-0F1C72E83B9D}");
  // Whether mail programs show the part as text. They do so with a file name and with any disposition but "attachment".
  virtual bool IsShownAsText() = 0;
};
