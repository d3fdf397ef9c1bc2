// An attachment of a TNEF stream, out of the attributes that belong to it.
#include "contentservers/tnefsplit/attachment_record.h"
#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/plugin.h"
#include "contentservers/tnefsplit/property_list.h"

namespace tnefsplit {

namespace {

// Those that nobody uses still have to be in order.
constexpr auto kAttachmentTags = JoinTags(
    AttachmentRecord::kTags,
    std::array<DWORD, 18>{PR_ATTACH_METHOD, PR_ATTACH_DATA_BIN, PR_ATTACH_DATA_OBJ, PR_ATTACHMENT_HIDDEN,
                          PR_ATTACH_FLAGS, PR_HASATTACH, PR_ATTACH_SIZE, PR_RENDERING_POSITION, PR_ATTACH_MIME_TAG,
                          WideTag(PR_ATTACH_MIME_TAG), PR_ATTACH_EXTENSION, WideTag(PR_ATTACH_EXTENSION),
                          PR_ATTACH_LONG_PATHNAME, WideTag(PR_ATTACH_LONG_PATHNAME), PR_ATTACH_PATHNAME,
                          WideTag(PR_ATTACH_PATHNAME), PR_ATTACH_TRANSPORT_NAME, WideTag(PR_ATTACH_TRANSPORT_NAME)});

// The numbers are those of the attachment method property. Anything else, such as 0 or 2, becomes
// kOther, which Parse_AttachmentValues skips.
ChildKind KindOfMethod(BYTE method) {
  constexpr BYTE kByValue = 1, kEmbeddedMessage = 5, kOle = 6;
  switch (method) {
    case kByValue:
      return ChildKind::kFile;
    case kEmbeddedMessage:
      return ChildKind::kMessage;
    case kOle:
      return ChildKind::kOleObject;
  }
  return ChildKind::kOther;
}

// Gathers what the property list says about one attachment. For the content it notes just position
// and length, so a large attachment is not loaded while the list is walked.
struct TnefAttachment {
  AttachmentRecord record;
  std::optional<bool> hidden;
  std::optional<BYTE> flags;
  Extent binary;
  Extent object;

  void Read(Source& source, const PropertyValue& value) {
    constexpr DWORD kLongest = 2048;
    // Taken before anything is read, while the source still stands at the start of the value.
    const Extent extent{source.position(), value.length};
    if (value.tag == PR_ATTACH_DATA_BIN) {
      binary = extent;
    } else if (value.tag == PR_ATTACH_DATA_OBJ) {
      object = extent;
    } else if (const std::optional<std::string> bytes = ReadValue(source, value, kLongest)) {
      // Worked out for each value read, text too, but used for the three tags below alone.
      const BYTE number = NumberOf<BYTE>(*bytes);
      if (value.tag == PR_ATTACH_METHOD) record.kind = KindOfMethod(number);
      // A value other than 1 gives an explicit false, which differs from a missing property.
      if (value.tag == PR_ATTACHMENT_HIDDEN) hidden = number == 1;
      if (value.tag == PR_ATTACH_FLAGS) flags = number;
      record.Take(value.tag, *bytes);
    }
  }
};

}  // namespace

// Works in three steps: read the properties, choose where the content lies, add the child. The
// extents in the attributes are positions in the same source, so the parts can be visited in any
// order by seeking.
void CTnefsplit::Parse_AttachmentValues(Unpacking& item, Source& source, const CollectedAttachment& attributes) {
  Log(kCsvLogInfo, ">> CTnefsplit::Parse_AttachmentValues()\n");
  TnefAttachment attachment;
  AttachmentRecord& record = attachment.record;
  if (attributes.properties.length > 0) {
    source.Seek(attributes.properties.position);
    // Keeps a wrong count or length from running on into the next attribute. It has to end with
    // this block, because Seek refuses positions behind the window's end and the title or data may
    // lie there.
    const Source::Window window(source, attributes.properties.length);
    const DWORD count = source.ReadLong();
    Log(kCsvLogInfo, "Total Properties = %d\n", count);
    WalkPropertyList(source, count, kAttachmentTags,
                     [&](const PropertyValue& value) { attachment.Read(source, value); });
  }
  if (record.kind == ChildKind::kOther) {
    // Without any bytes nothing was lost, so the attachment is skipped without the note.
    if (attachment.binary.length + attachment.object.length + attributes.data.length > 0)
      NoteLostAttachment(*item.root);
    return SkipAttachment(item, "Unable to identify file attahcment encoding type.");
  }

  Extent data = record.kind == ChildKind::kFile ? attachment.binary : attachment.object;
  // The properties win over the attribute: a file whose binary property has 0 bytes takes the
  // extent of attAttachData, if there is one.
  if (data.length == 0) data = attributes.data;
  // A file may be empty, the others not.
  if (data.position == 0 || (data.length == 0 && record.kind != ChildKind::kFile)) {
    // Position 0 means that no extent was noted, since the stream's own header stands there. A
    // file of length 0 with a real position goes on and gives an empty child.
    return SkipAttachment(item, "Invalid/missing attach data.");
  }
  Log(kCsvLogInfo, "File data from %s, size %d bytes\n",
      data.position == attributes.data.position ? "attAttachData" : "the properties", data.length);
  if (record.kind == ChildKind::kFile) {
    constexpr DWORD kLongestTitle = 279;
    // A title that is empty or longer than 279 bytes is passed over, and the attachment is still
    // unpacked with the name that the properties gave.
    if (attributes.title.length > 0 && attributes.title.length <= kLongestTitle) {
      source.Seek(attributes.title.position);
      record.TakeTitle(TextOf(PR_DISPLAY_NAME, source.ReadBytes(attributes.title.length)));
    }
  } else if (record.name.empty()) {
    // Embedded messages and OLE objects don't use the title attribute; without a name from the
    // properties they get a fixed one.
    record.name = record.kind == ChildKind::kMessage ? u"winmail.dat" : u"noname.ole";
  }

  // Reading the properties or the title has moved the source, and AddChild is given a length but
  // no position.
  source.Seek(data.position);
  const com::Ptr<IPackedFile> child =
      AddChild(item, source, data.length, {.name = record.name, .content_id = record.content_id, .kind = record.kind});
  // Set on the child just when the property was present, so a reader can tell "not hidden" from
  // "not stated". The flags below are treated the same way.
  if (attachment.hidden) {
    com::Check(child->SetProp(PACKITEM_PROP_ATTACHMENT_HIDDEN, com::Variant(*attachment.hidden)));
  }
  if (attachment.flags) SetProperty(*child, PACKITEM_PROP_ATTACHMENT_FLAGS, LONG(*attachment.flags));
  Log(kCsvLogInfo, "<< CTnefsplit::Parse_AttachmentValues() = %#x", S_OK);
}

}  // namespace tnefsplit
