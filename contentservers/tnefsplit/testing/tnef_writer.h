// The parts of a TNEF stream, for tests that need a particular or a damaged one.
#pragma once

#include "contentservers/tnefsplit/testing/message.h"
#include "platform/system/guid.h"

namespace outlook {

// A list of MAPI properties. A tag is the property's id and its type, as in 0x0037001F.
class PropertyList {
 public:
  PropertyList& Add(DWORD tag, std::string_view value);  // text and binary types with their length, others as they are
  PropertyList& Add(DWORD tag, std::u16string_view text);
  PropertyList& Add(DWORD tag, DWORD number) { return Add(tag, std::string_view(Bytes(number, 4))); }
  PropertyList& AddObject(DWORD tag, const IID& kind, std::string_view value);
  PropertyList& AddNamed(DWORD tag, std::u16string_view name, DWORD number);
  PropertyList& AddRaw(std::string_view bytes);  // in place of one property

  bool empty() const { return count_ == 0; }
  std::string str() const { return Bytes(count_, 4) + bytes_; }

 private:
  PropertyList& AddCounted(DWORD tag, std::string_view value);

  DWORD count_ = 0;
  std::string bytes_;
};

enum TnefAttribute : DWORD {
  kSubject = 0x00018004,  // of the message
  kBody = 0x0002800C,
  kMessageProperties = 0x00069003,
  kRecipients = 0x00069004,
  kRendering = 0x00069002,  // of an attachment; its first
  kAttachmentProperties = 0x00069005,
  kAttachmentData = 0x0006800F,
  kAttachmentTitle = 0x00018010,
};

class TnefWriter {
 public:
  TnefWriter();
  TnefWriter& Add(DWORD attribute, std::string_view data);  // its level follows from the attribute
  const std::string& str() const { return bytes_; }

 private:
  std::string bytes_;
};

}  // namespace outlook
