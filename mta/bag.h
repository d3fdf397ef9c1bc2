// Reading and writing a property holder's values.
#pragma once

#include "platform/com/interfaces.h"

// As it is stored; nothing when it is missing.
inline std::optional<com::Variant> ReadProperty(IPropertyBag* bag, const char16_t* name) {
  com::Variant value;
  if (FAILED(bag->Read(name, &value, nullptr))) return std::nullopt;
  return value;
}

// Empty for a value that is missing or no text.
inline std::u16string ReadText(IPropertyBag* bag, const char16_t* name) {
  const std::optional<com::Variant> value = ReadProperty(bag, name);
  return value && value->vt == VT_BSTR ? std::u16string(com::View(value->bstrVal)) : std::u16string();
}

// Of a verdict, which is -1 in a number of 16 or 32 bits.
inline bool IsTrue(IPropertyBag* bag, const char16_t* name) {
  const std::optional<com::Variant> value = ReadProperty(bag, name);
  return value && value->iVal == VARIANT_TRUE;
}

inline HRESULT WriteProperty(IPropertyBag* bag, const char16_t* name, com::Variant value) {
  return bag->Write(name, &value);
}
