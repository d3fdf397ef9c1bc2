// What a mail program finds in converted mails.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mime/encoded_words.h"
#include "msgobjects/tnefconv/testing/mails.h"
#include "msgobjects/tnefconv/testing/read_mail.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

using namespace tnefconv_testing;
using outlook::Message;
using outlook::WriteTnef;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// RTF that carries an HTML body: the htmltag groups hold the tags, and what stands between
// \htmlrtf and \htmlrtf0, here the \b, is meant for RTF readers alone. The bytes CF F0 E8 are
// "При" in code page 1251. The table below expects both forms of it: the plain text, and HTML with
// the letters as &#1055;&#1088;&#1080;.
constexpr char kPackedHtml[] =
    "{\\rtf1\\ansi\\ansicpg1251\\fromhtml1 \\deff0{\\fonttbl{\\f0\\fcharset204 Arial;}}{\\*\\htmltag64 <p>}\\htmlrtf "
    "\\b \\htmlrtf0 \\'cf\\'f0\\'e8{\\*\\htmltag72 </p>}}";

// A message as an attachment: its data is a complete TNEF file again, so calls can be put into
// each other for deeper levels. The text repeats the subject, so that a description shows which
// level a part came from.
outlook::Attachment Inner(const std::u16string& subject, std::vector<outlook::Attachment> attachments) {
  const Message message{.subject = subject, .text = "in " + text::ToUtf8(subject), .attachments = attachments};
  return {.data = WriteTnef(message), .method = outlook::kEmbeddedMessage};
}

class ConversionTest : public testing::Test {
 protected:
  // Makes a new converter for each mail, so a test can change a setting of the installation
  // between two calls and see its effect in the second.
  static std::string ConvertMail(const std::string& mail, TCVMODE mode = TCVMODE_IIS) {
    tnefconv::CTnefconv2 converter;
    EXPECT_EQ(converter.SetMode(mode), S_OK);
    const Converted converted = Convert(converter, mail);
    EXPECT_EQ(converted.result, S_OK);
    return converted.mail;
  }
  static std::string Describe(const Message& message, TCVMODE mode = TCVMODE_IIS) {
    return DescribeMail(ConvertMail(TnefMail(WriteTnef(message)), mode));
  }

  // GoogleTest makes a new fixture for each test, so the installation and the settings made in it
  // start afresh as well.
  const ConverterInstallation installation_;
};

