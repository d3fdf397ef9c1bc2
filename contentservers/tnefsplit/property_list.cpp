/*
 * Walks a list of MAPI properties and hands the values with wanted tags to a callback, which can
 * fetch their bytes with ReadValue. The end of each value is worked out and checked against the
 * source before the callback runs, and the walk then seeks there, so it stays in step however much
 * the callback reads. A type of unknown size or a value that reaches past the source ends the walk
 * with a BadItem.
 */
#include "contentservers/tnefsplit/property_list.h"

#include "contentservers/tnefsplit/bad_item.h"

namespace tnefsplit {

namespace {

constexpr DWORD kInterfaceIdSize = 16;

// Rounds up to a multiple of 4: 5 becomes 8, and 8 stays. In 64 bits a length of 0xFFFFFFFF
// becomes 0x100000000; in 32 it would wrap to 0 and pass the checks on the end.
constexpr ULONGLONG Padded(ULONGLONG size) {
  return (size + 3) / 4 * 4;
}

// Values of these types come with a count, even a single one, and each has its own length in
// front.
bool IsCounted(DWORD type) {
  return type == PT_STRING8 || type == PT_UNICODE || type == PT_BINARY || type == PT_OBJECT;
}

DWORD FixedValueSize(DWORD type) {
  switch (type) {
    case PT_UNSPECIFIED:
    case PT_NULL:
      return 0;
    case PT_I2:
    case PT_BOOLEAN:
      return 2;
    case PT_LONG:
    case PT_R4:
    case PT_ERROR:
      return 4;
    case PT_DOUBLE:
    case PT_CURRENCY:
    case PT_APPTIME:
    case PT_I8:
    case PT_SYSTIME:
      return 8;
    case PT_CLSID:
      return 16;
  }
  // Without a size the start of the next property can't be found, so the walk can't go on.
  throw BadItem();
}

void Skip(Source& source, ULONGLONG size) {
  source.Seek(source.position() + size);
}

// A set of names, and the number or the name in it.
void SkipPropertyName(Source& source) {
  constexpr DWORD kNumber = 0, kName = 1, kLongestName = 1024;
  Skip(source, sizeof(GUID));
  const DWORD kind = source.ReadLong();
  if (kind == kNumber) return Skip(source, sizeof(DWORD));
  const DWORD length = source.ReadLong();
  if (kind != kName || length == 0 || length > kLongestName) throw BadItem();
  Skip(source, Padded(length));
}

// For an object the caller must have made sure that the length covers the interface id, or the
// subtraction would wrap.
void HandleValue(Source& source, PropertyValue value, const PropertyCallback& callback) {
  if ((value.tag & 0xFFFF) == PT_OBJECT) {
    Skip(source, kInterfaceIdSize);
    value.length -= kInterfaceIdSize;
  }
  callback(value);
}

}  // namespace

void WalkPropertyList(Source& source, DWORD count, std::span<const DWORD> tags, const PropertyCallback& callback) {
  for (; count > 0; --count) {
    const DWORD tag = source.ReadLong();
    const DWORD type = tag & 0xFFFF & ~PT_MULTIPLE;
    // The upper half of a tag is its id, and ids from 0x8000 to 0xFFFE belong to named properties.
    const bool is_named = tag >= 0x80000000 && tag <= 0xFFFEFFFF;
    if (is_named) SkipPropertyName(source);
    const bool is_listed = !is_named && Contains(tags, tag);
    const DWORD values = IsCounted(type) || (tag & PT_MULTIPLE) ? source.ReadLong() : 1;

    if (!IsCounted(type)) {
      const DWORD size = FixedValueSize(type);
      // Each value is padded on its own: three of 2 bytes take 12. The product is made in 64 bits,
      // so a huge count can't wrap.
      const ULONGLONG end = source.position() + values * Padded(size);
      if (end > source.end()) throw BadItem();
      if (is_listed) HandleValue(source, {tag, size}, callback);
      source.Seek(end);
      continue;
    }
    for (DWORD i = 0; i < values; ++i) {
      const DWORD length = source.ReadLong();
      const ULONGLONG end = source.position() + Padded(length);
      if (end > source.end() || (type == PT_OBJECT && length < kInterfaceIdSize)) throw BadItem();
      if (is_listed && i == 0) HandleValue(source, {tag, length}, callback);  // those listed have a single value
      source.Seek(end);
    }
  }
}

std::optional<std::string> ReadValue(Source& source, const PropertyValue& value, DWORD longest) {
  if (value.length == 0) throw BadItem(E_INVALIDARG);
  // The bytes stay unread; the walk seeks past them.
  if (value.length > longest) return std::nullopt;
  return source.ReadBytes(value.length);
}

}  // namespace tnefsplit
