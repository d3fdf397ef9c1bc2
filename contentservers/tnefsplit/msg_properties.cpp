/*
 * Reads the properties of one folder of a compound file. The constructor takes the header off the
 * front of the entry stream, so that Next starts at the first entry. ReadPropValue copies a value
 * into a chain buffer, while OpenValue hands out its stream for large ones; both share the list of
 * opened tags, so each such value can be had once per object.
 */
#include "contentservers/tnefsplit/msg_properties.h"

#include "contentservers/tnefsplit/bad_item.h"
#include "platform/com/stream.h"
#include "platform/text/format.h"

namespace tnefsplit {

namespace {

constexpr size_t kTerminator = 8;

// Turns the two codes that a damaged file can cause into a BadItem, which ReadMsgAttachments
// catches to go on with the next attachment.
void CheckOpened(HRESULT result) {
  if (result == STG_E_FILENOTFOUND || result == STG_E_DOCFILECORRUPT) throw BadItem(result);
  com::Check(result);
}

bool HasStream(DWORD type) {
  return type == PT_STRING8 || type == PT_UNICODE || type == PT_CLSID || type == PT_BINARY;
}

// A type that is not listed, such as PT_OBJECT or one with the PT_MULTIPLE flag, is refused.
DWORD SizeInEntry(DWORD type) {
  switch (type) {
    case PT_I2:
    case PT_BOOLEAN:
      return 2;
    case PT_LONG:
    case PT_R4:
      return 4;
    case PT_DOUBLE:
    case PT_CURRENCY:
    case PT_APPTIME:
    case PT_I8:
    case PT_SYSTIME:
      return 8;
  }
  throw BadItem(DISP_E_TYPEMISMATCH);
}

// The bytes are chained to the block of the PropValue, so the returned pointer owns both.
PropValuePtr NewValue(const PropertyEntry& entry, ULONGLONG size) {
  void* memory = nullptr;
  com::Check(AllocateChainBuffer(sizeof(PropValue), &memory));
  PropValuePtr value(new (memory) PropValue{entry.tag, entry.flags, DWORD(size), nullptr});
  com::Check(AllocateChainMore(size + kTerminator, value.get(), &memory));
  std::memset(memory, 0, size + kTerminator);
  value->bytes = static_cast<const char*>(memory);
  return value;
}

}  // namespace

com::Ptr<IStream> OpenStream(IStorage& folder, const std::u16string& name) {
  com::Ptr<IStream> stream;
  CheckOpened(folder.OpenStream(name.c_str(), stream.Out()));
  return stream;
}

com::Ptr<IStorage> OpenFolder(IStorage& folder, const std::u16string& name) {
  com::Ptr<IStorage> inner;
  CheckOpened(folder.OpenStorage(name.c_str(), inner.Out()));
  return inner;
}

// The header is read from entries_, which therefore has to be declared before header_.
MsgProperties::MsgProperties(IStorage& folder, size_t header_size)
    : folder_(folder),
      entries_(OpenStream(folder, u"__properties_version1.0")),
      header_(entries_.ReadBytes(header_size)) {}

std::optional<PropertyEntry> MsgProperties::Next() {
  PropertyEntry entry;
  static_assert(sizeof entry == 16);
  // A rest of fewer than 16 bytes counts as the end, not as damage.
  if (entries_.ReadSome(&entry, sizeof entry) < sizeof entry) return std::nullopt;
  return entry;
}

PropValuePtr MsgProperties::ReadPropValue(const PropertyEntry& entry) {
  const DWORD type = entry.tag & 0xFFFF;
  if (!HasStream(type)) {
    PropValuePtr value = NewValue(entry, SizeInEntry(type));
    std::memcpy(const_cast<char*>(value->bytes), &entry.number, value->size);
    return value;
  }
  const Opened opened = OpenValue(entry);
  PropValuePtr value = NewValue(entry, opened.length);
  Source(opened.stream).Read(const_cast<char*>(value->bytes), value->size);
  return value;
}

// The entry may promise more than there is, and for a text it does.
MsgProperties::Opened MsgProperties::OpenValue(const PropertyEntry& entry) {
  if (entry.size() == 0) throw BadItem(DISP_E_TYPEMISMATCH);
  if (Contains(opened_, entry.tag)) throw BadItem();
  // Noted before the stream is opened, so a tag whose stream is missing is also refused the second
  // time.
  opened_.push_back(entry.tag);
  const com::Ptr<IStream> stream = OpenStream(folder_, text::Format(u"__substg1.0_%08X", entry.tag));
  ULONGLONG size = 0;
  com::Check(com::SizeOf(stream.get(), &size));
  // An entry of 6 for a stream of 5 bytes gives 5, and a stream longer than its entry is cut.
  return {stream, DWORD(std::min<ULONGLONG>(size, entry.size()))};
}

}  // namespace tnefsplit
