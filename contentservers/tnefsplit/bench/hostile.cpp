/*
 * Builds TNEF and message files whose cost can be timed. FalseNumbers makes pairs that differ in
 * four bytes; InTnef and InMsg put these at positions worked out by hand from the layout, so a
 * change in what the writers put out moves them. The other functions let one kind of part grow
 * with the size they are given.
 */
#include "contentservers/tnefsplit/bench/hostile.h"

#include "contentservers/tnefsplit/testing/msg_writer.h"
#include "contentservers/tnefsplit/testing/tnef_writer.h"
#include "outside/packitem/packitem.h"
#include "platform/testing/repeat.h"

using namespace outlook;

namespace {

using testing_support::RepeatUpTo;

// Sixteen short of 2^32, so that adding 16 to it in 32 bits gives 0.
constexpr DWORD kFalse = 0xFFFFFFF0;

std::string InRtf(std::string_view start, std::string_view part, size_t size) {
  Message message;
  message.rtf = std::string(start) + RepeatUpTo(part, size) + "}";
  return WriteTnef(message);
}

// The content of one attribute with a number replaced, and everything around it in order.
FalseNumber InTnef(const char* name, DWORD attribute, const std::string& data, size_t position) {
  const std::string file(1 << 20, 'x');
  const auto write = [&](const std::string& content) {
    TnefWriter writer;
    writer.Add(kRendering, Bytes(0, 14)).Add(kAttachmentData, file).Add(attribute, content);
    return writer.str();
  };
  // The position counts from the start of the content. The number changes before the writer gets
  // the content, so what the writer puts around it fits the false content.
  std::string false_data = data;
  false_data.replace(position, 4, Bytes(kFalse, 4));
  return {name, write(data), write(false_data), PACKITEM_TYPE_TNEF};
}

FalseNumber InMsg(const char* name, const Message& message, size_t position) {
  testing_support::CompoundFolder folder = MsgFolder(message);
  // Must be written before the next line, which changes the same folder.
  const std::string honest = testing_support::WriteCompoundFile(folder);
  folder.streams[kPropertyStream].replace(position, 4, Bytes(kFalse, 4));
  return {name, honest, testing_support::WriteCompoundFile(folder), PACKITEM_TYPE_MSG};
}

}  // namespace

std::vector<FalseNumber> FalseNumbers() {
  // A list starts with its count at 0, then come the tag at 4, the number of values at 8, the
  // length at 12 and the bytes at 16. Compressed RTF begins with its two sizes, hence 16 and 20. A
  // name follows a GUID and a kind, so its length is at 4 + 4 + 16 + 4 = 28.
  const std::string list = PropertyList().Add(0x0037001F, u"Subject").str();
  const std::string numbers = PropertyList().AddRaw(Bytes(0x00171003, 4) + Bytes(1, 4) + Bytes(1, 4)).str();
  const std::string named = PropertyList().AddNamed(0x80000003, u"name", 1).str();
  const std::string rows = Bytes(1, 4) + PropertyList().Add(0x3003001F, u"ann@example.com").str();
  const std::string rtf = CompressRtf("{\\rtf1 Hello}");

  std::vector<FalseNumber> all = {
      InTnef("properties", kMessageProperties, list, 0),
      InTnef("properties of an attachment", kAttachmentProperties, list, 0),
      InTnef("values of a property", kMessageProperties, list, 8),
      InTnef("length of a value", kMessageProperties, list, 12),
      InTnef("numbers of a property", kMessageProperties, numbers, 8),
      InTnef("length of a name", kMessageProperties, named, 28),
      InTnef("recipients", kRecipients, rows, 0),
      InTnef("properties of a recipient", kRecipients, rows, 4),
      InTnef("size of compressed RTF", kMessageProperties, PropertyList().Add(0x10090102, rtf).str(), 16),
      InTnef("size of unpacked RTF", kMessageProperties, PropertyList().Add(0x10090102, rtf).str(), 20),
  };
  const std::string attribute = TnefWriter().Add(kAttachmentData, std::string(1 << 20, 'x')).str();
  // This length lies outside the content, where InTnef does not reach: 6 bytes open the file, 1
  // gives the level and 4 the tag, which makes 11.
  std::string false_attribute = attribute;
  all.push_back(
      {"length of an attribute", attribute, false_attribute.replace(11, 4, Bytes(kFalse, 4)), PACKITEM_TYPE_TNEF});

  Message message;
  message.recipients = {{1, u"Ann", u"ann@example.com"}};
  message.text = "Hello";
  message.attachments = {{.name = u"file", .data = std::string(1 << 20, 'x')}};
  // The stream opens with 32 bytes that hold both counts. The first entry has its size after tag
  // and flags, at 32 + 4 + 4 = 40, so that entry must be a text.
  all.push_back(InMsg("recipients of a message file", message, 16));
  all.push_back(InMsg("attachments of a message file", message, 20));
  all.push_back(InMsg("size of a text in a message file", message, 40));
  return all;
}

