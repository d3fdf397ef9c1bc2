/*
 * Makes a variant of a database value in the type of its column. ToVariant picks the nearest
 * variant for the kind of value and leaves the rest to ConvertTo, which raises when the value has
 * no form in that type. VT_EMPTY stands for a column without a type and keeps what was picked.
 */
#include "platform/ado/value.h"

#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/text/convert.h"

namespace ado {

com::Variant ToVariant(const Value& value, VARTYPE type) {
  com::Variant stored;
  switch (value.kind) {
    case Value::kNull:
    case Value::kLeftOut:
      stored.vt = VT_NULL;
      return stored;
    case Value::kInteger:
      if ((type == VT_I4 || type == VT_EMPTY) && value.integer == LONG(value.integer))
        return com::Variant(LONG(value.integer));
      // Without a column type, an integer beyond 32 bits, such as 4294967296, becomes a double.
      if (type == VT_EMPTY) return com::Variant(double(value.integer));
      stored.vt = VT_I8;
      stored.llVal = value.integer;
      break;
    case Value::kReal:
      stored = com::Variant(value.real);
      break;
    case Value::kText:
      // Text for a column of bytes is taken as it is stored, without decoding it from UTF-8.
      if (type == kBytesType) return com::BytesToVariant(value.View());
      stored = com::Variant(text::FromUtf8(value.View()));
      break;
    case Value::kBytes:
      stored = com::BytesToVariant(value.View());
      break;
  }
  return ConvertTo(type, std::move(stored));
}

com::Variant ConvertTo(VARTYPE type, com::Variant value) {
  // NULL fits every type and stays NULL.
  if (type == VT_EMPTY || value.vt == type || value.vt == VT_NULL) return value;
  const HRESULT result = VariantChangeType(&value, &value, 0, type);
  if (FAILED(result)) throw _com_error(result, u"The value has no form in the type of its column.");
  return value;
}

bool IsReal(VARTYPE type) {
  return type == VT_R4 || type == VT_R8 || type == VT_CY || type == VT_DATE || type == VT_DECIMAL;
}

}  // namespace ado
