// SAFEARRAY: arrays that travel in VARIANTs. Dimension 1 is the first index, which varies fastest in the data block;
// `bounds` holds the dimensions in reverse.
#pragma once

#include "platform/com/variant.h"
#include "platform/text/types.h"

struct SAFEARRAYBOUND {
  ULONG cElements;
  LONG lLbound;
};

struct SAFEARRAY {
  USHORT cDims;
  ULONG cbElements;
  void* pvData;
  VARTYPE vt;
  SAFEARRAYBOUND rgsabound[1];  // cDims of them, the last dimension first
};

// `bounds` lists dimension 1 first.
PLATFORM_API SAFEARRAY* SafeArrayCreate(VARTYPE type, UINT dimensions, const SAFEARRAYBOUND* bounds);
PLATFORM_API SAFEARRAY* SafeArrayCreateVector(VARTYPE type, LONG lower_bound, ULONG elements);
PLATFORM_API HRESULT SafeArrayDestroy(SAFEARRAY* array);
PLATFORM_API HRESULT SafeArrayCopy(const SAFEARRAY* from, SAFEARRAY** to);
PLATFORM_API UINT SafeArrayGetDim(const SAFEARRAY* array);
PLATFORM_API HRESULT SafeArrayGetUBound(const SAFEARRAY* array, UINT dimension, LONG* bound);  // -1 without elements
// Elements go in and out as copies. One index for each dimension; an index outside the bounds fails. `element` points
// to the value, except that texts and objects are put as the pointers that they are. A VARIANT to get one into must
// have been initialised.
PLATFORM_API HRESULT SafeArrayGetElement(const SAFEARRAY* array, const LONG* indices, void* element);
PLATFORM_API HRESULT SafeArrayPutElement(SAFEARRAY* array, const LONG* indices, const void* element);

namespace com {

// Number of elements over all dimensions.
PLATFORM_API ULONG ElementCount(const SAFEARRAY* array);

// Bytes as a VARIANT of VT_ARRAY | VT_UI1 and back; empty for any other value.
PLATFORM_API Variant BytesToVariant(std::string_view bytes);
PLATFORM_API std::string BytesOf(const VARIANT& value);

}  // namespace com
