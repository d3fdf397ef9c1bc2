// The property holder: a bag of named values in which a message's properties travel through the suite, also from one
// process to another. The two functions below are the only way to make one.
//
// A bag answers for IPropertyBag, IPersistStream and IEnumProperties, and any number of threads may use it together.
// `IPropertyBag::Read` converts to the type that the VARIANT has when it is called; VT_EMPTY takes the value as it is
// stored. Values that are objects, and arrays of types that the stream format does not know, are left out of a saved
// bag.
#pragma once

#include "platform/com/interfaces.h"

struct IEnumProperties : IUnknown {
  static constexpr IID kId = sys::Guid("{C96EFECB-C8B0-4F28-833B-0588883B7FBC}");

  // The enumeration begins with the first name, without a prefix. A bag has one enumeration, shared by all its users:
  // who needs one of its own works on a copy.
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IPropertyBag** copy) = 0;
  // The next name without the prefix, cut to `size` characters with its final zero, and its value; either may be null.
  // S_FALSE after the last.
  virtual HRESULT Next(char16_t* name, ULONG size, VARIANT* value) = 0;
  // Only names that begin so follow.
  virtual HRESULT SetPrefix(const char16_t* prefix) = 0;
};

extern "C" {

PLATFORM_API HRESULT CreatePropertyHolder(IPropertyBag** bag);
// E_NOINTERFACE when `source` is no bag of this library.
PLATFORM_API HRESULT CopyPropertyHolder(IUnknown* source, IPropertyBag** bag);
}
