// Reading what a caller put into a property holder.
#pragma once

#include "platform/com/interfaces.h"

namespace scanfw {

// VT_EMPTY when it is missing.
inline com::Variant Read(IPropertyBag* bag, const char16_t* name) {
  com::Variant value;
  bag->Read(name, &value, nullptr);
  return value;
}

// Empty for anything but a text.
inline std::u16string ReadText(IPropertyBag* bag, const char16_t* name) {
  const com::Variant value = Read(bag, name);
  return value.vt == VT_BSTR ? value.Text() : std::u16string();
}

// 0 for anything but a number. Some callers leave the type of theirs empty.
inline LONG ReadNumber(IPropertyBag* bag, const char16_t* name) {
  com::Variant value = Read(bag, name);
  if (value.vt == VT_EMPTY) return value.lVal;
  return SUCCEEDED(VariantChangeType(&value, &value, 0, VT_I4)) ? value.lVal : 0;
}

}  // namespace scanfw
