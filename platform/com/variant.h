// VARIANT: a type word over a real union, in which values travel through interfaces, bags and channels.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "platform/com/bstr.h"
#include "platform/com/unknown.h"
#include "platform/text/types.h"

using VARTYPE = WORD;
using VARIANT_BOOL = SHORT;
constexpr VARIANT_BOOL VARIANT_TRUE = -1;
constexpr VARIANT_BOOL VARIANT_FALSE = 0;

enum : VARTYPE {
  VT_EMPTY = 0,
  VT_NULL = 1,
  VT_I2 = 2,
  VT_I4 = 3,
  VT_R4 = 4,
  VT_R8 = 5,
  VT_CY = 6,
  VT_DATE = 7,
  VT_BSTR = 8,
  VT_DISPATCH = 9,
  VT_ERROR = 10,
  VT_BOOL = 11,
  VT_VARIANT = 12,
  VT_UNKNOWN = 13,
  VT_DECIMAL = 14,
  VT_I1 = 16,
  VT_UI1 = 17,
  VT_UI2 = 18,
  VT_UI4 = 19,
  VT_I8 = 20,
  VT_UI8 = 21,
  VT_INT = 22,
  VT_UINT = 23,
  VT_ARRAY = 0x2000,
  VT_BYREF = 0x4000,
};

struct IDispatch;
struct SAFEARRAY;

struct CY {
  LONGLONG int64;  // ten-thousandths
};
struct DECIMAL {
  WORD reserved;  // the VARIANT's type word
  BYTE scale;
  BYTE sign;  // 0x80 for a negative number
  ULONG Hi32;
  ULONGLONG Lo64;
};

struct VARIANT {
  union {
    struct {
      VARTYPE vt;
      WORD wReserved1;
      WORD wReserved2;
      WORD wReserved3;
      union {
        signed char cVal;
        BYTE bVal;
        SHORT iVal;
        USHORT uiVal;
        LONG lVal;
        ULONG ulVal;
        INT intVal;
        UINT uintVal;
        LONGLONG llVal;
        ULONGLONG ullVal;
        float fltVal;
        double dblVal;
        VARIANT_BOOL boolVal;
        HRESULT scode;
        CY cyVal;
        double date;
        BSTR bstrVal;
        IUnknown* punkVal;
        IDispatch* pdispVal;
        SAFEARRAY* parray;
        VARIANT* pvarVal;
        BSTR* pbstrVal;
        IUnknown** ppunkVal;
        IDispatch** ppdispVal;
        SAFEARRAY** pparray;
        void* byref;
      };
    };
    DECIMAL decVal;
  };
};

PLATFORM_API void VariantInit(VARIANT* value);
PLATFORM_API HRESULT VariantClear(VARIANT* value);
PLATFORM_API HRESULT VariantCopy(VARIANT* to, const VARIANT* from);     // strings and arrays in depth
PLATFORM_API HRESULT VariantCopyInd(VARIANT* to, const VARIANT* from);  // the same, with references resolved
// In US English form, also in place. What does not fit is DISP_E_OVERFLOW, what is no number DISP_E_TYPEMISMATCH.
PLATFORM_API HRESULT VariantChangeType(VARIANT* to, const VARIANT* from, WORD flags, VARTYPE type);

namespace com {

// The bytes that a value of a type takes, as in an array's data block; 0 for a type without a value.
PLATFORM_API ULONG SizeOfType(VARTYPE type);

// Owns a VARIANT.
class PLATFORM_API Variant : public VARIANT {
 public:
  Variant() { VariantInit(this); }
  Variant(const VARIANT& other);  // raises the failure of a copy as a _com_error
  Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
  Variant(Variant&& other) noexcept : VARIANT(other) { VariantInit(&other); }
  ~Variant() { VariantClear(this); }
  Variant& operator=(Variant other) noexcept {
    std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
    return *this;
  }

  explicit Variant(LONG number) : Variant() {
    vt = VT_I4;
    lVal = number;
  }
  explicit Variant(ULONG number) : Variant() {
    vt = VT_UI4;
    ulVal = number;
  }
  explicit Variant(double number) : Variant() {
    vt = VT_R8;
    dblVal = number;
  }
  explicit Variant(std::same_as<bool> auto flag) : Variant() {
    vt = VT_BOOL;
    boolVal = flag ? VARIANT_TRUE : VARIANT_FALSE;
  }
  explicit Variant(std::u16string_view text) : Variant() {
    vt = VT_BSTR;
    bstrVal = NewBstr(text);
  }
  explicit Variant(const char16_t* text) : Variant(std::u16string_view(text)) {}
  explicit Variant(IUnknown* object) : Variant() {
    vt = VT_UNKNOWN;
    punkVal = object;
    if (object) object->AddRef();
  }

  // Gives up what is held, for out parameters.
  VARIANT* Out() {
    VariantClear(this);
    return this;
  }

  // The value as another type; these raise the conversion's failure as a _com_error.
  Variant As(VARTYPE type) const;
  std::u16string Text() const;  // VT_EMPTY and VT_NULL are ""
  LONG Number() const;

  // Another interface of the object held; empty for any other value.
  template <class Interface>
  Ptr<Interface> Object() const {
    if (vt != VT_UNKNOWN && vt != VT_DISPATCH) return {};
    return Ptr<IUnknown>(punkVal).As<Interface>();
  }
};

}  // namespace com
