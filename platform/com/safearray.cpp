/*
 * Builds, copies, reads and frees arrays whose elements lie in one zeroed block beside a header
 * with the bounds. Callers list the bounds with dimension 1 first, the header holds them reversed,
 * and lookups go through one helper that turns a dimension into its place. Texts, objects and
 * VARIANTs own something and are copied and freed one by one, while other types are moved as
 * bytes. Zeroed memory counts as an empty element of every type, which creation, copying and
 * destruction rely on.
 */
#include "platform/com/safearray.h"

#include <cstdlib>
#include <cstring>
#include <limits>

#include "platform/com/error.h"

namespace {

// Empties the place before it releases what was there. Types that own nothing are left as they
// are.
void FreeElement(VARTYPE type, void* element) {
  if (type == VT_BSTR) {
    SysFreeString(std::exchange(*static_cast<BSTR*>(element), nullptr));
  } else if (type == VT_UNKNOWN || type == VT_DISPATCH) {
    if (IUnknown* object = std::exchange(*static_cast<IUnknown**>(element), nullptr)) object->Release();
  } else if (type == VT_VARIANT) {
    VariantClear(static_cast<VARIANT*>(element));
  }
}

// Into a place that holds nothing yet.
HRESULT CopyElement(VARTYPE type, void* to, const void* from) {
  if (type == VT_BSTR) {
    BSTR text;
    // Read as bytes, since `from` may be the address of a plain `const void*`, as in
    // SafeArrayPutElement.
    std::memcpy(&text, from, sizeof text);
    // The stored length is used, so zeros inside a text survive.
    BSTR copy = text ? SysAllocStringLen(text, SysStringLen(text)) : nullptr;
    if (text && !copy) return E_OUTOFMEMORY;
    *static_cast<BSTR*>(to) = copy;
  } else if (type == VT_UNKNOWN || type == VT_DISPATCH) {
    IUnknown* object;
    std::memcpy(&object, from, sizeof object);
    // An object is shared and counted, not duplicated as a text is.
    if (object) object->AddRef();
    *static_cast<IUnknown**>(to) = object;
  } else if (type == VT_VARIANT) {
    // VariantCopy clears its target first, and the bytes there may be anything until this.
    VariantInit(static_cast<VARIANT*>(to));
    return VariantCopy(static_cast<VARIANT*>(to), static_cast<const VARIANT*>(from));
  } else {
    std::memcpy(to, from, com::SizeOfType(type));
  }
  return S_OK;
}

// Has to agree with FreeElement and CopyElement: a type that owns something and is missing here
// would be copied as bytes and never released.
bool IsPlain(VARTYPE type) {
  return type != VT_BSTR && type != VT_UNKNOWN && type != VT_DISPATCH && type != VT_VARIANT;
}

const SAFEARRAYBOUND* BoundOf(const SAFEARRAY* array, UINT dimension) {
  if (!array || dimension < 1 || dimension > array->cDims) return nullptr;
  // Of three dimensions, dimension 1 is at [2] and dimension 3 at [0].
  return &array->rgsabound[array->cDims - dimension];
}

// Null when an index lies outside its bounds.
char* ElementAt(const SAFEARRAY* array, const LONG* indices) {
  size_t place = 0;
  // Goes from the last dimension to the first, so the first index ends up with step 1. With bounds
  // {2, 10} and {3, -1}, the indices 11 and 0 give offset 1 in dimension 2, then 1 * 2 + 1 = 3.
  for (UINT dimension = array->cDims; dimension >= 1; --dimension) {
    const SAFEARRAYBOUND* bound = BoundOf(array, dimension);
    // In 64 bits, because a large index less a negative lower bound doesn't fit 32. A dimension
    // without elements refuses every index.
    const LONGLONG offset = LONGLONG(indices[dimension - 1]) - bound->lLbound;
    if (offset < 0 || offset >= bound->cElements) return nullptr;
    place = place * bound->cElements + size_t(offset);
  }
  return static_cast<char*>(array->pvData) + place * array->cbElements;
}

// A count that fits 32 bits, and bounds whose last index does so too.
bool AreSound(const SAFEARRAYBOUND* bounds, UINT dimensions) {
  ULONGLONG count = 1;
  for (UINT i = 0; i < dimensions; ++i) {
    const LONGLONG last = LONGLONG(bounds[i].lLbound) + bounds[i].cElements - 1;
    if (last < std::numeric_limits<LONG>::min() || last > std::numeric_limits<LONG>::max()) return false;
    count *= bounds[i].cElements;
    // Checked after each factor, so the next product of two 32-bit values can't overflow 64 bits.
    if (count > std::numeric_limits<ULONG>::max()) return false;
  }
  return true;
}

}  // namespace

SAFEARRAY* SafeArrayCreate(VARTYPE type, UINT dimensions, const SAFEARRAYBOUND* bounds) {
  const ULONG size = com::SizeOfType(type);
  // A size of 0 marks a type that can't be an element.
  if (!size || !bounds || dimensions < 1 || dimensions > std::numeric_limits<USHORT>::max()) return nullptr;
  if (!AreSound(bounds, dimensions)) return nullptr;

  // The struct already has room for one bound.
  auto* array = static_cast<SAFEARRAY*>(std::calloc(1, sizeof(SAFEARRAY) + (dimensions - 1) * sizeof(SAFEARRAYBOUND)));
  if (!array) return nullptr;
  array->cDims = USHORT(dimensions);
  array->cbElements = size;
  array->vt = type;
  for (UINT i = 0; i < dimensions; ++i) array->rgsabound[dimensions - 1 - i] = bounds[i];
  const ULONG count = com::ElementCount(array);
  // An empty array gets room for one element, since calloc may return null for none, which would
  // look like a failure.
  array->pvData = std::calloc(count ? count : 1, size);
  if (!array->pvData) {
    std::free(array);
    return nullptr;
  }
  return array;
}

