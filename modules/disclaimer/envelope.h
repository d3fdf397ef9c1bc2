// The arrays in which the engine tells a mail's sender and recipients.
#pragma once

#include <initializer_list>
#include <string>

#include "platform/com/safearray.h"

namespace disclaimer {

inline HRESULT ReadElement(const VARIANT& array, std::initializer_list<LONG> indices, std::u16string* text) {
  if (array.vt != (VT_ARRAY | VT_BSTR) || SafeArrayGetDim(array.parray) != indices.size()) return E_INVALIDARG;
  com::Bstr element;
  const HRESULT result = SafeArrayGetElement(array.parray, indices.begin(), element.Out());
  *text = element.str();
  return result;
}

}  // namespace disclaimer
