// Message files: a compound file with the properties of the message, and a folder for each recipient and attachment.
#include "contentservers/tnefsplit/attachment_record.h"
#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/msg_properties.h"
#include "contentservers/tnefsplit/plugin.h"
#include "contentservers/tnefsplit/recipients.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace tnefsplit {

// What the message's own properties begin with.
struct MsgHeader {
  // The struct is filled with the raw bytes of the file, so the order and width of its fields must
  // stay as they are: 32 bytes in all.
  ULONGLONG reserved;
  DWORD next_recipient;
  DWORD next_attachment;
  DWORD recipients;
  DWORD attachments;
  ULONGLONG reserved_too;
};

namespace {

constexpr size_t kHeaderSize = 8;  // of a recipient's and an attachment's properties
constexpr std::u16string_view kAttachmentFolder = u"__attach_version1.0_#";  // and its number

// In the order of their numbers.
std::vector<std::u16string> AttachmentFolders(IStorage& message) {
  std::vector<std::u16string> names = message.Names();
  // Compares only the beginning and ignores case; a name shorter than the prefix does not match.
  std::erase_if(names, [&](const std::u16string& name) {
    return !text::EqualNoCase(std::u16string_view(name).substr(0, kAttachmentFolder.size()), kAttachmentFolder);
  });
  return names;
}

}  // namespace

// The properties come first because their header holds the counts for the other two steps. A
// BadItem from the properties or the recipients ends the unpacking before any attachment is read.
void CTnefsplit::UnpackMsg(Unpacking& item, IStorage& message) {
  const MsgHeader header = ReadMsgProperties(item, message);
  ReadMsgRecipients(item, message, header.recipients);
  ReadMsgAttachments(item, message, header.attachments);
}

// Goes over the entries once. HTML is added as soon as it is met, RTF is only noted until the code
// page is known, and the plain text waits until it is clear whether has_text was set without it.
MsgHeader CTnefsplit::ReadMsgProperties(Unpacking& item, IStorage& storage) {
  MsgProperties entries(storage, sizeof(MsgHeader));
  Message message(*item.root);
  std::optional<PropertyEntry> text, wide_text;
  // An empty or repeated body raises a BadItem in OpenValue, and nothing in this method catches
  // it.
  const auto add_body = [&](const PropertyEntry& entry, std::u16string_view content_type) {
    const MsgProperties::Opened value = entries.OpenValue(entry);
    Source source(value.stream);
    AddChild(item, source, value.length, {.content_type = content_type});
  };
  while (const std::optional<PropertyEntry> entry = entries.Next()) {
    if (entry->tag == PR_RTF_COMPRESSED) {
      const MsgProperties::Opened value = entries.OpenValue(*entry);
      message.rtf = value.stream;
      message.rtf_extent = {0, value.length};
    } else if (entry->tag == PR_BODY_HTML || entry->tag == PR_HTML) {
      add_body(*entry, u"text/html");
    } else if (entry->tag == PR_BODY) {
      text = entry;
    } else if (entry->tag == WideTag(PR_BODY)) {
      wide_text = entry;
    } else if (Contains(MessageProperties::kTags, entry->tag)) {
      // The view points into a temporary value that lives until the end of this statement; Take
      // copies what it keeps.
      message.properties.Take(entry->tag, entries.ReadPropValue(*entry)->view());
    }
    // Runs after each further entry once the code page is known, and once more behind the loop for
    // messages without one. EmitRtfBodies therefore has to bear repeated calls and a message
    // without RTF.
    if (message.properties.code_page()) EmitRtfBodies(item, message);
  }
  message.properties.WriteSender();
  EmitRtfBodies(item, message);
  // If both plain bodies are there, the 8-bit one is taken. It goes out byte for byte, while the
  // UTF-16 one needs AddWideText.
  if (text && !message.has_text) {
    add_body(*text, u"text/plain");
  } else if (wide_text && !message.has_text) {
    const MsgProperties::Opened value = entries.OpenValue(*wide_text);
    AddWideText(item, Source(value.stream, 0, value.length));
  }
  MsgHeader header;
  entries.header().copy(reinterpret_cast<char*>(&header), sizeof header);
  return header;
}

