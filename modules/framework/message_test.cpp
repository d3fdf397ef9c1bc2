// What a module sees of a mail and of its envelope.
#include <gmock/gmock.h>

#include "modules/framework/body_text.h"
#include "modules/framework/exception.h"
#include "modules/framework/message_wrapper.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/mail_parts.h"
#include "mta/properties.h"
#include "mta/worksheet.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using text::Address;

// Every test gets a fresh property bag with a worksheet in it. Envelope tests write properties to
// the bag, mail tests hand raw text to Take, and both read the results from message_.
class MessageTest : public testing::Test {
 protected:
  MessageTest() {
    com::Check(InitW(nullptr, &mime_context_));
    com::Check(CreatePropertyHolder(bag_.Out()));
    com::Variant sheet(sheet_.get());
    com::Check(bag_->Write(ORVEL_MTA_Worksheet, &sheet));
    message_.SetPropertyBag(bag_.get());
  }
  ~MessageTest() override { Uninit(mime_context_); }

  void Take(std::string_view mail) {
    com::Ptr<IMimeMessage> message;
    com::Check(CreateMimeMessage(mime_context_, message.Out()));
    com::Check(message->Load(com::NewMemoryStream(mail).get()));
    message_.SetMimeMessage(message.get());
  }

  // Fills a BSTR array with the first index running fastest: with bounds of 3 and 2, text 3 lands
  // at {0, 1} and text 5 at {2, 1}. Places count from 0, so the lower bounds must be 0.
  void SetTexts(const char16_t* name, std::vector<SAFEARRAYBOUND> bounds, std::vector<std::u16string_view> texts) {
    com::Variant array;
    array.parray = SafeArrayCreate(VT_BSTR, UINT(bounds.size()), bounds.data());
    array.vt = VT_ARRAY | VT_BSTR;
    for (LONG i = 0; i < LONG(texts.size()); ++i) {
      const LONG rows = LONG(bounds[0].cElements);
      const LONG place[] = {i % rows, i / rows};
      com::Check(SafeArrayPutElement(array.parray, place, com::Bstr(texts[size_t(i)]).get()));
    }
    com::Check(bag_->Write(name, &array));
  }

  DWORD mime_context_ = 0;
  com::Ptr<IPropertyBag> bag_;
  const com::Ptr<Worksheet> sheet_ = com::Make<Worksheet>();
  framework::CMessageWrapper message_;
};

TEST_F(MessageTest, HasAnEnvelope) {
  SetTexts(ORVEL_MTASMTP_SenderEmailAddress, {{2, 0}}, {u"1", u"Ann <ann@x>"});
  // The second column holds the addresses. Row 1, with "0" and "no body", must keep its place as
  // an empty Address, so that positions still match the envelope.
  SetTexts(ORVEL_MTASMTP_RecipientList, {{3, 0}, {2, 0}}, {u"1", u"0", u"1", u"<bob@x>", u"no body", u"çy@x"});
  com::Variant domain(u"mx.example.com");
  bag_->Write(ORVEL_MTAMSGPROPS_HELO_DOMAIN, &domain);
  EXPECT_EQ(*message_.SmtpSender(), Address(u"ann@x"));
  EXPECT_THAT(message_.SmtpRecipients(), ElementsAre(Address(u"bob@x"), Address(), Address(u"çy@x")));
  EXPECT_EQ(*message_.HeloDomain(), u"mx.example.com");

  // It was read once, and is read again for the next message.
  SetTexts(ORVEL_MTASMTP_SenderEmailAddress, {{2, 0}}, {u"1", u""});
  EXPECT_EQ(*message_.SmtpSender(), Address(u"ann@x"));
  message_.SetPropertyBag(bag_.get());
  EXPECT_EQ(*message_.SmtpSender(), Address());
  message_.Clear();
  EXPECT_FALSE(message_.SmtpSender() || message_.HeloDomain());
  EXPECT_THAT(message_.SmtpRecipients(), IsEmpty());
}

