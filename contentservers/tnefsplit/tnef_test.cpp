// TNEF streams through the whole plug-in.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "contentservers/tnefsplit/testing/tnef_writer.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace {

using namespace outlook;
using namespace std::string_literals;
using testing::ElementsAre;

// Sends streams built by the test writers through a freshly made plug-in and checks the properties
// and children that come back. The fixture's helpers wrap a property list as a message or as a
// single attachment, and Summary turns the children into lines, so that one comparison covers
// their order, names and content. Requests with stop_on_corruption see the error status itself; in
// the others damage shows by what is left and by raw_error.
constexpr IID kMessageObject = sys::Guid("{00020307-0000-0000-C000-000000000046}");

// The name of an attachment or the type of a body, and its content.
std::vector<std::string> Summary(const Unpacked& unpacked) {
  std::vector<std::string> lines;
  for (const Child& child : unpacked.children) {
    const std::string name = text::ToUtf8(child.content_type.empty() ? child.name : child.content_type);
    lines.push_back(name + "=" + child.data);
  }
  return lines;
}

class TnefTest : public testing::Test {
 protected:
  Unpacked Unpack(const std::string& tnef, const Request& request = {}) {
    // The qualification is needed because the member of the same name hides the free function.
    return outlook::Unpack(*plugin_, tnef, request);
  }
  Unpacked UnpackProperties(const PropertyList& list) {
    return Unpack(TnefWriter().Add(kMessageProperties, list.str()).str());
  }
  // One attachment with these properties.
  Unpacked UnpackAttachment(const PropertyList& list, std::string_view title = {}, const Request& request = {}) {
    TnefWriter writer;
    // The rendering comes first because it opens the attachment; data or properties in front of it
    // would be dropped. The parser does not look into its 14 zero bytes.
    writer.Add(kRendering, Bytes(0, 14)).Add(kAttachmentData, "data").Add(kAttachmentProperties, list.str());
    if (!title.empty()) writer.Add(kAttachmentTitle, title);
    return Unpack(writer.str(), request);
  }

  // Declared before the plug-in, which is made from it, and so destroyed after the plug-in is
  // released.
  const PluginInstallation installation_;
  const com::Ptr<IUnpackingPlugin2> plugin_ = installation_.NewPlugin();
};

Message WholeMessage() {
  Message message;
  message.subject = u"Grüße aus Łódź";
  message.sender_name = u"Ann";
  message.sender_address = u"ann@example.com";
  // The numbers 1, 2 and 3 end up in To, Cc and Bcc. The third entry has its last field empty and
  // the fifth has no address, which the expected To line reflects.
  message.recipients = {{1, u"Боб", u"bob@example.com"},
                        {2, u"Carl", u"carl@example.com"},
                        {1, u"", u"dora@example.com", u""},
                        {3, u"Eve", u"eve@example.com"},
                        {1, u"Nobody", u""}};
  message.code_page = 1252;
  message.rtf = "{\\rtf1 Hello\\par}";
  message.html = "<p>Hello</p>";
  // The RTF already yields a plain text, so this body must not show up among the children.
  message.text = "not used";
  message.attachments = {
      {.name = u"文件.doc", .data = std::string("a\0b", 3), .content_id = u"p1@x", .hidden = true, .flags = 0x104},
      {.name = u"Empty.MSG", .data = "", .hidden = false}};
  return message;
}