std::string TinyAttributes(size_t size) {
  TnefWriter writer;
  // The 6 bytes that open a file may stand there once only, so they are cut off before the
  // attribute is repeated.
  std::string attribute = writer.Add(kBody, "x").str().substr(6);
  return TnefWriter().str() + RepeatUpTo(attribute, size);
}

std::string TinyProperties(size_t size) {
  PropertyList list;
  for (size_t i = 0; i < size / 12; ++i) list.Add(0x00170003, DWORD(1));
  return TnefWriter().Add(kMessageProperties, list.str()).str();
}

std::string TinyRecipients(size_t size) {
  const std::string row = PropertyList().Add(0x3003001E, std::string_view("a")).str();
  const std::string rows = RepeatUpTo(row, size);
  return TnefWriter().Add(kRecipients, Bytes(rows.size() / row.size(), 4) + rows).str();
}

std::string DamagedRtfs(size_t size) {
  std::string damaged = CompressRtf("x");
  // One flipped bit in the packed data no longer fits the checksum in its header.
  damaged.back() ^= 1;
  const std::string property = PropertyList().Add(0x10090102, damaged).str().substr(4);
  const std::string list = RepeatUpTo(property, size);
  const std::string code_page = PropertyList().Add(0x3FDE0003, DWORD(1252)).str().substr(4);
  // Both pieces have lost the count of their own lists, so one count is made for all: the repeated
  // bodies and 1 for the code page.
  return TnefWriter().Add(kMessageProperties, Bytes(list.size() / property.size() + 1, 4) + code_page + list).str();
}

std::string RtfGroups(size_t size) {
  // Each group closes at once, so there are many of them but they never nest deeper than two.
  return InRtf("{\\rtf1 ", "{}", size);
}

std::string RtfFonts(size_t size) {
  std::string fonts = "{\\rtf1{\\fonttbl";
  for (int i = 0; fonts.size() < size; ++i) fonts += "\\f" + std::to_string(i) + "\\fcharset204 A;";
  return InRtf(fonts + "}", "x", 1);
}

std::string RtfFontChanges(size_t size) {
  // Font 1 is in the table and font 2 is not, so the text keeps changing between a known and an
  // unknown font.
  return InRtf("{\\rtf1{\\fonttbl{\\f1\\fcharset204 A;}}", "\\f1 a\\f2 a", size);
}

std::string RepeatedEntries(size_t size) {
  std::string damaged = CompressRtf(std::string(size / 2, 'x'));
  damaged.back() ^= 1;
  testing_support::CompoundFolder folder =
      MsgProperties(MessageHeader(0, 0)).Add(0x3FDE0003, 1252).Add(0x10090102, std::string_view(damaged)).folder();
  std::string& entries = folder.streams[kPropertyStream];
  // The last 16 bytes are the entry of the RTF, which must therefore be added last. Its copies all
  // name the one stream that is stored: for 1 MB, 524288 / 16 = 32768 more entries.
  entries += RepeatUpTo(entries.substr(entries.size() - 16), size / 2);
  return testing_support::WriteCompoundFile(folder);
}