// Runs each message through both modes and compares the structure of the mail that comes out,
// written as nested brackets.
TEST_F(ConversionTest, PartsOfAMail) {
  // The length is given because the text would otherwise end at its first byte, a zero. Line ends
  // and a byte above 0x7F must come through unchanged too.
  const std::string binary("\0\r\n\xFF.\r\n", 7);
  // 200 characters of three bytes each in UTF-8 make 600 bytes, far more than a single encoded
  // word of a header can hold.
  const std::u16string long_name(200, u'\u6587');
  // Differs from the next one in `hidden` alone. With an HTML body that refers to it, it is
  // expected beside that body in "related" in both modes.
  const outlook::Attachment hidden{.name = u"p.png", .data = "png", .content_id = u"p1@x", .hidden = true, .flags = 4};
  const outlook::Attachment visible{
      .name = u"p.png", .data = "png", .content_id = u"p1@x", .hidden = false, .flags = 4};
  // A case without a third value expects the same mail in both modes, since `exchange` starts as a
  // copy of `iis` and must therefore be declared after it. The visible attachment with a content
  // id is the case that differs: "related" in IIS mode, directly in "mixed" in Exchange mode.
  const struct {
    // Text without a code page is expected as UTF-8 where it is valid, as with "€", and else as
    // Windows-1252: 80 E9 gives "€é". The RTF case with code page 28591 also expects the Windows
    // characters, so that 93 and 94 become quotation marks and not control characters.
    Message message;
    std::string iis;
    std::string exchange = iis;
  } kCases[] = {
      {{.text = "Hello\r\n"}, "mixed[plain \"Hello\r\n\"]"},
      {{.code_page = 1251, .text = "\xCF\xF0"}, "mixed[plain \"Пр\"]"},
      {{.text = "€"}, "mixed[plain \"€\"]"},
      {{.text = "\x80\xE9"}, "mixed[plain \"€é\"]"},
      {{.html = "<b>Hello</b>"}, "mixed[html \"<b>Hello</b>\"]"},
      {{.text = "Hello", .html = "<b>Hello</b>"}, "mixed[alternative[plain \"Hello\", html \"<b>Hello</b>\"]]"},
      {{.code_page = 1251, .rtf = kPackedHtml},
       "mixed[alternative[plain \"При\", html \"<p>&#1055;&#1088;&#1080;</p>\"]]"},
      {{.code_page = 28591,
        .rtf = "{\\rtf1{\\fonttbl{\\f0\\fcharset0 A;}}\\f0\\'93\\'e9\\'94 \\'96 \\'80 5, \\u1055?}"},
       "mixed[plain \"“é” – € 5, П\", octet-stream Body.rtf \"{\\rtf1{\\fonttbl{\\f0\\fcharset0 "
       "A;}}\\f0\\'93\\'e9\\'94 \\'96 \\'80 5, \\u1055?}\"]"},
      {{.rtf = "{\\rtf1 {\\b Hello}}"}, "mixed[plain \"Hello\", octet-stream Body.rtf \"{\\rtf1 {\\b Hello}}\"]"},
      {{.html = "<img src=cid:p1@x>", .attachments = {{.name = u"a.doc", .data = "doc"}, hidden}},
       "mixed[related[html \"<img src=cid:p1@x>\", octet-stream p.png <p1@x> \"png\"], octet-stream a.doc \"doc\"]"},
      {{.text = "Hello", .attachments = {visible}},
       "mixed[related[plain \"Hello\", octet-stream p.png <p1@x> \"png\"]]",
       "mixed[plain \"Hello\", octet-stream p.png <p1@x> \"png\"]"},
      {{.attachments = {{.name = u"Grüße.doc", .data = binary},
                        {.name = u"файл 文件 \U0001F600.doc", .data = ""},
                        {.name = long_name, .data = "x"}}},
       "mixed[octet-stream Grüße.doc \"" + binary + "\", octet-stream файл 文件 \U0001F600.doc \"\", octet-stream " +
           text::ToUtf8(long_name) + " \"x\"]"},
      {{.text = "outer", .attachments = {Inner(u"два", {Inner(u"three", {})})}},
       "mixed[plain \"outer\", rfc822 два: mixed[plain \"in два\", rfc822 three: mixed[plain \"in three\"]]]"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Describe(test.message), test.iis);
    EXPECT_EQ(Describe(test.message, TCVMODE_EXCHANGE), test.exchange);
  }
}

TEST_F(ConversionTest, OnlyMailsWithATnefPartNeedIt) {
  // The TNEF part belongs to a mail that is itself attached. The outer mail has none of its own,
  // so the answer is S_FALSE.
  const std::string inside = "Content-Type: message/rfc822\r\n\r\n" + TnefMail("tnef");
  const struct {
    std::string mail;
    HRESULT has_tnef;
  } kCases[] = {
      {TnefMail("tnef"), S_OK},
      {TnefMailBeside("--b\r\n\r\ntext", "tnef"), S_OK},
      {"Content-Type: application/octet-stream; name=WinMail.dat\r\n\r\n", S_OK},
      {"Subject: winmail.dat\r\n\r\napplication/ms-tnef", S_FALSE},
      {inside, S_FALSE},
      {"", S_FALSE},
  };
  tnefconv::CTnefconv converter;
  for (const auto& test : kCases) {
    const com::Ptr<IStream> mail = com::NewMemoryStream(test.mail);
    // Leaves the stream at its end, so HasTnef has to go back to the start by itself.
    mail->Seek(0, STREAM_SEEK_END, nullptr);
    EXPECT_EQ(converter.HasTnef(mail.get()), test.has_tnef) << test.mail;
    // Holds in both directions: a mail without a TNEF part gives E_INVALIDARG, and one with such a
    // part gives some other result, even if its data is no real TNEF.
    EXPECT_EQ(Convert(converter, test.mail).result == E_INVALIDARG, test.has_tnef == S_FALSE) << test.mail;
  }
}