TEST_F(TnefTest, UnpacksAWholeMessage) {
  const Unpacked unpacked = Unpack(WriteTnef(WholeMessage()));
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_NONE) << text::ToUtf8(unpacked.status_text);
  EXPECT_EQ(unpacked.raw_error, std::nullopt);
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_SUBJECT), u"Grüße aus Łódź");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_FROM), u"\"Ann\"<SMTP:ann@example.com>");
  // Dora's entry has no "SMTP:" because its last field is empty, and Nobody is left out for want
  // of an address.
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_TO), u"\"Боб\"<SMTP:bob@example.com>,\"\"<dora@example.com>");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_CC), u"\"Carl\"<SMTP:carl@example.com>");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_BCC), u"\"Eve\"<SMTP:eve@example.com>");
  EXPECT_EQ(unpacked.Number(PACKITEM_PROP_CODE_PAGE), 1252);
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_UNPACKED_BY), u"{6B6335E1-3ADB-430D-9C41-8DFBB9A15C28}");
  // The RTF is followed by the text made from it, then the HTML, then the attachments. The length
  // 14 keeps the zero byte in the expected line: 6 bytes for the two Chinese characters, 5 for
  // ".doc=" and 3 of data.
  EXPECT_THAT(Summary(unpacked), ElementsAre("text/rtf={\\rtf1 Hello\\par}", "text/plain=Hello\r\n",
                                             "text/html=<p>Hello</p>", std::string("文件.doc=a\0b", 14), "Empty.MSG="));

  ASSERT_EQ(unpacked.children.size(), 5u);
  const Child& picture = unpacked.children[3];
  EXPECT_EQ(picture.content_id, u"p1@x");
  EXPECT_EQ(picture.hidden, true);
  // Of the flags 0x104 that were written, just the 4 arrives.
  EXPECT_EQ(picture.flags, 4);
  EXPECT_EQ(picture.kind, 0);
  // The kind follows from the name, in capitals and without any data behind it.
  EXPECT_EQ(unpacked.children[4].kind, PACKITEM_TYPE_MSG);
  EXPECT_EQ(unpacked.children[4].hidden, false);
  EXPECT_EQ(unpacked.children[0].kind, 0);
}

