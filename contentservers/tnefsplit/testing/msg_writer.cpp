/*
 * Builds a message file as a tree of folders and streams, which WriteCompoundFile turns into
 * bytes. MsgProperties gathers the properties of one folder: a table of fixed-size entries, and a
 * separate stream for each text or binary value. MsgFolder does this for the message and hangs one
 * subfolder per recipient and attachment below it. Tests can alter that tree before it is written.
 */
#include "contentservers/tnefsplit/testing/msg_writer.h"

#include "platform/text/format.h"

namespace outlook {
namespace {

using testing_support::CompoundFolder;

constexpr DWORD kReadableAndWritable = 6;

CompoundFolder RecipientFolder(const Recipient& recipient) {
  MsgProperties properties;
  properties.Add(0x0C150003, recipient.type).Add(0x3001001F, recipient.name);
  properties.Add(0x3002001F, recipient.address_type).Add(0x3003001F, recipient.address);
  return properties.folder();
}

CompoundFolder AttachmentFolder(const Attachment& attachment) {
  MsgProperties properties;
  properties.Add(0x37050003, attachment.method).Add(0x37010102, attachment.data);
  if (!attachment.name.empty()) properties.Add(0x3707001F, attachment.name);
  if (!attachment.content_id.empty()) properties.Add(0x3712001F, attachment.content_id);
  return properties.folder();
}

}  // namespace

// For 2 recipients and 1 attachment this gives 8 zero bytes, the numbers 2, 1, 2, 1 and 8 more
// zero bytes, 32 in all. Recipients and attachments use the 8-byte default of MsgProperties
// instead.
std::string MessageHeader(size_t recipients, size_t attachments) {
  return Bytes(0, 8) + Bytes(recipients, 4) + Bytes(attachments, 4) + Bytes(recipients, 4) + Bytes(attachments, 4) +
         Bytes(0, 8);
}

// An entry takes 16 bytes: tag, flags and an 8-byte value.
MsgProperties& MsgProperties::Add(DWORD tag, ULONGLONG number) {
  entries_ += Bytes(tag, 4) + Bytes(kReadableAndWritable, 4) + Bytes(number, 8);
  return *this;
}

// The size of a text counts a terminator that its stream does not hold.
MsgProperties& MsgProperties::Add(DWORD tag, std::u16string_view text) {
  return AddStream(tag, Utf16(text), text.size() * 2 + 2);
}

MsgProperties& MsgProperties::Add(DWORD tag, std::string_view bytes) {
  // A type of 0x1E is text in bytes, whose size counts a terminator too: "abc" has a stream of 3
  // bytes and a size of 4. Binary values keep their plain size.
  return AddStream(tag, std::string(bytes), bytes.size() + ((tag & 0xFFFF) == 0x1E ? 1 : 0));
}

// The entry holds the size where a number would hold its value, and the stream is found by its
// name: tag 0x0037001F leads to "__substg1.0_0037001F". Adding a tag twice replaces the stream but
// leaves two entries.
MsgProperties& MsgProperties::AddStream(DWORD tag, std::string bytes, size_t size) {
  streams_[text::Format("__substg1.0_%08X", tag)] = std::move(bytes);
  return Add(tag, size);
}

CompoundFolder MsgProperties::folder() const {
  CompoundFolder folder{streams_, {}};
  // The table goes into the copy, so more properties can be added and folder() called again.
  folder.streams[kPropertyStream] = entries_;
  return folder;
}

CompoundFolder MsgFolder(const Message& message) {
  MsgProperties properties(MessageHeader(message.recipients.size(), message.attachments.size()));
  if (!message.subject.empty()) properties.Add(0x0037001F, message.subject);
  // The address decides: a sender name without one is not written.
  if (!message.sender_address.empty()) {
    properties.Add(0x0C1A001F, message.sender_name).Add(0x0C1E001F, message.sender_address_type);
    properties.Add(0x0C1F001F, message.sender_address);
  }
  if (message.code_page) properties.Add(0x3FDE0003, message.code_page);
  if (!message.text.empty()) properties.Add(0x1000001E, message.text);
  if (!message.rtf.empty()) properties.Add(0x10090102, CompressRtf(message.rtf));
  if (!message.html.empty()) properties.Add(0x10130102, message.html);

  CompoundFolder folder = properties.folder();
  for (size_t i = 0; i < message.recipients.size(); ++i) {
    // The index is written as eight hex digits from 0 on, so the eleventh recipient ends in
    // 0000000A.
    folder.folders[text::Format("__recip_version1.0_#%08X", i)] = RecipientFolder(message.recipients[i]);
  }
  for (size_t i = 0; i < message.attachments.size(); ++i) {
    folder.folders[text::Format("__attach_version1.0_#%08X", i)] = AttachmentFolder(message.attachments[i]);
  }
  return folder;
}

std::string WriteMsg(const Message& message) {
  return testing_support::WriteCompoundFile(MsgFolder(message));
}

}  // namespace outlook