TEST_F(ConversionTest, TheHeaderGoesOn) {
  // The subject of the item must not replace that of the mail, whose header goes on. In messages
  // inside it is the other way round, as they have no other header.
  const std::string mail = ConvertMail(TnefMail(WriteTnef({.subject = u"not used", .text = "Hello"})));
  // The converter's own field comes first and the old ones follow in their order. Their raw values
  // are copied, so the encoded subject is not encoded a second time.
  EXPECT_THAT(mail, StartsWith("X-ORVEL-TNEFCONV: 1.2\r\nReceived: from a by b\r\nSubject: =?utf-8?B?"));
  EXPECT_THAT(mail, HasSubstr("\r\nMIME-Version: 1.0\r\nContent-type: multipart/mixed; boundary="));
  EXPECT_THAT(mail, Not(HasSubstr("ms-tnef")));
  EXPECT_EQ(FieldOf(mail, "Subject"), "Grüße");
}

TEST_F(ConversionTest, MessagesInsideHaveTheirOwnHeader) {
  Message inner{.subject = u"Zürich", .sender_name = u"Ann", .sender_address = u"ann@example.com", .text = "x"};
  // Recipients of kind 1 are expected in the "Receiver" field and those of kind 2 in "CC".
  inner.recipients = {{1, u"Bob", u"bob@example.com"}, {2, u"Boris Борис", u"boris@example.com"}};
  const std::string mail = ConvertMail(
      TnefMail(WriteTnef({.attachments = {{.data = WriteTnef(inner), .method = outlook::kEmbeddedMessage}}})));
  // Starts behind the header of the outer mail, or FieldOf would read that one's fields. If the
  // inner message is missing, the search from npos finds nothing either, and the assertion below
  // stops the test.
  const size_t start = mail.find("Content-type: multipart/mixed", mail.find("message/rfc822"));
  ASSERT_NE(start, mail.npos);
  const std::string embedded = mail.substr(start);
  EXPECT_EQ(FieldOf(embedded, "Subject"), "Zürich");
  EXPECT_EQ(FieldOf(embedded, "From"), "\"Ann\"<SMTP:ann@example.com>");
  EXPECT_EQ(FieldOf(embedded, "Sender"), "\"Ann\"<SMTP:ann@example.com>");
  EXPECT_EQ(FieldOf(embedded, "Receiver"), "\"Bob\"<SMTP:bob@example.com>");
  EXPECT_EQ(FieldOf(embedded, "CC"), "\"Boris Борис\"<SMTP:boris@example.com>");
}

TEST_F(ConversionTest, WhatStandsBesideTheTnefPartIsKept) {
  // Two parts beside the TNEF part: a text without a file name, which is a candidate for the body,
  // and a file, which is kept in each of the cases below.
  constexpr char kText[] = "--b\r\n\r\nbeside\r\n--b\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\nfile";
  const Message only_files{.attachments = {{.name = u"b.doc", .data = "doc"}}};
  EXPECT_EQ(DescribeMail(ConvertMail(TnefMailBeside(kText, WriteTnef(only_files)))),
            "mixed[plain \"beside\", octet-stream b.doc \"doc\", plain a.txt \"file\"]");
  // A text of the item's own wins, and the one beside it is dropped. Otherwise the reader would
  // see two bodies.
  EXPECT_EQ(DescribeMail(ConvertMail(TnefMailBeside(kText, WriteTnef({.text = "inside"})))),
            "mixed[plain \"inside\", plain a.txt \"file\"]");
  EXPECT_EQ(DescribeMail(ConvertMail(TnefMailBeside(kText, WriteTnef({})))),
            "mixed[plain \"beside\", plain a.txt \"file\"]");
  // With nothing on either side the result is still a mail, with one empty text and no multipart
  // around it.
  EXPECT_EQ(DescribeMail(ConvertMail(TnefMail(WriteTnef({})))), "plain \"\"");
}

TEST_F(ConversionTest, NamesCannotChangeTheHeader) {
  const std::string mail = ConvertMail(TnefMail(
      WriteTnef({.attachments = {{.name = u"a\" \\.doc", .data = "x", .content_id = u"id\r\nX-Evil: 1\r\n\r\n"}}})));
  // The name holds a quotation mark and a backslash, which have a meaning inside a quoted value.
  // Encoded as a whole, it shows neither of them.
  EXPECT_THAT(mail, HasSubstr("; filename=\"=?utf-8?B?YSIgXC5kb2M=?=\"\r\n"));
  // The line ends are taken out of the id, so the rest of it stays within this field. With them it
  // would start a field of its own, and the empty line would end the header.
  EXPECT_THAT(mail, HasSubstr("content-id: <idX-Evil: 1>\r\n"));
}

