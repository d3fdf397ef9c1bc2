// The stream may be damaged, or somebody's invention: a length in it says nothing until as many bytes have arrived.
#include "msgobjects/valuebag/bag_format.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"

namespace valuebag {
namespace {

// A failure leaves as a _com_error; a stream that ends early is E_FAIL.
class Reader {
 public:
  explicit Reader(IStream* stream) : stream_(stream) {}

  template <class T>
  T Value() {
    // Filled with the raw bytes of the stream, so the layout of T must be that of the format.
    // SAFEARRAYBOUND fits: the count first, then the lower bound.
    T value;
    com::Check(com::ReadExactly(stream_, &value, sizeof value));
    return value;
  }
  template <class Text>
  Text Units(ULONGLONG count) {
    Text units;
    // The memory grows by one piece at a time, after the piece before it has been read. A text
    // that claims 0xFFFFFFFE bytes costs 64K units and then ends with E_FAIL when the stream is
    // short.
    while (units.size() < count) {
      const size_t before = units.size();
      units.resize(before + size_t(std::min<ULONGLONG>(count - before, kPiece)));
      com::Check(com::ReadExactly(stream_, &units[before], ULONG((units.size() - before) * sizeof units[0])));
    }
    return units;
  }
  // Nothing for a null text.
  std::optional<std::u16string> Text() {
    const ULONG bytes = Value<ULONG>();
    if (bytes == 0) return std::nullopt;
    if (bytes % sizeof(char16_t) != 0) throw _com_error(E_FAIL);
    std::u16string text = Units<std::u16string>(bytes / sizeof(char16_t));
    // There is at least one unit here, as length 0 has returned and an odd length has thrown.
    // Zeros inside the text stay.
    if (text.back() == 0) text.pop_back();
    return text;
  }

 private:
  static constexpr ULONGLONG kPiece = 64 * 1024;

  IStream* stream_;
};

BSTR ToBstr(const std::optional<std::u16string>& text) {
  return text ? com::NewBstr(*text) : nullptr;
}

std::vector<SAFEARRAYBOUND> LoadBounds(Reader* reader) {
  const ULONG count = reader->Value<ULONG>();
  const ULONG dimensions = reader->Value<ULONG>();
  if (dimensions > kMaxDimensions) throw _com_error(E_UNEXPECTED);
  std::vector<SAFEARRAYBOUND> bounds;
  ULONGLONG product = 1;
  for (ULONG i = 0; i < dimensions; ++i) {
    bounds.push_back(reader->Value<SAFEARRAYBOUND>());
    // Without the overflow check, bounds of 2^31, 2^31 and 4 would wrap to 0 and agree with a
    // count of 0.
    if (__builtin_mul_overflow(product, bounds.back().cElements, &product)) throw _com_error(E_FAIL);
  }
  // With no dimensions the product is 1, so a count of 1 passes here; SafeArrayCreate then makes
  // no array, and MakeArray throws.
  if (product != count) throw _com_error(E_FAIL);
  return bounds;
}

// Made when its content has arrived.
com::Variant MakeArray(VARTYPE type, const std::vector<SAFEARRAYBOUND>& bounds) {
  com::Variant value;
  value.parray = SafeArrayCreate(type, UINT(bounds.size()), bounds.data());
  if (!value.parray) throw _com_error(E_FAIL);
  value.vt = VT_ARRAY | type;
  return value;
}

com::Variant LoadArray(VARTYPE type, Reader* reader) {
  const std::vector<SAFEARRAYBOUND> bounds = LoadBounds(reader);
  ULONGLONG count = 1;
  // This cannot overflow: LoadBounds has found the same product equal to a 32-bit count.
  for (const SAFEARRAYBOUND& bound : bounds) count *= bound.cElements;

  if (type != VT_BSTR) {
    const std::string bytes = reader->Units<std::string>(count * com::SizeOfType(type));
    com::Variant value = MakeArray(type, bounds);
    std::copy(bytes.begin(), bytes.end(), static_cast<char*>(value.parray->pvData));
    return value;
  }
  // Each text takes at least the four bytes of its length from the stream, so a false count ends
  // with the stream. The texts have owners until the array exists, and a failure midway frees
  // them.
  std::vector<com::Bstr> texts;
  while (texts.size() < count) *texts.emplace_back().Out() = ToBstr(reader->Text());
  com::Variant value = MakeArray(type, bounds);
  BSTR* elements = static_cast<BSTR*>(value.parray->pvData);
  for (com::Bstr& text : texts) *elements++ = text.Detach();
  return value;
}

com::Variant LoadValue(Reader* reader) {
  const VARTYPE type = reader->Value<VARTYPE>();
  if ((type & VT_ARRAY) && IsArrayElement(type & ~VT_ARRAY)) return LoadArray(type & ~VT_ARRAY, reader);

  com::Variant value;
  if (type == VT_BSTR) {
    value.bstrVal = ToBstr(reader->Text());
  } else if (const ULONG size = ScalarSize(type)) {
    const std::string bytes = reader->Units<std::string>(size);
    std::memcpy(&value.llVal, bytes.data(), size);
  } else {
    throw _com_error(DISP_E_TYPEMISMATCH);
  }
  // Set last: if the reading throws, the VARIANT is still empty and has nothing to release.
  value.vt = type;
  return value;
}

}  // namespace

HRESULT LoadEntries(IStream* stream, Entries* entries) {
  Reader reader(stream);
  for (ULONG left = reader.Value<ULONG>(); left > 0; --left) {
    const std::u16string name = reader.Text().value_or(u"");
    // Read in full before the map is touched, so a failure leaves no half entry. It leaves as an
    // exception, which com::Guard in CPropertyBag::Load turns into a result code.
    com::Variant value = LoadValue(&reader);
    (*entries)[name.c_str()] = std::move(value);  // up to its first zero
  }
  return S_OK;
}

}  // namespace valuebag
