// Writes a bag's entries in their stream form.
#include "msgobjects/valuebag/bag_format.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"

namespace valuebag {
namespace {

// Collects the many small pieces of a bag. A failure leaves as a _com_error.
class Writer {
 public:
  explicit Writer(IStream* stream) : stream_(stream) {}

  void Bytes(const void* data, size_t size) {
    pending_.append(static_cast<const char*>(data), size);
    // Nothing reaches the stream before 64 KB have gathered or Flush is called, so a smaller bag
    // that fails on the way leaves the stream as it was.
    if (pending_.size() >= kPiece) Flush();
  }
  template <class T>
  void Value(T value) {
    // The width of T is the width in the stream, so callers cast to the type that the format
    // names.
    Bytes(&value, sizeof value);
  }
  void Text(std::u16string_view text) {
    // The length counts the final zero: 6 for "ab" and 2 for an empty text, which keeps that apart
    // from a null one with 0.
    Value(ULONG((text.size() + 1) * sizeof(char16_t)));
    Bytes(text.data(), text.size() * sizeof(char16_t));
    Value(char16_t(0));
  }
  void Text(BSTR text) {
    if (text)
      Text(com::View(text));
    else
      Value(ULONG(0));
  }
  void Flush() {
    com::Check(com::WriteAll(stream_, pending_));
    pending_.clear();
  }

 private:
  static constexpr size_t kPiece = 64 * 1024;

  IStream* stream_;
  std::string pending_;
};

// What is refused here is skipped without an error. VT_NULL passes, and then makes the whole save
// fail in SaveScalar.
bool IsSaved(const VARIANT& value) {
  if (value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) return false;
  return !(value.vt & VT_ARRAY) || IsArrayElement(value.vt & ~VT_ARRAY);
}

void SaveArray(const SAFEARRAY* array, Writer* writer) {
  const UINT dimensions = SafeArrayGetDim(array);
  if (dimensions < 1 || dimensions > kMaxDimensions) throw _com_error(E_UNEXPECTED);
  const ULONG count = com::ElementCount(array);
  writer->Value(VARTYPE(array->vt | VT_ARRAY));
  writer->Value(count);
  writer->Value(ULONG(dimensions));
  for (UINT i = dimensions; i > 0; --i) {  // the structure holds them in reverse
    writer->Value(array->rgsabound[i - 1].cElements);
    writer->Value(array->rgsabound[i - 1].lLbound);
  }
  if (array->vt != VT_BSTR) {
    // Widened before the multiplication, because the product may not fit in 32 bits.
    writer->Bytes(array->pvData, size_t(count) * array->cbElements);
    return;
  }
  const BSTR* texts = static_cast<const BSTR*>(array->pvData);
  for (ULONG i = 0; i < count; ++i) writer->Text(texts[i]);
}

void SaveScalar(const com::Variant& value, Writer* writer) {
  writer->Value(value.vt);
  // A type with neither bytes nor a text of its own is converted to a text but keeps its type
  // number: VT_EMPTY is saved as 0 and an empty text.
  if (const ULONG size = ScalarSize(value.vt))
    writer->Bytes(&value.llVal, size);
  else if (value.vt == VT_BSTR)
    writer->Text(value.bstrVal);
  else
    writer->Text(value.As(VT_BSTR).bstrVal);
}

}  // namespace

bool IsArrayElement(VARTYPE type) {
  switch (type) {
    case VT_I2:
    case VT_I4:
    case VT_R8:
    case VT_CY:
    case VT_DATE:
    case VT_BSTR:
    case VT_I1:
    case VT_UI1:
    case VT_UI2:
    case VT_UI4:
      return true;
    default:
      return false;
  }
}

ULONG ScalarSize(VARTYPE type) {
  switch (type) {
    // A VT_BSTR and the objects below hold an address, which would mean nothing in another
    // process.
    case VT_BSTR:
    case VT_DECIMAL:
    case VT_VARIANT:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return 0;
    default:
      return com::SizeOfType(type);
  }
}

HRESULT SaveEntries(const Entries& entries, IStream* stream) {
  // Sorted anew by code units, and counted before the first entry is written, as the count comes
  // first. The views and pointers lead into `entries`, which must not change meanwhile;
  // CPropertyBag::Save holds its lock for that.
  std::map<std::u16string_view, const com::Variant*> saved;
  for (const auto& [name, value] : entries) {
    if (IsSaved(value)) saved.emplace(name, &value);
  }
  Writer writer(stream);
  writer.Value(ULONG(saved.size()));
  for (const auto& [name, value] : saved) {
    writer.Text(name);
    if (value->vt & VT_ARRAY)
      SaveArray(value->parray, &writer);
    else
      SaveScalar(*value, &writer);
  }
  writer.Flush();
  return S_OK;
}

}  // namespace valuebag
