// TNEF streams: a row of attributes, each with a checksum. Those of the message come first; the attributes of an
// attachment follow one that begins it, so an attachment is complete when the next one begins or the stream ends.
#include "contentservers/tnefsplit/bad_item.h"
#include "contentservers/tnefsplit/plugin.h"
#include "contentservers/tnefsplit/property_list.h"
#include "contentservers/tnefsplit/recipients.h"

namespace tnefsplit {

// Walks a TNEF stream attribute by attribute and turns it into properties and children of the
// packed item. HrTNEF2Parse checks the header, then Parse_TNEFAttribs loops: NextSoundAttribute
// reads and checks one head, TakeWhatIsSound passes the attribute to TakeAttribute, and a seek
// leads to the next. The plain body and the parts of the open attachment are just noted as extents
// in Collected and read once it is clear that they are needed or complete. All steps move the same
// Source, so each seeks before it reads data noted earlier. Damage travels upwards as BadItem.
struct Attribute {
  BYTE level;
  DWORD id;
  Extent data;

  ULONGLONG end() const { return data.position + data.length; }  // its checksum follows
};

namespace {

constexpr DWORD kSignature = 0x223E9F78;
constexpr BYTE kOfMessage = 1;
constexpr BYTE kOfAttachment = 2;

enum AttributeId : DWORD {
  attSubject = 0x00018004,
  attBody = 0x0002800C,
  attMAPIProps = 0x00069003,
  attRecipTable = 0x00069004,
  attAttachRenddata = 0x00069002,
  attAttachment = 0x00069005,
  attAttachData = 0x0006800F,
  attAttachTitle = 0x00018010,
};

// An id counts just at its own level: attBody marked as belonging to an attachment is stepped over
// like an unknown id. NextSoundAttribute does not test the checksum of what is refused here.
bool IsUsed(const Attribute& attribute) {
  switch (attribute.id) {
    case attSubject:
    case attBody:
    case attMAPIProps:
    case attRecipTable:
      return attribute.level == kOfMessage;
    case attAttachRenddata:
    case attAttachment:
    case attAttachData:
    case attAttachTitle:
      return attribute.level == kOfAttachment;
  }
  return false;
}

// Nothing, or a line end, with which some programs end the stream, and up to three zeros.
bool IsCleanEnd(std::string_view rest) {
  // Two bytes of line end and three zeros make 5. A fourth zero makes the rest 6 long, and its
  // first byte is then judged as a level and refused.
  if (rest.starts_with("\r\n")) return rest.size() <= 5 && rest.find_first_not_of('\0', 2) == rest.npos;
  return rest.empty() || rest == "\r" || rest == "\n";
}

// Nothing at the end of the stream. The source then stands at the attribute's data.
std::optional<Attribute> Read_attributeInfo(Source& source, bool may_be_cut_off) {
  // One byte more than the longest clean end, so that a longer rest can be told from it.
  char start[6];
  const ULONGLONG position = source.position();
  const std::string_view rest(start, source.ReadSome(start, sizeof start));
  if (IsCleanEnd(rest)) return std::nullopt;
  // The level has been taken from the buffer, so reading goes on at the id. The rest has at least
  // one byte here, since an empty one is a clean end.
  source.Seek(position + 1);
  Attribute attribute{BYTE(rest[0]), 0, {}};
  if (attribute.level != kOfMessage && attribute.level != kOfAttachment) throw BadItem();
  attribute.id = source.ReadLong();
  attribute.data.length = source.ReadLong();
  attribute.data.position = source.position();
  // Data and checksum both have to fit: 20 bytes of data at position 100 need a source that
  // reaches to 122.
  if (attribute.end() + sizeof(WORD) <= source.end()) return attribute;
  if (!may_be_cut_off) throw BadItem();
  // A length of 500 at position 100 in a source that ends at 300 becomes 200. The cast loses
  // nothing, as the result is at most the old length.
  attribute.data.length = DWORD(std::min<ULONGLONG>(attribute.data.length, source.end() - source.position()));
  return attribute;
}

// Whether an attribute of an attachment begins anywhere in the rest, in which no length can be relied upon.
bool HoldsAttachment(Source& source) {
  constexpr size_t kHeadSize = 1 + sizeof(DWORD);
  std::string piece;
  while (source.position() < source.end()) {
    // Keeps the last 4 bytes of the piece before, one less than a head of 5, so that a head lying
    // across two pieces is found. In the first round there is nothing to keep.
    piece.erase(0, piece.size() - std::min(piece.size(), kHeadSize - 1));
    piece += source.ReadBytes(std::min<ULONGLONG>(source.end() - source.position(), 64 * 1024));
    for (const DWORD id : {attAttachRenddata, attAttachment, attAttachData}) {
      std::string head(1, char(kOfAttachment));
      head.append(reinterpret_cast<const char*>(&id), sizeof id);
      if (piece.find(head) != piece.npos) return true;
    }
  }
  return false;
}

// Those that nobody uses still have to be in order.
constexpr auto kMessageTags =
    JoinTags(MessageProperties::kTags,
             std::array<DWORD, 8>{PR_RTF_COMPRESSED, PR_HTML, PR_BODY_HTML, WideTag(PR_BODY_HTML), PR_MESSAGE_CLASS,
                                  WideTag(PR_MESSAGE_CLASS), PR_PRIORITY, PR_TNEF_CORRELATION_KEY});

}  // namespace

void CTnefsplit::HrTNEF2Parse(Unpacking& item, const com::Ptr<IStream>& stream) {
  Log(kCsvLogInfo, ">> CTnefsplit::HrTNEF2Parse(%p,%p,%d,%d,%d)\n", item.root.get(), stream.get(), item.bytes_left,
      item.files_left, item.stop_on_corruption);
  LogResult("<< CTnefsplit::HrTNEF2Parse() = %#x", [&] {
    Source source(stream);
    Log(kCsvLogInfo, "GetPFI stream position: %I64u", source.position());
    // Stands in front of the try block because it sets its own status before it throws.
    ReadTNEFHeader(item, source);
    try {
      LogFailure(kCsvLogError, "FAILED: Parse_TNEFAttribs() = %#x", [&] { Parse_TNEFAttribs(item, source); });
    } catch (const BadItem&) {
      com::Variant status;
      com::Check(item.root->GetProp(PACKITEM_PROP_ERROR, status.Out()));
      // A step that has told more about it keeps its status.
      if (status.Number() == PACKITEM_ERROR_NONE) {
        SetStatus(*item.root, PACKITEM_ERROR_CORRUPT, "FAILED: Corrupted stream data found.");
      }
      throw;
    }
  });
}

void CTnefsplit::ReadTNEFHeader(Unpacking& item, Source& source) {
  DWORD signature = 0;
  // A short read needs no check of its own: the bytes that did not come stay 0, and the signature
  // has no zero byte, so the comparison fails.
  source.ReadSome(&signature, sizeof signature);
  if (signature != kSignature) {
    Log(kCsvLogError, "FAILED: ReadTNEFSignature() = %#x", E_UNEXPECTED);
    SetStatus(*item.root, PACKITEM_ERROR_CORRUPT, "FAILED: ReadTNEFSignature()");
    throw BadItem(E_UNEXPECTED);
  }
  WORD key = 0;
  // The key is just logged, but a stream that ends within it is refused.
  if (source.ReadSome(&key, sizeof key) < sizeof key) {
    Log(kCsvLogError, "FAILED: Corrupted stream header. ReadShort() = %#x", E_FAIL);
    SetStatus(*item.root, PACKITEM_ERROR_CORRUPT, "FAILED: Corrupted stream header.");
    throw BadItem();
  }
  Log(kCsvLogInfo, "Attachment Key = %d\n", key);
}

void CTnefsplit::Parse_TNEFAttribs(Unpacking& item, Source& source) {
  Log(kCsvLogInfo, ">> CTnefsplit::Parse_TNEFAttribs()");
  Collected collected;
  // Start of the attribute being read, which is where the search for lost attachments begins after
  // damage.
  ULONGLONG next = source.position();
  try {
    while (const std::optional<Attribute> attribute = NextSoundAttribute(item, source, collected)) {
      if (IsUsed(*attribute)) TakeWhatIsSound(item, source, *attribute, collected);
      // An absolute seek, because handlers may leave the source anywhere. It steps over the two
      // bytes of the checksum; the minimum matters for an attribute that was cut off and has none.
      source.Seek(next = std::min(attribute->end() + sizeof(WORD), source.end()));
    }
    // No further attribute begins after the last attachment, so it is completed here.
    if (collected.attachment) Parse_AttachmentValues(item, source, *collected.attachment);
  } catch (const BadItem&) {
    source.Seek(next);
    // An attachment still held was not rescued by NextSoundAttribute. Without one, the unread rest
    // decides whether any was lost.
    if (collected.attachment || HoldsAttachment(source)) NoteLostAttachment(*item.root);
    TakeBody(item, source, collected);
    throw;
  }
  TakeBody(item, source, collected);
  Log(kCsvLogInfo, "<< CTnefsplit::Parse_TNEFAttribs() = %#x", S_OK);
}

// Runs after the loop because attBody may come before the properties, and has_text is known once
// those are read. Of several bodies the last one noted is used.
void CTnefsplit::TakeBody(Unpacking& item, Source& source, const Collected& collected) {
  if (collected.body.length == 0 || collected.has_text) return;
  source.Seek(collected.body.position);
  Parse_BodyValue(item, source, collected.body.length);
}

// Damage does not take along an attachment whose content stands whole in front of it.
std::optional<Attribute> CTnefsplit::NextSoundAttribute(Unpacking& item, Source& source, Collected& collected) {
  try {
    const std::optional<Attribute> attribute = LogFailure(kCsvLogError, "FAILED: Read_attributeInfo() = %#x",
                                                          [&] { return Read_attributeInfo(source, item.reads_on); });
    // When reading on, the checksum is not tested, and the data may even be cut off.
    if (!attribute || !IsUsed(*attribute) || item.reads_on) return attribute;
    if (const WORD sum = source.Checksum(attribute->data.length); sum == source.ReadShort()) return attribute;
    Log(kCsvLogError, "FAILED: checksum\n");
    throw BadItem();
  } catch (const BadItem&) {
    // Position 0 means that no data attribute was seen, since the header stands there. Data of
    // length 0 therefore still counts as content, while a title alone does not.
    if (const auto& last = collected.attachment; last && (last->data.position > 0 || last->properties.length > 0)) {
      const DWORD files_left = item.files_left;
      Parse_AttachmentValues(item, source, *last);
      // A drop in files_left is the sign that a child was made. Otherwise the attachment stays in
      // place, and Parse_TNEFAttribs notes it as lost.
      if (item.files_left < files_left) collected.attachment.reset();
    }
    throw;
  }
}

// Each flaw that is passed over counts as ten files, or a mail full of them would take long and fill the log.
void CTnefsplit::TakeWhatIsSound(Unpacking& item, Source& source, const Attribute& attribute, Collected& collected) {
  try {
    TakeAttribute(item, source, attribute, collected);
  } catch (const BadItem&) {
    if (!item.reads_on) throw;
    CheckLimits(item, 0);
    // With 25 files left, three flaws leave 15, 5 and 0; the minimum keeps the unsigned count from
    // wrapping.
    item.files_left -= std::min<DWORD>(item.files_left, 10);
  }
}

// Expects an attribute that IsUsed accepts. Properties, data and title of an attachment are just
// noted, so their order among themselves does not matter, and a repeated one replaces the earlier.
// Those in front of the first attAttachRenddata belong to no attachment and are dropped.
void CTnefsplit::TakeAttribute(Unpacking& item, Source& source, const Attribute& attribute, Collected& collected) {
  const Extent& data = attribute.data;
  std::optional<CollectedAttachment>& attachment = collected.attachment;
  switch (attribute.id) {
    case attSubject:
      source.Seek(data.position);
      return TakeSubject(item, source, data.length);
    case attBody:
      collected.body = data;
      return;
    case attMAPIProps:
      return ReadList(source, attribute, [&] { Parse_MAPIPropValues(item, source, collected); });
    case attRecipTable:
      return ReadList(source, attribute, [&] { Parse_RecipTableValues(item, source); });
    case attAttachRenddata:
      // The new attachment takes its place before the old one is parsed. If that throws and
      // reading goes on, the old one is not parsed twice and the following attributes reach the
      // new one.
      if (const auto last = std::exchange(attachment, CollectedAttachment())) {
        Parse_AttachmentValues(item, source, *last);
      }
      return;
    case attAttachment:
      if (attachment) attachment->properties = data;
      return;
    case attAttachData:
      if (attachment) attachment->data = data;
      return;
    case attAttachTitle:
      if (attachment) attachment->title = data;
      return;
  }
}

// A list has to end where its attribute does.
void CTnefsplit::ReadList(Source& source, const Attribute& attribute, const std::function<void()>& read) {
  source.Seek(attribute.data.position);
  {
    // The inner block ends the window before the code below reads the checksum, which lies behind
    // the attribute's data.
    const Source::Window window(source, attribute.data.length);
    read();
  }
  if (source.position() == attribute.end()) return;
  const WORD found = source.ReadShort();
  source.Seek(attribute.end());
  Log(kCsvLogError, "FAILED: [%d]Unexpected data mismatch (%u/%u)", attribute.id == attRecipTable ? 1 : 2, found,
      source.ReadShort());
  throw BadItem();
}

// The properties of the message may bring a better one later.
void CTnefsplit::TakeSubject(Unpacking& item, Source& source, DWORD length) {
  constexpr DWORD kLongest = 2048;
  com::Variant known;
  // The first subject stays. A length of 2049 is still read, while 2050 is ignored without an
  // error.
  if (item.root->GetProp(PACKITEM_PROP_SUBJECT, known.Out()) == S_OK || length > kLongest + 1) return;
  const std::optional<std::string> subject = ReadValue(source, {PR_SUBJECT, length}, kLongest);
  SetProperty(*item.root, PACKITEM_PROP_SUBJECT, TextOf(PR_SUBJECT, subject.value_or("")));
}

void CTnefsplit::Parse_MAPIPropValues(Unpacking& item, Source& source, Collected& collected) {
  constexpr DWORD kLongest = 10240;
  const DWORD count = source.ReadLong();
  Log(kCsvLogInfo, "Total Properties = %d\n", count);
  Log(kCsvLogInfo, ">> CTnefsplit::Parse_MAPIPropValues(%d)\n", count);
  Message message(*item.root);
  // Needed on both ways out: the sender is written once the whole list was seen, RTF still waiting
  // for a code page is emitted, and TakeBody relies on has_text after damage too.
  const auto finish = [&] {
    message.properties.WriteSender();
    EmitRtfBodies(item, message);
    collected.has_text = message.has_text;
  };
  LogResult("<< CTnefsplit::Parse_MAPIPropValues() = %#x", [&] {
    try {
      WalkPropertyList(source, count, kMessageTags, [&](const PropertyValue& value) {
        if (value.tag == PR_RTF_COMPRESSED) {
          // Just notes where the RTF stands, so a later one replaces it as long as no code page is
          // known.
          message.rtf = source.stream();
          message.rtf_extent = {source.position(), value.length};
        } else if (value.tag == PR_BODY_HTML || value.tag == PR_HTML) {
          AddChild(item, source, value.length, {.content_type = u"text/html"});
        } else if (const std::optional<std::string> bytes = ReadValue(source, value, kLongest)) {
          message.properties.Take(value.tag, *bytes);
        }
        // With a code page known, RTF goes out right after its own property, or after the code
        // page if that came second.
        if (message.properties.code_page()) EmitRtfBodies(item, message);
      });
    } catch (const BadItem&) {
      finish();  // what stands in front of the damage stays
      throw;
    }
    finish();
  });
}

void CTnefsplit::Parse_RecipTableValues(Unpacking& item, Source& source) {
  constexpr DWORD kLongest = 2048;
  const DWORD rows = source.ReadLong();
  Log(kCsvLogInfo, "Row count = %d", rows);
  Log(kCsvLogInfo, ">> CTnefsplit::Parse_RecipTableValues(%d)\n", rows);
  LogResult("<< CTnefsplit::Parse_RecipTableValues() = %d\n", [&] {
    RecipientLists lists;
    for (DWORD row = 0; row < rows; ++row) {
      const DWORD count = source.ReadLong();
      Log(kCsvLogInfo, "Total Properties = %d\n", count);
      RecipientRecord recipient;
      WalkPropertyList(source, count, RecipientRecord::kTags, [&](const PropertyValue& value) {
        if (const auto bytes = ReadValue(source, value, kLongest)) recipient.Take(value.tag, *bytes);
      });
      lists.AppendRecipient(recipient);
    }
    // Reached after all rows were read, so damage in any row leaves the item without recipients
    // from this table.
    lists.Write(*item.root);
  });
}

}  // namespace tnefsplit
