// The arrays in which the engine tells a mail's sender and recipients.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <new>
#include <string>
#include <vector>

#include "platform/com/safearray.h"
#include "platform/text/address.h"

// `place` has an index for each dimension.
inline HRESULT ReadEnvelopeText(const VARIANT& array, std::initializer_list<LONG> place, std::u16string* text) {
  if (array.vt != (VT_ARRAY | VT_BSTR) || SafeArrayGetDim(array.parray) != place.size()) return DISP_E_TYPEMISMATCH;
  com::Bstr element;
  const HRESULT result = SafeArrayGetElement(array.parray, place.begin(), element.Out());
  if (SUCCEEDED(result)) *text = element.str();
  return result;
}

inline HRESULT ReadSender(const VARIANT& pair, text::Address* sender) {
  std::u16string text;
  const HRESULT result = ReadEnvelopeText(pair, {1}, &text);
  if (SUCCEEDED(result)) *sender = text::Address(text);
  return result;
}

// All recipients, without the flags words beside them; nobody for one that is no address.
inline HRESULT ReadRecipients(const VARIANT& list, std::vector<text::Address>* recipients) {
  if (!(list.vt & VT_ARRAY)) return DISP_E_TYPEMISMATCH;
  LONG last = -1;
  HRESULT result = SafeArrayGetUBound(list.parray, 1, &last);
  for (LONG i = 0; SUCCEEDED(result) && i <= last; ++i) {
    std::u16string text;
    result = ReadEnvelopeText(list, {i, 1}, &text);
    recipients->emplace_back(text);
  }
  return result;
}

// The same list, but for the recipients whose places `leaving` marks.
inline com::Variant WithoutRecipients(const VARIANT& list, const std::vector<bool>& leaving) {
  const size_t count = leaving.size(), leave = size_t(std::ranges::count(leaving, true));
  const SAFEARRAYBOUND bounds[] = {{ULONG(count - leave), 0}, {2, 0}};
  com::Variant others;
  others.parray = SafeArrayCreate(VT_BSTR, 2, bounds);
  if (!others.parray) throw std::bad_alloc();
  others.vt = VT_ARRAY | VT_BSTR;
  const BSTR* const from = static_cast<const BSTR*>(list.parray->pvData);
  BSTR* to = static_cast<BSTR*>(others.parray->pvData);
  for (size_t i = 0; i < 2 * count; ++i) {
    if (!leaving[i % count]) *to++ = com::NewBstr(com::View(from[i]));
  }
  return others;
}
