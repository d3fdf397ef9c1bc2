// The arrays in which the engine tells a mail's sender and recipients.
#pragma once

#include <initializer_list>
#include <string>

#include "platform/com/safearray.h"

// `place` has an index for each dimension.
inline HRESULT ReadEnvelopeText(const VARIANT& array, std::initializer_list<LONG> place, std::u16string* text) {
  if (array.vt != (VT_ARRAY | VT_BSTR) || SafeArrayGetDim(array.parray) != place.size()) return DISP_E_TYPEMISMATCH;
  com::Bstr element;
  const HRESULT result = SafeArrayGetElement(array.parray, place.begin(), element.Out());
  if (SUCCEEDED(result)) *text = element.str();
  return result;
}