TEST_F(ConversionTest, MissingTextIsMadeOnDemand) {
  const std::string mail = TnefMail(WriteTnef({.code_page = 1251, .html = "<p>\xCF\xF0<p>2"}));
  installation_.Set(u"TCVAutoGenerateText", 1);
  EXPECT_EQ(DescribeMail(ConvertMail(mail)), "mixed[alternative[plain \"Пр\r\n2\r\n\", html \"<p>Пр<p>2\"]]");
  // 3334 opened tags within each other, as the loop stops at 10,002 bytes. Making the text must
  // cope with that depth.
  std::string deep;
  while (deep.size() < 10'000) deep += "<b>";
  EXPECT_EQ(DescribeMail(ConvertMail(TnefMail(WriteTnef({.html = deep + "x"})))),
            "mixed[alternative[plain \"x\r\n\", html \"" + deep + "x\"]]");
  // Wins over the setting above, which is still on: the HTML stays without a plain text, and the
  // packed HTML goes out as RTF under a field that marks it.
  installation_.Set(u"disableTextConverter", 1);
  EXPECT_EQ(DescribeMail(ConvertMail(mail)), "mixed[html \"<p>Пр<p>2\"]");
  EXPECT_THAT(ConvertMail(TnefMail(WriteTnef({.rtf = kPackedHtml}))), HasSubstr("x-orvel-bdy: rtf\r\n"));
}

TEST_F(ConversionTest, TheTnefPartIsFoundByTypeOrName) {
  // The part has no type, and its name is in capitals, so it can be found by a comparison that
  // ignores case.
  constexpr char kByName[] =
      "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n--b\r\n"
      "Content-Disposition: attachment; filename=\"WINMAIL.DAT\"\r\nContent-Transfer-Encoding: base64\r\n\r\n";
  const std::string mail = kByName + mime::Base64EncodeString(WriteTnef({.text = "Hello"})) + "\r\n--b--\r\n";
  EXPECT_EQ(DescribeMail(ConvertMail(mail)), "mixed[plain \"Hello\"]");

  tnefconv::CTnefconv converter;
  // Puts the whole mail one multipart deeper. The TNEF part is then no direct part of the mail and
  // is not looked for there.
  const std::string deeper = "Content-Type: multipart/mixed; boundary=c\r\n\r\n--c\r\n" + mail + "--c--\r\n";
  for (const std::string& other : {deeper, std::string("Subject: x\r\n\r\ntext"), std::string()}) {
    const Converted converted = Convert(converter, other);
    EXPECT_EQ(converted.result, E_INVALIDARG);
    // The search fails before the target is touched.
    EXPECT_EQ(converted.mail, "");
  }
}

TEST_F(ConversionTest, BothHalvesCanBeUsedAlone) {
  tnef2packitem::CTnef2Packitem converter;
  const Message message{.text = "Hello", .attachments = {{.name = u"a.doc", .data = "doc"}}};
  com::Ptr<IPackedFile> root;
  ASSERT_EQ(converter.GetPackitem(com::NewMemoryStream(TnefMail(WriteTnef(message))).get(), root.Out()), S_OK);
  com::Variant value;
  ASSERT_EQ(root->GetProp(PACKITEM_PROP_SUBJECT, value.Out()), S_OK);
  // The TNEF data has no subject here. This one comes from the header of the mail, which
  // GetPackitem puts into the item so that GetMime can write it again.
  EXPECT_EQ(value.Text(), u"Grüße");
  ASSERT_EQ(root->GetProp(PACKITEM_PROP_MESSAGE_ID, value.Out()), S_OK);
  EXPECT_EQ(value.Text(), u"<1@example.com>");

  const com::Ptr<IStream> target = com::NewMemoryStream();
  ASSERT_EQ(converter.GetMime(root.get(), target.get()), S_OK);
  std::string mail;
  ASSERT_EQ(com::ReadAll(target.get(), &mail), S_OK);
  EXPECT_EQ(FieldOf(mail, "Subject"), "Grüße");
  EXPECT_EQ(FieldOf(mail, "Message-ID"), "<1@example.com>");
  EXPECT_EQ(DescribeMail(mail), "mixed[plain \"Hello\", octet-stream a.doc \"doc\"]");

  // `root` still holds the item from above. GetPackitem sets it to null before it reads the mail,
  // so no old item is left after the failure.
  EXPECT_EQ(converter.GetPackitem(com::NewMemoryStream("text").get(), root.Out()), E_INVALIDARG);
  EXPECT_FALSE(root);
}

}  // namespace
