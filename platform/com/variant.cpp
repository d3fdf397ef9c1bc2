/*
 * Copies, clears and resolves VARIANTs by their type word, and backs the com::Variant wrapper with
 * these functions. A value without VT_BYREF owns its text, array or object, while one with
 * VT_BYREF only borrows what it points to. VariantCopyInd resolves a reference with Dereference
 * and passes the borrowed value to VariantCopy, which makes it independent with Deepen before it
 * clears the target. The wrapper's conversions go through VariantChangeType and raise its
 * failures.
 */
#include "platform/com/variant.h"

#include <cstring>

#include "platform/com/error.h"
#include "platform/com/interfaces.h"
#include "platform/com/safearray.h"

namespace {

// Texts, arrays and objects in `value`, which is a plain copy of another, get copies or references of their own.
HRESULT Deepen(VARIANT* value) {
  // Tested before VT_ARRAY, since a reference to an array carries both flags and must not be
  // copied in depth.
  if (value->vt & VT_BYREF) return S_OK;
  if (value->vt & VT_ARRAY) return SafeArrayCopy(value->parray, &value->parray);
  switch (value->vt) {
    case VT_BSTR:
      // Null stays null, so a null after the allocation below can only mean a lack of memory.
      if (!value->bstrVal) return S_OK;
      value->bstrVal = SysAllocStringLen(value->bstrVal, SysStringLen(value->bstrVal));
      return value->bstrVal ? S_OK : E_OUTOFMEMORY;
    case VT_UNKNOWN:
    case VT_DISPATCH:
      if (value->punkVal) value->punkVal->AddRef();
      return S_OK;
    case VT_VARIANT:  // exists as a reference only
      return DISP_E_BADVARTYPE;
    default:
      // VT_EMPTY and VT_NULL are valid although they have no size.
      return value->vt <= VT_NULL || com::SizeOfType(value->vt) ? S_OK : DISP_E_BADVARTYPE;
  }
}

// The value that a reference names, still owned by its owner.
HRESULT Dereference(const VARIANT& reference, VARIANT* value) {
  const VARTYPE type = reference.vt & ~VT_BYREF;
  if (!reference.byref) return E_INVALIDARG;
  if (type == VT_VARIANT) {
    *value = *reference.pvarVal;
    // One step more at most: a reference to a reference to another VARIANT could name itself.
    if (!(value->vt & VT_BYREF)) return S_OK;
    // The inner reference is passed as a copy, because the call overwrites `value` while it still
    // reads the reference.
    return value->vt == (VT_BYREF | VT_VARIANT) ? E_INVALIDARG : Dereference(VARIANT(*value), value);
  }
  const ULONG size = type & VT_ARRAY ? sizeof(SAFEARRAY*) : com::SizeOfType(type);
  if (!size) return DISP_E_BADVARTYPE;
  VariantInit(value);
  std::memcpy(type == VT_DECIMAL ? static_cast<void*>(&value->decVal) : &value->llVal, reference.byref, size);
  // Set last, because a DECIMAL covers all 16 bytes, the type word included.
  value->vt = type;
  return S_OK;
}

}  // namespace

void VariantInit(VARIANT* value) {
  std::memset(static_cast<void*>(value), 0, sizeof *value);
}

HRESULT VariantClear(VARIANT* value) {
  if (!value) return E_INVALIDARG;
  const VARIANT old = *value;
  // The array goes first because destroying it can fail, and then the value must stay as it was.
  if ((old.vt & VT_ARRAY) && !(old.vt & VT_BYREF)) {
    const HRESULT result = SafeArrayDestroy(old.parray);
    if (FAILED(result)) return result;
  }
  // Emptied before anything is released, so code that runs in Release finds no stale pointer here.
  // The tests below match the exact type, so references are not freed.
  VariantInit(value);
  if (old.vt == VT_BSTR) SysFreeString(old.bstrVal);
  if ((old.vt == VT_UNKNOWN || old.vt == VT_DISPATCH) && old.punkVal) old.punkVal->Release();
  return S_OK;
}

HRESULT VariantCopy(VARIANT* to, const VARIANT* from) {
  if (!to || !from) return E_INVALIDARG;
  if (to == from) return S_OK;
  // The copy is complete before `to` is cleared: a failure leaves `to` unchanged, and `from` may
  // lie in something that `to` owns.
  VARIANT copy = *from;
  HRESULT result = Deepen(&copy);
  if (FAILED(result)) return result;
  result = VariantClear(to);
  if (FAILED(result)) {
    VariantClear(&copy);
    return result;
  }
  *to = copy;
  return S_OK;
}

HRESULT VariantCopyInd(VARIANT* to, const VARIANT* from) {
  if (!to || !from) return E_INVALIDARG;
  if (!(from->vt & VT_BYREF)) return VariantCopy(to, from);
  // Holds a borrowed value, so it must not be cleared here.
  VARIANT value;
  const HRESULT result = Dereference(*from, &value);
  return FAILED(result) ? result : VariantCopy(to, &value);
}

namespace com {

ULONG SizeOfType(VARTYPE type) {
  switch (type) {
    case VT_I1:
    case VT_UI1:
      return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return 2;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_ERROR:
    case VT_R4:
      return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_CY:
    case VT_DATE:
    case VT_BSTR:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return 8;
    case VT_DECIMAL:
    case VT_VARIANT:
      return 16;
    // Also for any type that carries VT_ARRAY or VT_BYREF.
    default:
      return 0;
  }
}

// Variant() runs first, because VariantCopy clears its target and so needs a valid one.
Variant::Variant(const VARIANT& other) : Variant() {
  Check(VariantCopy(this, &other));
}

Variant Variant::As(VARTYPE type) const {
  Variant converted;
  Check(VariantChangeType(&converted, this, 0, type));
  return converted;
}

std::u16string Variant::Text() const {
  if (vt == VT_EMPTY || vt == VT_NULL) return {};
  if (vt == VT_BSTR) return std::u16string(View(bstrVal));
  // The converted value lives until the end of the statement, long enough for its text to be
  // copied.
  return std::u16string(View(As(VT_BSTR).bstrVal));
}

LONG Variant::Number() const {
  return As(VT_I4).lVal;
}

}  // namespace com
