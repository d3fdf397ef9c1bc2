// VariantChangeType: a number is read into its widest form and written from there with a check of its range, so that a
// type is one line in each direction.
#include <cmath>
#include <limits>

#include "platform/com/error.h"
#include "platform/com/interfaces.h"
#include "platform/com/number.h"
#include "platform/com/variant.h"
#include "platform/text/compare.h"
#include "platform/text/date.h"

namespace {

using com::Number;
using com::Wide;

// OLE dates of the years 100 to 9999.
constexpr double kFirstDate = -657434;
// Exclusive, so that times on the last day still pass, such as 2958465.75 for 18:00.
constexpr double kDateEnd = 2958466;

HRESULT ReadText(std::u16string_view text, Number* number) {
  bool too_large;
  const std::optional<Number> parsed = com::ParseNumber(text, &too_large);
  if (!parsed) return too_large ? DISP_E_OVERFLOW : DISP_E_TYPEMISMATCH;
  *number = *parsed;
  return S_OK;
}

std::optional<Number> ReadDecimal(const DECIMAL& decimal) {
  // A DECIMAL has at most 28 decimal places; a larger scale makes the value unreadable, which
  // Convert reports as a type mismatch.
  if (decimal.scale > 28) return std::nullopt;
  // The 96 bits of digits are Hi32 above Lo64, and the sign is kept apart: Lo64 12345 with scale 2
  // reads as 123.45.
  const Wide digits = Wide(decimal.Hi32) << 64 | decimal.Lo64;
  return Number::Exact(decimal.sign ? -digits : digits, decimal.scale);
}

// Types without a numeric value, such as VT_NULL, arrays and objects, give nothing. Texts do not
// come here, since Convert parses them itself.
std::optional<Number> ReadNumber(const VARIANT& from) {
  switch (from.vt) {
    case VT_EMPTY:
      return Number();
    case VT_I1:
      return Number::Exact(from.cVal);
    case VT_UI1:
      return Number::Exact(from.bVal);
    case VT_I2:
      return Number::Exact(from.iVal);
    case VT_UI2:
      return Number::Exact(from.uiVal);
    case VT_BOOL:
      return Number::Exact(from.boolVal);
    case VT_I4:
    case VT_INT:
      return Number::Exact(from.lVal);
    case VT_UI4:
    case VT_UINT:
      return Number::Exact(from.ulVal);
    case VT_I8:
      return Number::Exact(from.llVal);
    case VT_UI8:
      return Number::Exact(from.ullVal);
    case VT_CY:
      // Four decimal places are implied: an int64 of 15000 is 1.5.
      return Number::Exact(from.cyVal.int64, 4);
    case VT_R4:
      return Number::Real(from.fltVal, 7);
    case VT_R8:
    case VT_DATE:
      return Number::Real(from.dblVal);
    case VT_DECIMAL:
      return ReadDecimal(from.decVal);
    default:
      return std::nullopt;
  }
}

template <class Whole>
HRESULT WriteWhole(const Number& number, Whole* to, int places = 0) {
  const std::optional<Wide> whole = number.ToWhole(places);
  // Compared while still Wide, before the cast could cut bits off: 300 for a BYTE is an overflow
  // and not 44. With `places` at 4, as for VT_CY, 1.5 is written as 15000.
  if (!whole || *whole < std::numeric_limits<Whole>::min() || *whole > std::numeric_limits<Whole>::max())
    return DISP_E_OVERFLOW;
  *to = Whole(*whole);
  return S_OK;
}

HRESULT WriteFloat(const Number& number, float* to) {
  const double real = number.ToReal();
  // Only finite values can overflow; an infinity or NaN passes through as such.
  if (std::isfinite(real) && std::fabs(real) > std::numeric_limits<float>::max()) return DISP_E_OVERFLOW;
  *to = float(real);
  return S_OK;
}

HRESULT WriteDate(double date, double* to) {
  // Written as a negated range, so that NaN, which fails every comparison, is refused too.
  if (!(date >= kFirstDate && date < kDateEnd)) return DISP_E_OVERFLOW;
  *to = date;
  return S_OK;
}

HRESULT WriteDecimal(const Number& number, DECIMAL* to) {
  const std::optional<Number> decimal = number.ToDecimal();
  if (!decimal) return DISP_E_OVERFLOW;
  // DECIMAL stores the magnitude and the sign apart: digits of -15 at scale 1 become Lo64 15 with
  // sign 0x80. The `reserved` word is left alone, since it is the type word that VariantChangeType
  // sets.
  const Wide digits = decimal->digits < 0 ? -decimal->digits : decimal->digits;
  to->scale = BYTE(decimal->scale);
  to->sign = decimal->digits < 0 ? 0x80 : 0;
  to->Hi32 = ULONG(digits >> 64);
  to->Lo64 = ULONGLONG(digits);
  return S_OK;
}

HRESULT WriteText(std::u16string_view text, BSTR* to) {
  *to = com::NewBstr(text);
  return S_OK;
}

HRESULT WriteNumber(const Number& number, VARTYPE type, VARIANT* to) {
  switch (type) {
    case VT_I1:
      return WriteWhole(number, &to->cVal);
    case VT_UI1:
      return WriteWhole(number, &to->bVal);
    case VT_I2:
      return WriteWhole(number, &to->iVal);
    case VT_UI2:
      return WriteWhole(number, &to->uiVal);
    case VT_I4:
    case VT_INT:
      return WriteWhole(number, &to->lVal);
    case VT_UI4:
    case VT_UINT:
      return WriteWhole(number, &to->ulVal);
    case VT_I8:
      return WriteWhole(number, &to->llVal);
    case VT_UI8:
      return WriteWhole(number, &to->ullVal);
    case VT_CY:
      return WriteWhole(number, &to->cyVal.int64, 4);
    case VT_BOOL:
      // Any number but zero is true, so 2 becomes VARIANT_TRUE, which is -1.
      to->boolVal = number.IsZero() ? VARIANT_FALSE : VARIANT_TRUE;
      return S_OK;
    case VT_R4:
      return WriteFloat(number, &to->fltVal);
    case VT_R8:
      to->dblVal = number.ToReal();
      return S_OK;
    case VT_DATE:
      return WriteDate(number.ToReal(), &to->date);
    case VT_DECIMAL:
      return WriteDecimal(number, &to->decVal);
    case VT_BSTR: {
      const std::string text = number.ToText();
      // Widens each char by itself, which holds as long as ToText gives plain ASCII.
      return WriteText(std::u16string(text.begin(), text.end()), &to->bstrVal);
    }
    default:
      return DISP_E_TYPEMISMATCH;
  }
}

// "12/26/2026 9:05:00 AM", without the time of a midnight and without the date of day 0.
HRESULT DateToText(double date, BSTR* to) {
  // Only the range check is wanted here; the text is made from `date` itself.
  double checked;
  const HRESULT result = WriteDate(date, &checked);
  if (FAILED(result)) return result;
  const text::DateTime fields = text::FromOleDate(date);
  const bool has_time = fields.hour || fields.minute || fields.second;
  // Tested before the midnight rule, so that 0.0 gives a time and not an empty text. 0.25 gives
  // "6:00:00 AM", and -0.5 also counts as day 0, because it truncates to -0.
  if (std::trunc(date) == 0) return WriteText(text::FormatTime(fields), to);
  return WriteText(text::FormatDate(fields) + (has_time ? u" " + text::FormatTime(fields) : u""), to);
}

HRESULT TextToDate(std::u16string_view text, double* to) {
  const std::optional<text::OleDate> date = text::ParseDate(text);
  // Text that is no date is a type mismatch, while a date outside the range is an overflow.
  return date ? WriteDate(*date, to) : DISP_E_TYPEMISMATCH;
}

std::optional<bool> TruthOfText(std::u16string_view text) {
  if (text::EqualNoCaseAscii(text, u"True")) return true;
  if (text::EqualNoCaseAscii(text, u"False")) return false;
  // No answer sends Convert on to read the text as a number, so "0" becomes false and "2" true.
  return std::nullopt;
}

bool IsObject(VARTYPE type) {
  return type == VT_UNKNOWN || type == VT_DISPATCH;
}

HRESULT ConvertObject(IUnknown* object, VARTYPE type, VARIANT* to) {
  const IID& id = type == VT_DISPATCH ? IDispatch::kId : IUnknown::kId;
  // A null object converts to a null one, as `to` is already zeroed.
  if (!object) return S_OK;
  // QueryInterface adds the reference that `to` then owns.
  return SUCCEEDED(object->QueryInterface(id, &to->byref)) ? S_OK : DISP_E_TYPEMISMATCH;
}

// Puts the value of `from` into `to`, which is empty, as another type; the caller sets the type word.
HRESULT Convert(const VARIANT& from, VARTYPE type, VARIANT* to) {
  // The special pairs come before the general way through Number, which would give another result
  // for them or refuse them.
  if (IsObject(from.vt) && IsObject(type)) return ConvertObject(from.punkVal, type, to);
  // Read as a number, an empty value would be zero instead of an empty text.
  if (type == VT_BSTR && from.vt == VT_EMPTY) return WriteText(u"", &to->bstrVal);
  // Otherwise the text would show the day count instead of a date.
  if (type == VT_BSTR && from.vt == VT_DATE) return DateToText(from.date, &to->bstrVal);
  if (type == VT_DATE && from.vt == VT_BSTR) return TextToDate(com::View(from.bstrVal), &to->date);
  if (type == VT_BOOL && from.vt == VT_BSTR) {
    if (const std::optional<bool> truth = TruthOfText(com::View(from.bstrVal))) {
      to->boolVal = *truth ? VARIANT_TRUE : VARIANT_FALSE;
      return S_OK;
    }
  }
  const bool is_unsigned = type == VT_UI1 || type == VT_UI2 || type == VT_UI4 || type == VT_UI8 || type == VT_UINT;
  // As a number true is -1, which WriteWhole would refuse for an unsigned type.
  if (is_unsigned && from.vt == VT_BOOL) {  // true has all bits set in any type
    // Sign extension fills all 64 bits, so VT_UI1 reads 255 and VT_UI8 its largest value.
    to->llVal = from.boolVal;
    return S_OK;
  }
  if (from.vt == VT_BSTR) {
    Number number;
    const HRESULT result = ReadText(com::View(from.bstrVal), &number);
    return FAILED(result) ? result : WriteNumber(number, type, to);
  }
  const std::optional<Number> number = ReadNumber(from);
  return number ? WriteNumber(*number, type, to) : DISP_E_TYPEMISMATCH;
}

}  // namespace