TEST_F(TnefTest, OnlyLargeChildrenHaveFilesWhichGoWithThem) {
  const std::string large(100'000, 'x');
  {
    // One child of 60,000 bytes stays in memory and one of 100,000 goes to a file; the exact limit
    // between them is not pinned down. The inner block ends the life of the children before the
    // folder is checked.
    const Unpacked unpacked = Unpack(WriteTnef(
        {.attachments = {{.name = u"small", .data = std::string(60'000, 'x')}, {.name = u"large", .data = large}}}));
    ASSERT_EQ(unpacked.children.size(), 2u);
    EXPECT_EQ(unpacked.children[0].path, u"");
    // A plain truth test, since EXPECT_EQ would print 100,000 characters on failure.
    EXPECT_TRUE(unpacked.children[1].data == large);

    const std::string path = text::ToUtf8(unpacked.children[1].path);
    EXPECT_EQ(sys::FolderOf(path), installation_.temp_folder());
    EXPECT_THAT(sys::FileNameOf(path), testing::MatchesRegex("tnf[0-9A-F]{6}-.*\\}\\.tmp"));
    EXPECT_EQ(sys::FileNameOf(path).size(), 42u);
    EXPECT_EQ(sys::ReadWholeFile(path), std::nullopt) << "shared with nobody";
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(std::filesystem::status(installation_.temp_folder()).permissions(), std::filesystem::perms(0700));
  }
  // The file has gone together with the child that held it.
  EXPECT_TRUE(std::filesystem::is_empty(installation_.temp_folder()));
}

TEST_F(TnefTest, AnIndependentToolFindsTheSameAttachments) {
  const Message message = WholeMessage();
  const std::filesystem::path folder = installation_.temp_folder();
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // the tool reads it.
  std::ofstream(folder / "winmail.dat", std::ios::binary) << WriteTnef(message);
  std::filesystem::create_directory(folder / "out");
  // Needs the command-line program tnef on the path; without it the command fails and the test
  // ends here.
  ASSERT_EQ(std::system(
                ("tnef -f '" + (folder / "winmail.dat").string() + "' -C '" + (folder / "out").string() + "'").c_str()),
            0);
  for (const Attachment& attachment : message.attachments) {
    EXPECT_EQ(sys::ReadWholeFile(folder / "out" / text::ToUtf8(attachment.name)), attachment.data);
  }
}

TEST_F(TnefTest, EmbeddedMessagesAreUnpackedInTheirTurn) {
  // An embedded message without a name becomes "winmail.dat", one with a name keeps it, and an OLE
  // object without a name becomes "noname.ole".
  Message message;
  message.attachments = {{.data = WriteTnef({.subject = u"Inner", .text = "in it"}), .method = kEmbeddedMessage},
                         {.name = u"Forwarded", .data = "x", .method = kEmbeddedMessage},
                         {.data = "chart", .method = kOleObject}};
  const Unpacked outer = Unpack(WriteTnef(message));
  ASSERT_EQ(outer.children.size(), 3u);
  EXPECT_EQ(outer.children[0].name, u"winmail.dat");
  EXPECT_EQ(outer.children[0].kind, PACKITEM_TYPE_TNEF);
  EXPECT_EQ(outer.children[1].name, u"Forwarded");
  EXPECT_EQ(outer.children[2].name, u"noname.ole");
  EXPECT_EQ(outer.children[2].kind, 0);
  // The outer run does not open the inner message. Its bytes are handed in again as an item of
  // their own, as a caller would do.
  const Unpacked inner = Unpack(outer.children[0].data);
  EXPECT_EQ(inner.Text(PACKITEM_PROP_SUBJECT), u"Inner");
  EXPECT_THAT(Summary(inner), ElementsAre("text/plain=in it"));
}

TEST_F(TnefTest, MessageProperties) {
  // MAPI counts low, normal and high as 0, 1 and 2, while the item has normal as 0 and low as 1,
  // so the first two change places.
  for (const auto& [value, importance] : {std::pair(0, 1), std::pair(1, 0), std::pair(2, 2)}) {
    EXPECT_EQ(UnpackProperties(PropertyList().Add(0x00170003, DWORD(value))).Number(PACKITEM_PROP_IMPORTANCE),
              importance);
  }
  // 2024-02-29 12:00:00.5 in UTC, in hundreds of nanoseconds since 1601.
  const Unpacked dated = UnpackProperties(PropertyList().Add(0x00390040, Bytes(133'536'816'005'000'000, 8)));
  com::Variant date;
  ASSERT_EQ(dated.root->GetProp(PACKITEM_PROP_SUBMIT_TIME, date.Out()), S_OK);
  EXPECT_EQ(date.vt, VT_DATE);
  // Days since 30 December 1899: 45351 is 29 February 2024 and .5 is noon. The half second would
  // add about 0.000006, which this comparison would notice, so it has to be dropped.
  EXPECT_DOUBLE_EQ(date.date, 45351.5);

  PropertyList sender;
  // The name ends at its first zero, so the x behind it is not taken. The address comes before the
  // name here, yet both are joined.
  sender.Add(0x0C1F001E, std::string_view("ann@example.com")).Add(0x0C1A001F, std::u16string_view(u"Ann\0x", 5));
  EXPECT_EQ(UnpackProperties(sender).Text(PACKITEM_PROP_FROM), u"\"Ann\"<ann@example.com>");
  // A name without an address gives no sender at all.
  EXPECT_EQ(UnpackProperties(PropertyList().Add(0x0C1A001F, u"Ann")).Text(PACKITEM_PROP_FROM), u"");
}

TEST_F(TnefTest, SubjectComesFromTheBetterPlace) {
  TnefWriter writer;
  // Of two subject attributes the first one wins, and its text ends at the zero.
  writer.Add(kSubject, std::string_view("first\0x", 7)).Add(kSubject, "second");
  EXPECT_EQ(Unpack(writer.str()).Text(PACKITEM_PROP_SUBJECT), u"first");
  // The property list replaces a subject that an attribute has already set.
  writer.Add(kMessageProperties, PropertyList().Add(0x0037001E, std::string_view("Gr\xFC\xDF")).str());
  EXPECT_EQ(Unpack(writer.str()).Text(PACKITEM_PROP_SUBJECT), u"Grüß");
  // One byte more than the longest that is read: the subject is left out, but this is no error.
  const Unpacked long_one = Unpack(TnefWriter().Add(kSubject, std::string(2050, 'x')).str());
  EXPECT_EQ(long_one.status, PACKITEM_ERROR_NONE);
  EXPECT_EQ(long_one.Text(PACKITEM_PROP_SUBJECT), u"");
}

TEST_F(TnefTest, RtfWaitsForTheCodePage) {
  const std::string cyrillic = CompressRtf("{\\rtf1{\\fonttbl{\\f1\\fcharset204 A;}}\\f1\\'cf}");
  const std::string other = CompressRtf("{\\rtf1 other}");
  PropertyList early, late, none;
  // Code page first: the RTF can go out as soon as it is met. The importance at the end of each
  // list shows that reading the RTF in between does not disturb the walk through the properties.
  early.Add(0x3FDE0003, DWORD(1251)).Add(0x10090102, cyrillic).Add(0x00170003, DWORD(2));
  // The code page comes last, so the second RTF replaces the first while both wait, and nothing of
  // "other" may appear.
  late.Add(0x10090102, other).Add(0x10090102, cyrillic).Add(0x3FDE0003, DWORD(1251)).Add(0x00170003, DWORD(2));
  // Without a code page the RTF goes out at the end of the list. The letter then comes as UTF-8,
  // where the other two lists give the single byte 0xCF of code page 1251.
  none.Add(0x10090102, cyrillic).Add(0x00170003, DWORD(2));
  for (const auto& [list, text] : {std::pair(early, "\xCF"), std::pair(late, "\xCF"), std::pair(none, "П")}) {
    const Unpacked unpacked = UnpackProperties(list);
    ASSERT_EQ(unpacked.children.size(), 2u);
    EXPECT_EQ(unpacked.children[1].data, text);
    EXPECT_EQ(unpacked.Number(PACKITEM_PROP_IMPORTANCE), 2);
  }
}

TEST_F(TnefTest, ListsAreReadStrictly) {
  // Cuts off the leading count of four bytes, so that the bare property can be put behind another
  // one.
  const std::string subject = PropertyList().Add(0x0037001F, u"S").str().substr(4);
  const auto named = [](std::u16string_view name) {
    return PropertyList().AddNamed(0x80000003, name, 1).str().substr(4);
  };
  // Each first property stands in front of a subject. The subject arrives just when the first one
  // was stepped over to the exact byte, padding included: in "two texts", the text of length 1
  // takes four bytes.
  const struct {
    const char* what;
    std::string first;
    LONG status;
  } kCases[] = {
      {"a number", Bytes(0x00170003, 4) + Bytes(1, 4), PACKITEM_ERROR_NONE},
      {"two numbers", Bytes(0x12341003, 4) + Bytes(2, 4) + Bytes(0, 8), PACKITEM_ERROR_NONE},
      {"two texts", Bytes(0x1234101E, 4) + Bytes(2, 4) + Bytes(1, 4) + "a\0\0\0"s + Bytes(0, 4), PACKITEM_ERROR_NONE},
      {"an object", PropertyList().AddObject(0x1234000D, kMessageObject, "12345").str().substr(4), PACKITEM_ERROR_NONE},
      {"an object without its kind", Bytes(0x1234000D, 4) + Bytes(1, 4) + Bytes(15, 4) + Bytes(0, 16),
       PACKITEM_ERROR_CORRUPT},
      {"an unknown type", Bytes(0x12340063, 4) + Bytes(0, 4), PACKITEM_ERROR_CORRUPT},
      {"a named number", named(u"name"), PACKITEM_ERROR_NONE},
      {"a long name", named(std::u16string(512, u'x')), PACKITEM_ERROR_CORRUPT},
      {"an empty text that is used", Bytes(0x0C1A001E, 4) + Bytes(1, 4) + Bytes(0, 4), PACKITEM_ERROR_CORRUPT},
      {"an empty text that is not", Bytes(0x0C1B001E, 4) + Bytes(1, 4) + Bytes(0, 4), PACKITEM_ERROR_NONE},
  };
  for (const auto& test : kCases) {
    // The count of 2 covers the property under test and the subject.
    const std::string list = Bytes(2, 4) + test.first + subject;
    const Unpacked unpacked = Unpack(TnefWriter().Add(kMessageProperties, list).str(), {.stop_on_corruption = true});
    EXPECT_EQ(unpacked.status, test.status) << test.what;
    EXPECT_EQ(unpacked.Text(PACKITEM_PROP_SUBJECT), test.status ? u"" : u"S") << test.what;
  }
  // Four bytes behind the last counted property: the list no longer ends where its attribute does,
  // which ReadList refuses.
  const std::string longer = PropertyList().Add(0x0037001F, u"S").str() + "more";
  EXPECT_EQ(Unpack(TnefWriter().Add(kMessageProperties, longer).str(), {.stop_on_corruption = true}).status,
            PACKITEM_ERROR_CORRUPT);
  EXPECT_EQ(Unpack(TnefWriter().Add(kSubject, "").str(), {.stop_on_corruption = true}).status, PACKITEM_ERROR_CORRUPT);
}

TEST_F(TnefTest, WhatStandsInFrontOfDamageStays) {
  PropertyList list;
  // The RTF is still waiting for a code page and the sender is not yet written when the torn bytes
  // are met, so both depend on the final step being taken after damage as well.
  list.Add(0x10090102, CompressRtf("{\\rtf1 Hello}")).Add(0x0C1F001F, u"ann@example.com").AddRaw("torn");
  const Unpacked unpacked = UnpackProperties(list);
  // Without stop_on_corruption the error is cleared, and the mere presence of this 0 tells of the
  // damage; a success would leave no value.
  EXPECT_EQ(unpacked.raw_error, S_OK);
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_FROM), u"\"\"<ann@example.com>");
  EXPECT_THAT(Summary(unpacked), ElementsAre("text/rtf={\\rtf1 Hello}", "text/plain=Hello"));
}

TEST_F(TnefTest, TheLastAttachmentStaysInFrontOfGarbage) {
  const std::string whole = WriteTnef({.attachments = {{.name = u"a", .data = "one"}, {.name = u"b", .data = "two"}}});
  // A complete rendering attribute whose stored checksum is 0, though its data is "x". It must not
  // open a third attachment.
  const std::string wrong_checksum = "\2" + Bytes(0x00069002, 4) + Bytes(1, 4) + "x" + Bytes(0, 2);
  // The first fails at its level, since "g" is neither 1 nor 2; the second has a valid level and
  // an id but then ends; the third fails at its checksum. Attachment "b" is still open at that
  // point and has to be rescued, while "a" was finished when "b" began.
  for (const std::string& garbage : {"garbage"s, "\2torn"s, wrong_checksum}) {
    const Unpacked unpacked = Unpack(whole + garbage, {.stop_on_corruption = true});
    EXPECT_EQ(unpacked.status, PACKITEM_ERROR_CORRUPT);
    EXPECT_THAT(Summary(unpacked), ElementsAre("a=one", "b=two"));
  }
}

TEST_F(TnefTest, ThePlainBodyStandsInForRtfWithoutText) {
  PropertyList list;
  std::string damaged = CompressRtf("{\\rtf1 Hello}");
  // Byte 12 lies in the checksum within the header of compressed RTF, so the content no longer
  // matches it.
  damaged[12] ^= 1;
  list.Add(0x10090102, damaged);
  // The body stands in front of the properties, so it has to be kept until they turn out to bring
  // no text. The unusable RTF costs neither the status nor the body, even when stopping on
  // corruption.
  const std::string tnef = TnefWriter().Add(kBody, "plain").Add(kMessageProperties, list.str()).str();
  const Unpacked unpacked = Unpack(tnef, {.stop_on_corruption = true});
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_NONE);
  EXPECT_THAT(Summary(unpacked), ElementsAre("text/plain=plain"));
}

// Display name A and W, short name and long name as tags; the title comes last.
TEST_F(TnefTest, AttachmentsTakeTheBestName) {
  constexpr DWORD kDisplay = 0x3001001F, kDisplay8 = 0x3001001E, kShort = 0x3704001F, kLong = 0x3707001F;
  // A long name beats a short one, and that beats a display name; among equals the first stays. A
  // title with an extension beats a display name. It beats a short name just if its own extension
  // is registered and that of the short name is not, and it does not displace a long name.
  const struct {
    std::vector<std::pair<DWORD, const char*>> names;
    const char* title;
    const char16_t* name;
  } kCases[] = {
      {{{kLong, "long.doc"}, {kShort, "LONG~1.DOC"}, {kDisplay, "Display"}}, "", u"long.doc"},
      {{{kDisplay, "Display"}, {kShort, "short.doc"}, {kDisplay8, "Other"}}, "", u"short.doc"},
      {{{kShort, "one.doc"}, {kShort, "two.doc"}}, "", u"one.doc"},
      {{{kDisplay8, "Display"}}, "REPORT", u"Display"},
      {{{kDisplay8, "Display"}}, "REPORT.DOC", u"REPORT.DOC"},
      {{{kShort, "report.odd"}}, "REPORT.DOC", u"REPORT.DOC"},
      {{{kShort, "report.pdf"}}, "REPORT.DOC", u"report.pdf"},
      {{{kShort, "report.odd"}}, "REPORT.STRANGE", u"report.odd"},
      {{{kLong, "report.odd"}}, "REPORT.DOC", u"report.odd"},
      {{}, "REPORT", u""},
  };
  // Registers two extensions, so ".odd" and ".STRANGE" count as unknown in the cases above.
  for (const char16_t* extension : {u".doc", u".pdf"}) sys::RegKey().Create(sys::RegRoot::kClassesRoot, extension);
  for (const auto& test : kCases) {
    PropertyList list;
    for (const auto& [tag, name] : test.names) {
      if (tag == kDisplay8)
        list.Add(tag, std::string_view(name));
      else
        list.Add(tag, text::FromUtf8(name));
    }
    // The row without names still gets a property, the attach method "by value", so its list is
    // not empty.
    if (test.names.empty()) list.Add(0x37050003, DWORD(1));
    const Unpacked unpacked = UnpackAttachment(list, test.title);
    ASSERT_EQ(unpacked.children.size(), 1u);
    EXPECT_EQ(unpacked.children[0].name, test.name);
  }
}

TEST_F(TnefTest, AttachmentsWithoutContentAreSkippedOrEndIt) {
  // Method 2 is an attachment by reference. It is skipped although the stream has a data attribute
  // for it.
  const PropertyList by_reference = PropertyList().Add(0x37050003, DWORD(2));
  EXPECT_THAT(Summary(UnpackAttachment(by_reference)), ElementsAre());
  const Unpacked stopped = UnpackAttachment(by_reference, "", {.stop_on_corruption = true});
  EXPECT_EQ(stopped.status, PACKITEM_ERROR_CORRUPT);
  EXPECT_EQ(stopped.status_text, u"FAILED: Invalid/missing attach data.");

  // Data in front of the first rendering belongs to no attachment, so the one that begins
  // afterwards has no content.
  const std::string missing = TnefWriter().Add(kAttachmentData, "too early").Add(kRendering, Bytes(0, 14)).str();
  EXPECT_EQ(Unpack(missing).status, PACKITEM_ERROR_NONE);
  EXPECT_THAT(Summary(Unpack(missing)), ElementsAre());
  EXPECT_EQ(Unpack(missing, {.stop_on_corruption = true}).status, PACKITEM_ERROR_CORRUPT);

  PropertyList inside;
  // Data within the properties is used in place of the "data" that the attribute brings.
  inside.Add(0x37010102, std::string_view("inside"));
  EXPECT_THAT(Summary(UnpackAttachment(inside)), ElementsAre("=inside"));
}

}  // namespace
