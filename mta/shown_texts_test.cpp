// Which texts of a mail are read, and in which order.
#include "mta/shown_texts.h"

#include <gtest/gtest.h>

#include <ctime>

#include "contentservers/tnefsplit/testing/message.h"
#include "mime/mimeobj/library.h"
#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "platform/com/stream.h"
#include "platform/testing/installation.h"

namespace {

// Each of the fields must end with its own line break, because the one added behind them makes the
// empty line that ends the header. A Content-Type among the fields becomes the second one of the
// part, which is how the cases with contradicting types are made.
std::string Part(const std::string& type, const std::string& content, const std::string& fields = "") {
  return "Content-Type: " + type + "\r\n" + fields + "\r\n" + content;
}

std::string Text(const std::string& content) {
  return Part("text/plain", content);
}

std::string Page(const std::string& content) {
  return Part("text/html", content);
}

// The kind may bring parameters along, as in "related; start=a".
std::string Multipart(const std::string& kind, const std::vector<std::string>& parts) {
  // Counts over all calls, so that a multipart within another has a different boundary. The letter
  // at the end keeps one from being the beginning of another: "b1" would begin "b10", but "b1b"
  // does not begin "b10b".
  static int count = 0;
  const std::string boundary = "b" + std::to_string(++count) + "b";
  std::string content;
  for (const std::string& part : parts) content += "--" + boundary + "\r\n" + part + "\r\n";
  return Part("multipart/" + kind + "; boundary=" + boundary, content + "--" + boundary + "--\r\n");
}

std::string Der(char tag, const std::string& content) {
  // The length is written in two bytes even when it is short: 300 becomes 82 01 2C. Content must
  // therefore stay below 65,536 bytes.
  const std::string size = {'\x82', char(content.size() >> 8), char(content.size())};
  return tag + size + content;
}

// An S/MIME signature with the text inside, and nobody's key.
std::string Signature(const std::string& content) {
  // The id has nine bytes, of which eight stand here. The last is added below: 2 for the signed
  // outer layer, 1 for the plain data in it.
  const std::string kinds = "\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x07";  // and the number of one
  // The size is given because the second byte of the empty set is a zero, at which a plain C
  // string would end.
  const std::string version = "\x02\x01\x01", nobody("\x31\0", 2);
  const std::string text = Der('\x30', kinds + '\x01' + Der('\xA0', Der('\x04', content)));
  // The empty set stands twice, for the digest algorithms and for the signers. Nothing checks the
  // signature here, as SignedMail only takes the content out.
  const std::string bytes = Der('\x30', kinds + '\x02' + Der('\xA0', Der('\x30', version + nobody + text + nobody)));
  return Part("application/pkcs7-mime; smime-type=signed-data; name=smime.p7m", bytes,
              "Content-Transfer-Encoding: binary\r\nContent-Disposition: attachment; filename=smime.p7m\r\n");
}

// As Outlook packs a mail.
std::string Tnef(const outlook::Message& mail, size_t cut = 0) {
  // The type says nothing about the format, so PackedMail has to know the file by its first bytes.
  // A cut drops that many bytes from the end, to make a file that breaks off.
  const std::string whole = outlook::WriteTnef(mail);
  return Part("application/octet-stream; name=winmail.dat", whole.substr(0, whole.size() - cut),
              "Content-Transfer-Encoding: binary\r\nContent-Disposition: attachment\r\n");
}

// A page stands in <>, another form in (), and what is apart behind a "|".
std::string ShownIn(const std::string& mail) {
  const com::Ptr<IMimeMessage> message = MimeLibrary().NewMessage();
  com::Check(message->Load(com::NewMemoryStream(mail).get()));
  std::string all;
  // The order of the result is checked along with the marks, as the texts are joined in the order
  // in which they come.
  for (const ShownText& text : ShownTexts(message.As<IMimeEntity>().get())) {
    std::string bytes;
    com::Check(com::ReadAll(DataOf(text.part.get()).get(), &bytes));
    if (text.is_page) bytes = "<" + bytes + ">";
    if (text.is_other_form) bytes = "(" + bytes + ")";
    // A text can be both, as the source of a converted RTF file is. It gets the parentheses alone.
    if (text.is_apart && !text.is_other_form) bytes = "|" + bytes;
    all += (all.empty() ? "" : " ") + bytes;
  }
  return all;
}

// So does mutt 2.2, with text/html in its auto_view. Only of several forms it passes over one that holds further parts,
// and a plain one behind a page.
TEST(ShownTexts, AreReadAsPeopleReadThem) {
  const testing_support::TestInstallation installation;  // has room for large parts
  const std::string plain = Text("plain"), page = Page("page"), image = Part("image/gif", "GIF\1");
  const auto mail_in = [](const std::string& mail) { return Part("message/rfc822", mail); };
  const std::string three_deep = mail_in(mail_in(mail_in(plain)));
  const std::string calendar =
      "BEGIN:VEVENT\r\nUID:1\r\nSUMMARY;LANGUAGE=en:Lun\r\n ch\\, "
      "at\\nhttp://a.c\r\n\tom/b\r\nlocation:Hall\r\nEND:VEVENT";
  // The file name has no ending, because TypesOf would add a type for one like ".html".
  const auto attached = [](const std::string& type, const std::string& content) {
    return Part(type, content, "Content-Disposition: attachment; filename=a\r\n");
  };
  // Damage that must not hide the text: the cases below still expect the page and the plain text
  // of these two files.
  std::string wrong_checksum = outlook::WriteTnef({.html = "page"});
  ++wrong_checksum.back();
  std::string wrong_recipients = outlook::WriteTnef({.recipients = {{}}, .text = "plain"});
  ++wrong_recipients[15];  // their number
  const std::string invitation = Part("text/calendar", calendar);
  // The same invitation as a file. Finder remembers the last one it showed and leaves out an equal
  // one that follows.
  const std::string invitation_file =
      Part("application/ics", calendar, "Content-Disposition: attachment; filename=a.ics\r\n");
  // Each pair is a mail and what ShownIn makes of it. With a plain form before a page, the page
  // moves the start of what is shown behind the plain one, which becomes another form: "<page>
  // (plain)". With the page first, the plain form behind it moves nothing, so both are shown. A
  // bar is missing where all that is shown stands apart, as for a single vCard, because Sorted
  // then clears the mark.
  const std::pair<std::string, std::string> cases[] = {
      {"Subject: a\r\n\r\nbody", "body"},
      {Multipart("mixed", {plain, image, page, Text("footer")}), "plain <page> footer"},
      // Of several forms the last is shown, and a page by many programs wherever it stands.
      {Multipart("alternative", {plain, page}), "<page> (plain)"},
      {Multipart("alternative", {page, plain}), "<page> plain"},
      {Multipart("alternative", {plain, Text("other")}), "other (plain)"},
      {Multipart("alternative", {page, Page("other")}), "<other> (<page>)"},
      {Multipart("alternative", {plain, page, Part("text/calendar", "BEGIN:VCALENDAR")}),
       "<page> |BEGIN:VCALENDAR (plain)"},
      // Invitations, each once.
      {Multipart("mixed", {Multipart("alternative", {plain, page, invitation}), invitation_file}),
       "<page> |Lunch, at\r\nhttp://a.com/b\r\n\r\nHall\r\n\r\n (plain)"},
      {Part("text/calendar", "DESCRIPTION;ALTREP=\"cid:a\":Click <a href='b'>he\r\n re</a>"),
       "<Click <a href='b'>here</a>\r\n\r\n>"},
      {Part("text/calendar", "ORGANIZER;X=\"a;CN=b:\";CN=\"Ann: Berg\":mailto:a@b\r\nATTENDEE:mailto:c@d"),
       "\"Ann: Berg\"\r\n\r\n"},
      {Part("text/x-vcard", "BEGIN:VCARD\r\nFN:Ann\r\nTEL:1\r\nitem1.NOTE:Buy\\ncheap\\, now"),
       "Ann\r\n\r\nBuy\r\ncheap, now\r\n\r\n"},
      {Part("text/vcard", "FN:Ann\r\nBuy now: cheap\r\nTEL:1"), "Ann\r\n\r\nBuy now: cheap\r\n\r\n"},
      {Part("text/vcard", "cheap\r\npills"), "cheap\r\npills"},
      {Multipart("alternative", {plain, Multipart("related", {page, image})}), "<page> (plain)"},
      {Multipart("mixed", {Multipart("alternative", {plain, page}), Text("footer")}), "<page> footer (plain)"},
      // What belongs to a page is shown in it, or not at all.
      {Multipart("related", {page, plain}), "<page> |plain"},
      {Multipart("related; Start = \"<a@B>\"",
                 {plain, Part("text/html", "page", "Content-ID: <a@b>\r\n"), Text("other")}),
       "<page> |plain |other"},
      {Multipart("related; start=a", {plain, page}), "plain |<page>"},
      {Multipart("related; start=\"\"", {Part("text/html", "page", "Content-ID: <a>\r\n"), plain}), "<page> |plain"},
      {Part("text/plain; format=flowed; DelSp=Yes", "a lot \r\n tery \r\n \r\nis\r\nhere"),
       "a lottery\r\nis\r\nhere (a lot \r\n tery \r\n \r\nis\r\nhere)"},
      {Part("text/plain; format=flowed; delsp=yes", "PiBjaCAKPiBlYXA=", "Content-Transfer-Encoding: base64\r\n"),
       "> cheap (> ch \n> eap)"},
      // Attachments, and what is none.
      {Multipart("mixed", {Part("text/plain; name=a.txt", "a"), plain}), "a plain"},
      {Part("text/html", "a", "Content-Disposition: inline; filename=a.htm\r\n"), "<a>"},
      {Part("text/plain", "a", "Content-Disposition: form-data; name=a\r\n"), "a"},
      {Multipart("mixed", {Part("text/plain", "a", "Content-Disposition: ATTACHMENT ; filename=a\r\n"), plain}),
       "plain |a"},
      {Multipart("mixed", {attached("text/html", "page"), attached("application/octet-stream", "MZ\1"), plain}),
       "plain |<page>"},
      {Part("text/plain", "a", "Content-Disposition: attachment\r\n"), "a"},
      {Part("text/html", "a", "Content-Disposition: attachment; filename=a.htm\r\n"), "<a>"},
      // What only some programs can show hides nothing.
      {Multipart("alternative", {page, Part("text/x-amp-html", "other")}), "<page> |<other>"},
      {Multipart("alternative", {plain, Part("application/xhtml+xml", "other")}), "plain |<other>"},
      {Part("application/xhtml+xml", "page"), "<page>"},
      {Part("text/x-unheard-of", "odd"), "odd"},
      {Part("application/octet-stream", "odd"), "odd"},
      {Part("application/octet-stream", "\1<p>odd, but only a little</p>"), "<\1<p>odd, but only a little</p>>"},
      {Part("application/octet-stream; name=a.html", "<!--\1\1\1-->odd"), "<<!--\1\1\1-->odd>"},
      {Part("image/gif", "odd", "Content-Type: text/html\r\n"), "<odd>"},
      {Part("html", "odd"), "<odd>"},
      {Part("image/svg+xml", "\r\n<svg>odd"), "<\r\n<svg>odd>"},
      {Part("application/pdf", "%PDF-1.4"), ""},
      {Part("text/plain", "a", "Content-Type: text/html\r\n"), "<a>"},
      {Part("multipart/mixed; boundary=a", "a", "Content-Type: text/html\r\n"), "<a>"},
      {Part("text/enriched", "<b>V<<i</b>agra <Param>red</param>now <style>a"), "V<iagra now a"},
      {image, ""},
      {Part("image/gif; name=a.html", "odd"), "<odd>"},
      // Mail within mail.
      {mail_in(Multipart("alternative", {plain, page})), "<page> (plain)"},
      {Multipart("mixed", {plain, mail_in(page)}), "plain |<page>"},
      {Multipart("digest", {"\r\nSubject: a\r\n\r\nfirst", Text("no mail")}), "no mail |first"},
      {Part("text/rfc822-headers", "Subject: a\r\n\r\nb"), "b"},
      {Multipart("mixed", {plain, Part("application/octet-stream; name=a.EML", "A: b\r\n\r\nc")}),
       "plain |c |A: b\r\n\r\nc"},
      {Part("message/partial; id=a; number=1; total=1", page), "<page>"},
      {Signature(Multipart("mixed", {plain, page})), "plain <page>"},
      {Signature(Signature(plain)), "plain"},
      {Part("application/pkcs7-mime", "no signature\1"), ""},
      {Tnef({.text = "plain", .html = "page", .attachments = {{.name = u"a.txt", .data = "file"}}}),
       "<page> |file (plain)"},
      {Multipart("mixed", {plain, Tnef({.rtf = "{\\rtf1 a {\\b b}}"})}), "plain a b |a b ({\\rtf1 a {\\b b}})"},
      {Tnef({.html = "page"}, 2), "<page>"},
      {Tnef({.attachments = {{.data = wrong_checksum, .method = outlook::kEmbeddedMessage}}}), "<page>"},
      {Part("application/ms-tnef", wrong_recipients, "Content-Transfer-Encoding: binary\r\n"), "plain"},
      {Multipart("alternative", {page, Tnef({.html = "other"})}), "<page> |<other>"},
      {Multipart("alternative", {page, Signature(plain)}), "<page> |plain"},
      {Part("text/x-unheard-of", "x\x9F>\"odd"), "|x\x9F>\"odd"},
      {Part("application/rtf", "{\\rtf1 a{\\*}b}"), "a{\\rtf1 a{\\*}b} ({\\rtf1 a{\\*}b})"},
      {three_deep, "plain"},
      {mail_in(mail_in(three_deep)), "plain"},
      {mail_in(Multipart("mixed", {Part("image/gif", std::string(2'000'000, '\1')), plain})), "plain"},
  };
  // Content of no known text type counts as a text if at most one byte in twenty is odd. The 30
  // bytes around "odd, but only a little" have one, so they pass; "MZ\1" has one in three and does
  // not. The file named a.html has three in 13, but its name calls it a page and that is enough.
  for (const auto& [mail, shown] : cases) EXPECT_EQ(ShownIn(mail), shown) << mail;
}

// Only a part of it would else be read.
TEST(ShownTexts, OfAMailThatHoldsTooMuchAreRefused) {
  const testing_support::TestInstallation installation;
  std::string deep = Text("plain");
  // One mail more than kDeepestMail allows. The outermost is not opened by Finder itself, but each
  // of the 21 within is.
  for (int i = 0; i < 21; ++i) deep = Part("message/rfc822", deep);
  const std::string mail = Part("message/rfc822", Multipart("mixed", std::vector<std::string>(1000, "\r\n")));
  // Counted over all mails together: 5,000 empty parts, the five mails, the five multiparts in
  // them and the outer one make 5,011, above kMostParts. No single mail comes near that limit.
  const std::string wide = Multipart("mixed", std::vector<std::string>(5, mail));
  // Refused because the unpacker stops at its own limit before the last attachment. That holds
  // only for a file below kLargeTnef; a larger one is read as far as it was unpacked.
  const std::string packed =
      Tnef({.text = "plain", .attachments = std::vector<outlook::Attachment>(1000, {u"a", "b"})});
  outlook::Message inner = {.text = "plain"};
  // Nested like the first mail, but by messages embedded in TNEF. Each round packs the message of
  // the round before as its only attachment.
  for (int i = 0; i < 21; ++i)
    inner = {.attachments = {{.data = outlook::WriteTnef(inner), .method = outlook::kEmbeddedMessage}}};
  for (const std::string& refused : {deep, wide, packed, Tnef(inner)}) {
    // Stays S_OK if nothing is raised, so a mail that is read in part fails the test as well.
    HRESULT result = S_OK;
    try {
      ShownIn(refused);
    } catch (const _com_error& error) {
      result = error.Error();
    }
    // Only the size is printed, since these mails are long.
    EXPECT_EQ(result, kUnreadableMail) << refused.size();
  }
}

// Whoever sends it must not hold up the mail of others.
TEST(ShownTexts, OfAPartWithManyTypesTakeNoTime) {
  std::string fields;
  // The numbers have six digits each, so that no type is contained in another; "audio/1" would be
  // found in "audio/10" and not be added. If TypesOf took them all, it would search an ever longer
  // list 19,000 times. It takes the first field and the last, here text/plain and audio/118999.
  for (int i = 0; i < 19'000; ++i) fields += "Content-Type: audio/" + std::to_string(100'000 + i) + "\r\n";
  // Processor time, not time on the clock, so a busy machine does not fail the test.
  const std::clock_t start = std::clock();
  // The audio type hides nothing, because IsOfNoText holds only for a part with a single type.
  EXPECT_EQ(ShownIn(Part("text/plain", "odd", fields)), "odd");
  EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

}  // namespace