SAFEARRAY* SafeArrayCreateVector(VARTYPE type, LONG lower_bound, ULONG elements) {
  const SAFEARRAYBOUND bound = {elements, lower_bound};
  return SafeArrayCreate(type, 1, &bound);
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
  if (!array) return S_OK;
  if (!IsPlain(array->vt)) {
    char* element = static_cast<char*>(array->pvData);
    for (ULONG left = com::ElementCount(array); left > 0; --left, element += array->cbElements)
      FreeElement(array->vt, element);
  }
  std::free(array->pvData);
  std::free(array);
  return S_OK;
}

HRESULT SafeArrayCopy(const SAFEARRAY* from, SAFEARRAY** to) {
  if (!to) return E_INVALIDARG;
  *to = nullptr;
  if (!from) return S_OK;
  std::vector<SAFEARRAYBOUND> bounds(from->rgsabound, from->rgsabound + from->cDims);
  // Back into the caller's order, because SafeArrayCreate reverses them again.
  std::reverse(bounds.begin(), bounds.end());
  SAFEARRAY* copy = SafeArrayCreate(from->vt, from->cDims, bounds.data());
  if (!copy) return E_OUTOFMEMORY;

  const ULONG count = com::ElementCount(from);
  if (IsPlain(from->vt)) {
    std::memcpy(copy->pvData, from->pvData, size_t(count) * from->cbElements);
  } else {
    for (size_t i = 0; i < count; ++i) {
      const size_t offset = i * from->cbElements;
      const HRESULT result = CopyElement(from->vt, static_cast<char*>(copy->pvData) + offset,
                                         static_cast<const char*>(from->pvData) + offset);
      if (FAILED(result)) {
        // Elements not reached yet are still zero, so a partial copy can be destroyed like a whole
        // one.
        SafeArrayDestroy(copy);
        return result;
      }
    }
  }
  *to = copy;
  return S_OK;
}

UINT SafeArrayGetDim(const SAFEARRAY* array) {
  return array ? array->cDims : 0;
}

HRESULT SafeArrayGetUBound(const SAFEARRAY* array, UINT dimension, LONG* bound) {
  if (!array || !bound) return E_INVALIDARG;
  const SAFEARRAYBOUND* found = BoundOf(array, dimension);
  if (!found) return DISP_E_BADINDEX;
  *bound = LONG(LONGLONG(found->lLbound) + found->cElements - 1);
  return S_OK;
}

HRESULT SafeArrayGetElement(const SAFEARRAY* array, const LONG* indices, void* element) {
  if (!array || !indices || !element) return E_INVALIDARG;
  const char* place = ElementAt(array, indices);
  if (!place) return DISP_E_BADINDEX;
  // Releases what the caller's VARIANT held. For other types CopyElement overwrites the target
  // without releasing anything.
  if (array->vt == VT_VARIANT)
    return VariantCopy(static_cast<VARIANT*>(element), reinterpret_cast<const VARIANT*>(place));
  return CopyElement(array->vt, element, place);
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, const LONG* indices, const void* element) {
  if (!array || !indices) return E_INVALIDARG;
  char* place = ElementAt(array, indices);
  if (!place) return DISP_E_BADINDEX;
  // Texts and objects are given as the pointers that they are.
  const bool is_pointer = array->vt == VT_BSTR || array->vt == VT_UNKNOWN || array->vt == VT_DISPATCH;
  // For texts and objects null is a value of its own and empties the element.
  if (!element && !is_pointer) return E_INVALIDARG;
  alignas(16) char copy[16];
  // Copied before the array is touched: a failure leaves the old element in place, and an element
  // can be put over itself. For pointer types the argument is the value, so its address is passed.
  const HRESULT result = CopyElement(array->vt, copy, is_pointer ? &element : element);
  if (FAILED(result)) return result;
  alignas(16) char old[16];
  std::memcpy(old, place, array->cbElements);
  std::memcpy(place, copy, array->cbElements);
  // Comes last, as releasing an object may run code that looks at the array again.
  FreeElement(array->vt, old);
  return S_OK;
}

namespace com {

ULONG ElementCount(const SAFEARRAY* array) {
  if (!array) return 0;
  ULONG count = 1;
  // Can't overflow for arrays from SafeArrayCreate, which has checked the product.
  for (UINT i = 0; i < array->cDims; ++i) count *= array->rgsabound[i].cElements;
  return count;
}

Variant BytesToVariant(std::string_view bytes) {
  if (bytes.size() > std::numeric_limits<LONG>::max()) throw std::bad_alloc();
  Variant value;
  value.parray = SafeArrayCreateVector(VT_UI1, 0, ULONG(bytes.size()));
  if (!value.parray) throw std::bad_alloc();
  // Set only once the array exists, so an exception above leaves an empty value behind.
  value.vt = VT_ARRAY | VT_UI1;
  std::copy(bytes.begin(), bytes.end(), static_cast<char*>(value.parray->pvData));
  return value;
}

std::string BytesOf(const VARIANT& value) {
  if (value.vt != (VT_ARRAY | VT_UI1) || !value.parray) return {};
  // Takes the whole block in memory order, whatever the dimensions and lower bounds are.
  return std::string(static_cast<const char*>(value.parray->pvData), ElementCount(value.parray));
}

}  // namespace com