HRESULT VariantChangeType(VARIANT* to, const VARIANT* from, WORD, VARTYPE type) {
  if (!to || !from) return E_INVALIDARG;
  return com::Guard([&] {
    // Declared out here because `from` may point to it until the end of the conversion.
    com::Variant source;
    if (from->vt & VT_BYREF) {
      const HRESULT result = VariantCopyInd(&source, from);
      if (FAILED(result)) return result;
      from = &source;
    }
    // Covers types that Convert does not handle, such as VT_NULL to VT_NULL; in place, VariantCopy
    // then has nothing to do.
    if (from->vt == type) return VariantCopy(to, from);

    // The result is built apart from `to`, so `to` may be the same VARIANT as `from`, and a failed
    // conversion leaves it unchanged.
    VARIANT converted;
    VariantInit(&converted);
    HRESULT result = Convert(*from, type, &converted);
    if (FAILED(result)) return result;
    // Set only now that the value is in place, since a VARIANT with a type but no valid value must
    // not reach VariantClear.
    converted.vt = type;
    result = VariantClear(to);
    if (FAILED(result)) {
      // `to` could not be cleared and keeps its value, so the converted text or object has to be
      // released here.
      VariantClear(&converted);
      return result;
    }
    *to = converted;
    return S_OK;
  });
}
