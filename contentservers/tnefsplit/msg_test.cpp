// Message files through the whole plug-in.
#include <gmock/gmock.h>

#include "contentservers/tnefsplit/testing/msg_writer.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "platform/text/convert.h"

namespace {

using namespace outlook;
using testing::ElementsAre;
using testing_support::CompoundFolder;
using testing_support::WriteCompoundFile;

// The installation is declared first because the plug-in is made from it, and so it also goes away
// last.
class MsgTest : public testing::Test {
 protected:
  // Writes the folders as a real compound file and hands that to the plug-in, so the tests cover
  // the storage code, too.
  Unpacked Unpack(const CompoundFolder& file, bool stop_on_corruption = false) {
    return outlook::Unpack(*plugin_, WriteCompoundFile(file),
                           {.kind = PACKITEM_TYPE_MSG, .stop_on_corruption = stop_on_corruption});
  }

  const PluginInstallation installation_;
  const com::Ptr<IUnpackingPlugin2> plugin_ = installation_.NewPlugin();
};

// Joins name and content type into one label. The expected lists show bodies by their type and
// attachments by their name.
std::vector<std::string> Names(const Unpacked& unpacked) {
  std::vector<std::string> names;
  for (const Child& child : unpacked.children) names.push_back(text::ToUtf8(child.name + child.content_type));
  return names;
}

// Fills in nearly everything a message can hold, with text outside Latin-1, and stops on
// corruption so that no loss goes unnoticed.
TEST_F(MsgTest, UnpacksAWholeMessage) {
  Message message;
  message.subject = u"Grüße aus Łódź";
  message.sender_name = u"Ann";
  message.sender_address = u"ann@example.com";
  message.recipients = {{1, u"Боб", u"bob@example.com"}, {2, u"Carl", u"carl@example.com"}, {3, u"Eve", u"eve@x"}};
  message.code_page = 1252;
  message.text = "not used";
  message.html = "<p>Hello</p>";
  message.rtf = "{\\rtf1 Hello}";
  // Longer than the 4096 bytes from which a compound file no longer keeps a stream in its mini
  // stream; the other attachment, of one byte, takes the other way.
  const std::string large(100'000, 'x');
  message.attachments = {{.name = u"文件.doc", .data = large, .content_id = u"p1@x", .hidden = true},
                         {.name = u"b.MSG", .data = "b"}};
  const Unpacked unpacked = Unpack(MsgFolder(message), true);
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_NONE);
  EXPECT_EQ(unpacked.raw_error, std::nullopt);
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_SUBJECT), message.subject);
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_FROM), u"\"Ann\"<SMTP:ann@example.com>");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_TO), u"\"Боб\"<SMTP:bob@example.com>");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_CC), u"\"Carl\"<SMTP:carl@example.com>");
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_BCC), u"\"Eve\"<SMTP:eve@x>");
  // The RTF and the text from it come before the HTML, and the attachments follow because
  // UnpackMsg reads them last.
  ASSERT_THAT(Names(unpacked), ElementsAre("text/rtf", "text/plain", "text/html", "文件.doc", "b.MSG"));
  EXPECT_EQ(unpacked.children[2].data, message.html);
  EXPECT_EQ(unpacked.children[0].data, message.rtf);
  // This text is from the RTF. The plain body of the file, "not used", gives way to it.
  EXPECT_EQ(unpacked.children[1].data, "Hello");
  EXPECT_EQ(unpacked.children[3].data, large);
  EXPECT_EQ(unpacked.children[3].content_id, u"p1@x");
  // The file marks the attachment as hidden, but ReadMsgAttachment does not hand the mark on.
  EXPECT_EQ(unpacked.children[3].hidden, std::nullopt);
  // The data is a single letter, so the kind cannot come from the content.
  EXPECT_EQ(unpacked.children[4].kind, PACKITEM_TYPE_MSG);
}