TEST_F(MessageTest, GivesABodyAsText) {
  // Broken UTF-8 turns into an underscore inside the text and vanishes at a cut-off end. UTF-16
  // without a byte order mark reads as big-endian, and a mark stays in the text. The lengths 4 and
  // 6 are needed because those bodies begin with a zero byte, where a plain literal would end.
  const struct {
    std::string charset;
    std::string body;
    std::u16string_view text;
  } kCases[] = {
      {"; charset=KOI8-R", "\xCD\xC9\xD2", u"мир"},
      {"; charset=utf-8", "a\xFFz\xE2\x82", u"a_z"},
      {"; charset=utf-16", "\xFE\xFF\x04\x3C", u"\uFEFFм"},
      {"; charset=utf-16", std::string("\0a\0b", 4), u"ab"},
      {"; charset=ibm037", "caf\xE9", u"café"},
      {"", std::string("\0c\0afe", 6), u"cafe"},
      {"; charset=us-ascii", "caf\xC3\xA9", u"café"},
      {"; charset=unknown", "caf\xE9", u"café"},
      {"", "caf\xC3\xA9", u"café"},
      {"", "", u""},
  };
  for (const auto& c : kCases) {
    Take("Content-Type: text/plain" + c.charset + "\r\n\r\n" + c.body);
    const framework::BodyText body(message_.texts().at(0).get());
    EXPECT_EQ(body.Read(), c.text);
    // The limit counts UTF-16 units and not bytes: 2 gives "ми" from three KOI8-R bytes, and the
    // mark with "м" from four UTF-16 bytes.
    EXPECT_EQ(body.Read(2), c.text.substr(0, 2));
    EXPECT_EQ(framework::BodyText(message_.texts().at(0).get(), bag_.get()).Read(), c.text);
  }

  Take("Content-Type: text/html\r\n\r\n<meta charset='koi8-r'>\xCD\xC9\xD2");
  // The header names no charset, so the one in the page's meta tag decides, and the tag itself
  // stays in the text.
  EXPECT_EQ(framework::BodyText(message_.pages().at(0).get()).Read(), u"<meta charset='koi8-r'>мир");
}

TEST_F(MessageTest, JoinsTheTextsThatPeopleSee) {
  const com::Ptr<IStream> work = com::NewMemoryStream("what a longer body has left");
  const std::string padding(40'000, ' ');
  // The padding follows the open comment, so both rounds show the same words. Only the carrier
  // differs: the long body comes back in the work stream, the short one in another.
  for (const std::string& end : {std::string(), padding}) {
    Take(
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\nch<b>ea</b>p<!-- open" +
        end + "\r\n--b\r\nContent-Type: text/html; charset=koi8-r\r\n\r\n\xCD\xC9\xD2\r\n--b--\r\n");
    std::vector<framework::BodyText> bodies;
    for (const auto& part : message_.pages()) bodies.emplace_back(part.get(), bag_.get());
    for (int module = 0; module < 2; ++module) {
      const com::Ptr<IStream> seen = framework::SeenText(bodies, work);
      EXPECT_EQ(seen == work, !end.empty());
      std::string bytes;
      com::Check(com::ReadAll(seen.get(), &bytes));
      // Two bytes make one UTF-16 unit. Tags leave no gap, so ch, ea and p read "cheap"; the open
      // comment hides the rest of its own body but not the next one.
      EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2), u"cheap\r\nмир\r\n");
    }
  }
}

TEST_F(MessageTest, TakesWhatAnotherModuleHasWorkedOutUnlessTheMailHasChanged) {
  const auto look_at = [&](std::string_view mail) {
    Take(mail);
    return std::vector{message_.MimeFrom()->text(), message_.MimeRecipients().at(0).text(),
                       framework::BodyText(message_.texts().at(0).get(), bag_.get()).Read()};
  };
  constexpr char kMail[] = "From: Ann <ann@x>\r\nTo: bob@x\r\n\r\nHello";
  EXPECT_THAT(look_at(kMail), ElementsAre(u"ann@x", u"bob@x", u"Hello"));
  // The planted values show where the next results come from: only the worksheet can supply
  // "kept".
  for (auto& [field, sender] : sheet_->sender_by_field) sender = Address(u"kept");
  for (auto& [field, addresses] : sheet_->addresses_by_field) addresses = {Address(u"kept")};
  for (auto& [input, text] : sheet_->text_by_encoding_and_bytes) text = {u"kept"};
  EXPECT_THAT(look_at(kMail), testing::Each(u"kept"));
  // Other addresses and another body find no kept entry, although the worksheet still holds the
  // planted ones.
  EXPECT_THAT(look_at("From: eve@x\r\nTo: cy@x\r\n\r\nBye"), ElementsAre(u"eve@x", u"cy@x", u"Bye"));
}