// Recipients are numbered from 0 without gaps, in hexadecimal: the eleventh is in the folder that
// ends in 0000000A.
void CTnefsplit::ReadMsgRecipients(Unpacking& item, IStorage& message, DWORD count) {
  RecipientLists lists;
  for (DWORD i = 0; i < count; ++i) {
    const com::Ptr<IStorage> folder = OpenFolder(message, text::Format(u"__recip_version1.0_#%08X", i));
    MsgProperties entries(*folder, kHeaderSize);
    RecipientRecord recipient;
    while (const std::optional<PropertyEntry> entry = entries.Next()) {
      // Other properties are not even read, so damage in their values does not matter.
      if (!Contains(RecipientRecord::kTags, entry->tag)) continue;
      recipient.Take(entry->tag, entries.ReadPropValue(*entry)->view());
    }
    lists.AppendRecipient(recipient);
  }
  // Reached only if all folders could be read; a missing one raises a BadItem before, and no
  // recipient is written.
  lists.Write(*item.root);
}

// The file says how many there are; deleted ones leave gaps in the numbers.
void CTnefsplit::ReadMsgAttachments(Unpacking& item, IStorage& message, DWORD count) {
  const std::vector<std::u16string> names = AttachmentFolders(message);
  // Folders beyond the count in the header are left alone.
  for (size_t i = 0; i < std::min<size_t>(count, names.size()); ++i) {
    try {
      ReadMsgAttachment(item, message, names[i]);
    } catch (const BadItem&) {
      SkipAttachment(item, "Invalid/missing attach data.");
    }
  }
  // However many folders are missing, they are reported as one lost attachment.
  if (names.size() >= count) return;
  const auto name_of = [](size_t number) { return text::Format(u"%s%08X", kAttachmentFolder, number); };
  size_t missing = 0;
  while (missing < names.size() && text::EqualNoCase(names[missing], name_of(missing))) ++missing;
  Log(kCsvLogError, "FAILED: lpMsgStg->OpenStorage(%S), hr=%#x", name_of(missing), STG_E_FILENOTFOUND);
  SkipAttachment(item, "Invalid/missing attach data.");
}

void CTnefsplit::ReadMsgAttachment(Unpacking& item, IStorage& message, const std::u16string& name) {
  constexpr DWORD kByValue = 1, kOleObject = 6;
  const com::Ptr<IStorage> folder = OpenFolder(message, name);
  MsgProperties entries(*folder, kHeaderSize);
  AttachmentRecord record;
  DWORD method = 0, length = 0;
  while (const std::optional<PropertyEntry> entry = entries.Next()) {
    if (entry->tag == PR_ATTACH_METHOD) method = DWORD(entry->number);
    // The data is not opened yet, because the method decides whether it is needed and may come in
    // a later entry.
    if (entry->tag == PR_ATTACH_DATA_BIN) length = entry->size();
    if (Contains(AttachmentRecord::kTags, entry->tag)) {
      record.Take(entry->tag, entries.ReadPropValue(*entry)->view());
    }
  }
  // These are passed over without a word, as they are no damage; other methods except by value,
  // such as that of an embedded message, leave a warning in the log.
  if (method == 0 || method == kOleObject) return;
  if (method != kByValue) return Log(kCsvLogWarning, "WARNING: unknown attach data. (skipped)");

  // The name holds the tag PR_ATTACH_DATA_BIN. If the stream is missing, the BadItem makes the
  // caller skip this attachment.
  Source data(OpenStream(*folder, u"__substg1.0_37010102"));
  length = DWORD(std::min<ULONGLONG>(length, data.end()));
  AddChild(item, data, length, {.name = record.name, .content_id = record.content_id, .kind = record.kind});
}

}  // namespace tnefsplit