TEST_F(MsgTest, TakesThePlainBodyWithoutRtf) {
  const Unpacked unpacked = Unpack(MsgFolder({.text = "plain"}));
  ASSERT_THAT(Names(unpacked), ElementsAre("text/plain"));
  EXPECT_EQ(unpacked.children[0].data, "plain");

  // The letter takes two bytes in UTF-16 and in UTF-8, and the last character four in both, as a
  // surrogate pair in the first. Either form has 100,004 bytes.
  std::u16string text(50'000, u'Ł');
  text += u"\U0001F600";
  const Unpacked wide = Unpack(MsgProperties(MessageHeader(0, 0)).Add(0x1000001F, text).folder());
  ASSERT_THAT(Names(wide), ElementsAre("text/plain"));
  // A plain comparison, as EXPECT_EQ would print both long texts on failure.
  EXPECT_TRUE(wide.children[0].data == text::ToUtf8(text));
}

// Attachments that are no files are left out without counting as corruption, even for a caller who
// stops at it.
TEST_F(MsgTest, SkipsOtherThanFiles) {
  const Unpacked unpacked = Unpack(MsgFolder({.attachments = {{.name = u"message", .method = kEmbeddedMessage},
                                                              {.name = u"object", .method = kOleObject},
                                                              {.name = u"file", .data = "x"}}}),
                                   true);
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_NONE);
  EXPECT_THAT(Names(unpacked), ElementsAre("file"));
}

TEST_F(MsgTest, MissingAttachmentsCountAsOneDamagedOne) {
  CompoundFolder file = MsgFolder({.attachments = {{.name = u"0", .data = "x"},
                                                   {.name = u"1", .data = "x"},
                                                   {.name = u"2", .data = "x"},
                                                   {.name = u"3", .data = "x"}}});
  // The header still counts four attachments while three folders are left.
  file.folders.erase("__attach_version1.0_#00000001");
  EXPECT_THAT(Names(Unpack(file)), ElementsAre("0", "2", "3"));
  EXPECT_EQ(Unpack(file, true).status, PACKITEM_ERROR_CORRUPT);

  // A header that counts what is there makes the gap one of a deleted attachment.
  file.streams[kPropertyStream].replace(0, 32, MessageHeader(0, 3));
  EXPECT_EQ(Unpack(file, true).status, PACKITEM_ERROR_NONE);
  EXPECT_THAT(Names(Unpack(file, true)), ElementsAre("0", "2", "3"));

  // The folder stays but its data is gone, so this attachment alone is lost and its neighbours are
  // still unpacked.
  file.folders["__attach_version1.0_#00000002"].streams.erase("__substg1.0_37010102");
  EXPECT_THAT(Names(Unpack(file)), ElementsAre("0", "3"));
  EXPECT_EQ(Unpack(file, true).status_text, u"FAILED: Invalid/missing attach data.");
}

TEST_F(MsgTest, FailsWithoutARecipientOrWithAnEmptyBody) {
  CompoundFolder file = MsgFolder({.recipients = {{1, u"Ann", u"ann@x"}, {1, u"Bob", u"bob@x"}}, .text = "x"});
  file.folders.erase("__recip_version1.0_#00000001");
  const Unpacked unpacked = Unpack(file);
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_FAILED);
  // Ann was read, but the lists are written only after the last recipient, and the second one is
  // missing.
  EXPECT_EQ(unpacked.Text(PACKITEM_PROP_TO), u"");

  // An HTML entry of size 0 is refused before its stream is looked for.
  file = MsgProperties(MessageHeader(0, 0)).Add(0x10130102, 0ULL).folder();
  EXPECT_EQ(Unpack(file).status, PACKITEM_ERROR_FAILED);
  // One byte less than the 32 of the header.
  file.streams[kPropertyStream].resize(31);
  EXPECT_EQ(Unpack(file).status, PACKITEM_ERROR_FAILED);
}

}  // namespace
