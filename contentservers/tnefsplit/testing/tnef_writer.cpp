/*
 * Serialises a message as a TNEF stream: a short header, then a flat row of attributes, each with
 * a level, a length and a checksum. PropertyList builds the lists of MAPI properties that some
 * attributes hold as their data, and TnefWriter wraps finished data as an attribute. WriteTnef
 * puts the message's attributes first and then those of each attachment in turn. The number and
 * text helpers here also serve the other writers.
 */
#include "contentservers/tnefsplit/testing/tnef_writer.h"

#include "platform/text/convert.h"

namespace outlook {
namespace {

constexpr IID kMessageObject = sys::Guid("{00020307-0000-0000-C000-000000000046}");

// The first three fields are numbers with the low byte first, the last eight bytes stay in order:
// 00020307 becomes 07 03 02 00.
std::string GuidBytes(const GUID& guid) {
  std::string bytes = Bytes(guid.data1, 4) + Bytes(guid.data2, 2) + Bytes(guid.data3, 2);
  for (const BYTE byte : guid.data4) bytes += char(byte);
  return bytes;
}

// Fills up with zeros to a multiple of 4: 5 bytes become 8, while 8 and 0 stay as they are.
std::string Padded(std::string bytes) {
  bytes.resize((bytes.size() + 3) / 4 * 4);
  return bytes;
}

// Tells the level that TnefWriter::Add writes: 1 for these, 2 for any other attribute, unknown
// ones included.
bool IsOfMessage(DWORD attribute) {
  return attribute == kSubject || attribute == kBody || attribute == kMessageProperties || attribute == kRecipients;
}

std::string Checksum(std::string_view data) {
  WORD sum = 0;
  for (const char c : data) sum = WORD(sum + BYTE(c));
  return Bytes(sum, 2);
}

}  // namespace

// Bytes(0x1234, 4) gives 34 12 00 00. Digits that don't fit into the size are dropped.
std::string Bytes(ULONGLONG number, size_t size) {
  std::string bytes;
  for (; size > 0; --size, number >>= 8) bytes += char(number & 0xFF);
  return bytes;
}

std::string Utf16(std::u16string_view text) {
  std::string bytes;
  for (const char16_t c : text) bytes += Bytes(c, 2);
  return bytes;
}

// No terminator is added to text given as bytes, unlike in the overload for UTF-16, so a caller
// who wants one has to pass it.
PropertyList& PropertyList::Add(DWORD tag, std::string_view value) {
  const DWORD type = tag & 0xFFFF;
  if (type == 0x1E || type == 0x1F || type == 0x102) return AddCounted(tag, value);
  return AddRaw(Padded(Bytes(tag, 4) + std::string(value)));
}

PropertyList& PropertyList::Add(DWORD tag, std::u16string_view text) {
  return AddCounted(tag, Utf16(text) + Bytes(0, 2));
}

// The 1 is the number of values. The length leaves out the padding: "Hi" in UTF-16 with its
// terminator is stored as length 6 and fills 8 bytes.
PropertyList& PropertyList::AddCounted(DWORD tag, std::string_view value) {
  return AddRaw(Bytes(tag, 4) + Bytes(1, 4) + Bytes(value.size(), 4) + Padded(std::string(value)));
}

// The interface id is part of the value, so the stored length is 16 more than that of the content.
PropertyList& PropertyList::AddObject(DWORD tag, const IID& kind, std::string_view value) {
  return AddCounted(tag, GuidBytes(kind) + std::string(value));
}

// The name stands between the tag and the value, with its own length and padding. The 1 before it
// says that the property is identified by a name and not by a number.
PropertyList& PropertyList::AddNamed(DWORD tag, std::u16string_view name, DWORD number) {
  const std::string name_bytes = Utf16(name) + Bytes(0, 2);
  return AddRaw(Bytes(tag, 4) + GuidBytes(kMessageObject) + Bytes(1, 4) + Bytes(name_bytes.size(), 4) +
                Padded(name_bytes) + Bytes(number, 4));
}

PropertyList& PropertyList::AddRaw(std::string_view bytes) {
  // Counts one property per call whatever the bytes are, which lets a test put a damaged property
  // into a list with a fitting count.
  ++count_;
  bytes_ += bytes;
  return *this;
}

TnefWriter::TnefWriter() : bytes_(Bytes(0x223E9F78, 4) + Bytes(1, 2)) {}

// Adds 11 bytes around the data: level 1, attribute 4, length 4 and checksum 2. The checksum
// covers the data alone.
TnefWriter& TnefWriter::Add(DWORD attribute, std::string_view data) {
  bytes_ += Bytes(IsOfMessage(attribute) ? 1 : 2, 1) + Bytes(attribute, 4) + Bytes(data.size(), 4);
  bytes_ += data;
  bytes_ += Checksum(data);
  return *this;
}

std::string WriteTnef(const Message& message) {
  TnefWriter writer;
  if (!message.subject.empty()) writer.Add(kSubject, text::ToAnsi(message.subject) + '\0');

  if (!message.recipients.empty()) {
    // A row count comes first, then each recipient as a property list with a count of its own.
    std::string rows = Bytes(message.recipients.size(), 4);
    for (const Recipient& recipient : message.recipients) {
      PropertyList row;
      row.Add(0x0C150003, recipient.type).Add(0x3001001F, recipient.name).Add(0x3002001F, recipient.address_type);
      rows += row.Add(0x3003001F, recipient.address).str();
    }
    writer.Add(kRecipients, rows);
  }
  if (!message.text.empty()) writer.Add(kBody, message.text);

  PropertyList properties;
  if (!message.subject.empty()) properties.Add(0x0037001F, message.subject);
  if (!message.sender_address.empty()) {
    properties.Add(0x0C1A001F, message.sender_name).Add(0x0C1E001F, message.sender_address_type);
    properties.Add(0x0C1F001F, message.sender_address);
  }
  if (message.code_page) properties.Add(0x3FDE0003, message.code_page);
  if (!message.rtf.empty()) properties.Add(0x10090102, CompressRtf(message.rtf));
  if (!message.html.empty()) properties.Add(0x10130102, message.html);
  if (!properties.empty()) writer.Add(kMessageProperties, properties.str());

  for (const Attachment& attachment : message.attachments) {
    const bool is_file = attachment.method == kByValue;
    // Has to come before the attachment's other attributes, since it marks where a new attachment
    // begins.
    writer.Add(kRendering, Bytes(1, 2) + Bytes(0, 12));
    if (!attachment.name.empty()) writer.Add(kAttachmentTitle, text::ToAnsi(attachment.name) + '\0');
    // A file's content is an attribute of its own. For the other methods it goes into the property
    // list below, behind an interface id.
    if (is_file) writer.Add(kAttachmentData, attachment.data);
    PropertyList list;
    list.Add(0x37050003, DWORD(attachment.method));
    if (!attachment.name.empty()) list.Add(0x3707001F, attachment.name);
    if (!attachment.content_id.empty()) list.Add(0x3712001F, attachment.content_id);
    if (attachment.hidden) list.Add(0x7FFE000B, DWORD(*attachment.hidden));
    if (attachment.flags) list.Add(0x37140003, *attachment.flags);
    if (!is_file) list.AddObject(0x3701000D, kMessageObject, attachment.data);
    writer.Add(kAttachmentProperties, list.str());
  }
  return writer.str();
}

}  // namespace outlook
