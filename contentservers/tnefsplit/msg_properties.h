// The properties in one folder of a message file: a stream with an entry of 16 bytes for each, and a stream for each
// value that does not fit into its entry.
#pragma once

#include "contentservers/tnefsplit/chain_buffer.h"
#include "contentservers/tnefsplit/mapi.h"
#include "contentservers/tnefsplit/source.h"
#include "platform/com/storage/storage.h"

namespace tnefsplit {

struct PropertyEntry {
  DWORD tag;
  DWORD flags;
  ULONGLONG number;  // the value itself, or the size of its stream, which may count a terminator that is not there

  DWORD size() const { return DWORD(number); }
};

struct PropValue {
  DWORD tag;
  DWORD flags;
  DWORD size;
  const char* bytes;  // 8 zeros follow them

  std::string_view view() const { return {bytes, size}; }
};
using PropValuePtr = std::unique_ptr<PropValue, FreeChain>;

class MsgProperties {
 public:
  MsgProperties(IStorage& folder, size_t header_size);

  const std::string& header() const { return header_; }
  std::optional<PropertyEntry> Next();  // nothing behind the last

  // An empty value and a type that is not read are a BadItem with DISP_E_TYPEMISMATCH.
  PropValuePtr ReadPropValue(const PropertyEntry& entry);
  // An entry that names the same value again is a BadItem, too: a file could be full of them.
  struct Opened {
    com::Ptr<IStream> stream;
    DWORD length;
  };
  Opened OpenValue(const PropertyEntry& entry);

 private:
  IStorage& folder_;
  Source entries_;
  const std::string header_;
  std::vector<DWORD> opened_;
};

// These raise a BadItem for what is missing or damaged.
com::Ptr<IStream> OpenStream(IStorage& folder, const std::u16string& name);
com::Ptr<IStorage> OpenFolder(IStorage& folder, const std::u16string& name);

}  // namespace tnefsplit