TEST_F(MessageTest, SaysWhatTheEnvelopeLacks) {
  const auto failure = [](const auto& call) -> std::string {
    try {
      call();
      return "none";
    } catch (const framework::HResultException& error) {
      return error.GetDescription();
    }
  };
  const auto sender = [&] { message_.SmtpSender(); };
  const auto recipients = [&] { message_.SmtpRecipients(); };
  // Nothing has been written yet. The sender has its own text for this, while the recipients show
  // the system's text for the same code.
  EXPECT_EQ(failure(sender), "Failed to read sender email address property [HResult: 0x80070057]");
  EXPECT_EQ(failure(recipients), "The parameter is incorrect. [HResult: 0x80070057]");
  EXPECT_EQ(*message_.HeloDomain(), u"");
  com::Variant text(u"ann@x"), nothing;
  bag_->Write(ORVEL_MTASMTP_SenderEmailAddress, &text);
  bag_->Write(ORVEL_MTASMTP_RecipientList, &text);
  EXPECT_EQ(failure(sender), "The type does not match. [HResult: 0x80020005]");
  EXPECT_EQ(failure(recipients), "Failed to get upper bounds of recipients list [HResult: 0x80020005]");
  bag_->Write(ORVEL_MTASMTP_SenderEmailAddress, &nothing);
  EXPECT_EQ(*message_.SmtpSender(), Address());
}

TEST_F(MessageTest, HasAMail) {
  Take(
      "From: Ann <ann@x>\r\nFrom: other@x\r\nSubject: =?utf-8?q?Gr=C3=BC=C3=9Fe?=\r\n"
      "To: \"B, C\" <b@x>, a@x\r\nTo: no@x\r\nBcc: a@x, Z@x\r\n\r\n");
  EXPECT_EQ(*message_.MimeFrom(), Address(u"ann@x"));
  EXPECT_EQ(*message_.Subject(), u"Gr\u00FC\u00DFe");
  // The quoted comma doesn't split a name, the second To line is ignored, and a@x counts once
  // though To and Bcc both have it. Z@x comes last, so the order ignores case.
  EXPECT_THAT(message_.MimeRecipients(), ElementsAre(Address(u"a@x"), Address(u"b@x"), Address(u"Z@x")));
  EXPECT_TRUE(message_.MimeMessage<IMimeMessage>());

  // A name may say anything.
  Take("From: =?utf-8?q?24=22_<eve@x>?= <ann@x>\r\nTo: =?utf-8?b?PCwi?= <b@x>, =?utf-8?q?c=40x?=\r\n\r\n");
  EXPECT_EQ(*message_.MimeFrom(), Address(u"ann@x"));
  // An encoded word alone is no recipient, though c=40x would decode to an address.
  EXPECT_THAT(message_.MimeRecipients(), ElementsAre(Address(u"b@x")));
  Take("From: =?utf-8?q?Ann_<ann=40x>?=\r\n\r\n");
  // The sender is treated differently: a From line of nothing but an encoded word is decoded to
  // find the address.
  EXPECT_EQ(*message_.MimeFrom(), Address(u"ann@x"));

  Take("\r\n");
  EXPECT_EQ(*message_.MimeFrom(), Address());
  EXPECT_EQ(*message_.Subject(), u"");
  EXPECT_THAT(message_.MimeRecipients(), IsEmpty());

  message_.Clear();
  // A mail without headers gave empty values; after Clear there are no values at all.
  EXPECT_FALSE(message_.MimeMessage() || message_.MimeFrom() || message_.Subject());
  EXPECT_TRUE(message_.texts().empty() && message_.pages().empty());
  EXPECT_THAT(message_.MimeRecipients(), IsEmpty());
}

}  // namespace
