// Where disclaimers go in a mail, and that it stays legible.
#include <sstream>

#include "modules/disclaimer/disclaimer_test.h"
#include "platform/testing/full_disk.h"
#include "platform/text/charset.h"
#include "platform/text/format.h"

namespace disclaimer_testing {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using tnefconv_testing::DescribeMail;
using tnefconv_testing::FieldOf;

// Encodes for transfer in the most broken-up way, to try the decoder. With 7bit and 8bit, the
// bytes come back as they are.
std::string Transferred(const std::string& encoding, const std::string& bytes) {
  constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  if (encoding == "quoted-printable") {
    // Each byte gets a line of its own with a soft break, so é in UTF-8 becomes =C3= and =A9= on
    // two lines, and characters of several bytes are torn apart.
    for (const BYTE c : bytes) text += text::Format("=%02X=\r\n", c);
  } else if (encoding == "base64") {
    for (size_t i = 0; i < bytes.size(); i += 3) {
      // The two zeros let a last group of one or two bytes be read like a full one.
      const std::string three = bytes.substr(i, 3) + std::string(2, '\0');
      const DWORD bits = BYTE(three[0]) << 16 | BYTE(three[1]) << 8 | BYTE(three[2]);
      // A group of n bytes has n + 1 digits, and the rest is padding: the single byte "H" (0x48)
      // gives the digits 18 and 0, so "SA==".
      for (size_t k = 0; k < 4; ++k) text += i + k <= bytes.size() ? kDigits[bits >> (18 - 6 * k) & 63] : '=';
      text += "\r\n";
    }
  }
  return text.empty() ? bytes : text;
}

// Checks the lines after the first empty one against the limits of MIME. It looks for one transfer
// encoding in the whole mail, so it suits mails of a single part.
void ExpectLawfulLines(const std::string& mail) {
  const auto is = [&](const std::string& name) { return mail.find("-Transfer-Encoding: " + name) != mail.npos; };
  // Without the line break: 76 characters for the two encodings, 998 for anything else.
  const size_t longest = is("quoted-printable") || is("base64") ? 76 : 998;
  std::istringstream lines(mail.substr(mail.find("\r\n\r\n") + 4));
  for (std::string line; std::getline(lines, line);) {
    // getline leaves the CR of each CRLF on the line. The last line may end without a break, and
    // then has none to remove.
    if (!lines.eof()) {
      ASSERT_TRUE(line.ends_with('\r')) << line;
      line.pop_back();
    }
    EXPECT_LE(line.size(), longest);
    // The CR of the line end is gone by now, so any other is a stray one. Bytes from 0x80 on are
    // lawful under 8bit alone.
    for (const BYTE c : line) EXPECT_TRUE(c != 0 && c != '\r' && (c < 0x80 || is("8bit"))) << line;
  }
}

// A way to write a mail: `code_page` is what the bytes are really in, and `label` is what the mail
// claims, with an empty one for no charset at all. The two may disagree. With `is_wide` a
// character takes two bytes or more.
struct Writing {
  std::string label;
  DWORD code_page;
  std::string words;
  bool is_wide = false;
};
// Among them are 1252 bytes under us-ascii, curly quotes that iso-8859-1 lacks but 1252 has, both
// byte orders of utf-16 under one label, and a charset that nobody knows.
const Writing kWritings[] = {
    {"us-ascii", 20127, "Hello"},
    {"us-ascii", 1252, "Grüße"},
    {"iso-8859-1", 1252, "“Grüße”"},
    {"koi8-r", 20866, "Привет"},
    {"iso-2022-jp", 50220, "こんにちは"},
    {"UTF-8", 65001, "Grüße 😀"},
    {"utf-16", 1200, "Привет", true},
    {"utf-16", 1201, "Hi, Привет", true},
    {"utf-7", 65000, "Grüße"},
    {"", 20127, "Hello"},
    {"", 1252, "Grüße"},
    {"", 65001, "Привет"},
    {"x-nobodys", 20127, "Hello"},
};

// Tries both positions with each writing, form and transfer encoding. What counts is the text a
// reader sees; the charset and the encoding may change on the way.
TEST_F(DisclaimerTest, EveryBodyStaysLegible) {
  // Few of the charsets above hold all of these characters, so most of the bodies cannot take the
  // note as they are.
  const std::string note = "é € 日本";
  for (const bool is_top : {true, false}) {
    SetRules({{.text = note, .html = note, .position = is_top ? 1 : 2}});
    for (const Writing& writing : kWritings) {
      const bool is_unknown = writing.label == "x-nobodys";
      // Text in an unknown charset cannot be converted to another one, so characters outside ASCII
      // become question marks, one for each.
      const std::string text = is_unknown ? "? ? ??" : note;
      // HTML loses nothing even then, as it can name characters by number: é is 233 and € is 8364.
      // The marker follows the note in HTML only.
      const std::string html = (is_unknown ? "&#233; &#8364; &#26085;&#26412;" : note) + Marker();
      const std::string old = writing.words;
      const std::string inside = is_top ? html + old : old + html;
      const struct {
        std::string type, before, after;
      } forms[] = {
          {"plain", old, is_top ? text + "\r\n\r\n" + old : old + "\r\n\r\n" + text + "\r\n\r\n"},
          {"html", "<BODY a=b>" + old + "</Body>", "<BODY a=b>" + inside + "</Body>"},
          {"html", old, inside + "\r\n\r\n"},
      };
      for (const auto& form : forms) {
        const std::string bytes = text::Encode(writing.code_page, text::FromUtf8(form.before)).value();
        // Decided by the bytes, not the label: iso-2022-jp and utf-7 use ASCII bytes alone, and so
        // go as 7bit.
        const bool is_ascii = std::ranges::all_of(bytes, [](BYTE c) { return c < 0x80; });
        for (const std::string encoding : {is_ascii ? "7bit" : "8bit", "quoted-printable", "base64"}) {
          // UTF-16 has zero bytes and stray line-break bytes, which neither 7bit nor 8bit allows.
          if (writing.is_wide && encoding.ends_with("bit")) continue;
          const std::string stamped =
              Send("Subject: x\r\nMIME-Version: 1.0\r\nContent-Type: text/" + form.type +
                   (writing.label.empty() ? "" : "; charset=" + writing.label) +
                   "\r\nContent-Transfer-Encoding: " + encoding + "\r\n\r\n" + Transferred(encoding, bytes));
          SCOPED_TRACE(writing.label + " became\n" + stamped);
          // Compares type and decoded text, so it holds for any charset that the stamped mail
          // correctly declares.
          EXPECT_EQ(DescribeMail(stamped), form.type + " \"" + form.after + '"');
          ExpectLawfulLines(stamped);
        }
      }
    }
  }
}

// Compares the raw mail byte for byte, unlike the test above, so that a field or an encoding
// changed without need shows up.
TEST_F(DisclaimerTest, ChangesNoMoreOfAPartThanItMust) {
  const std::string mime = "MIME-Version: 1.0\r\n";
  const std::string quoted = "Content-Transfer-Encoding: quoted-printable\r\n";
  const std::string eight = "Content-Transfer-Encoding: 8bit\r\n";
  const auto type = [](const std::string& value) { return "Content-Type: text/" + value + "\r\n"; };
  // `latin` is a whole set of fields, `japanese` a mere parameter, since it follows both plain and
  // html.
  const std::string latin = type("plain; charset=latin1") + eight, japanese = "; charset=iso-2022-jp";
  // In latin1, é goes in as the byte E9 and the fields stay. A € does not fit gb2312, so that body
  // moves to UTF-8, where D6 D0 becomes 中. With `encoding` 0 the charset stays and € turns into a
  // question mark; with 2, the HTML case keeps latin1 and writes &#8364;. Single CR or LF in a
  // disclaimer become CRLF.
  const struct {
    Row rule;
    std::string before, after;
  } kCases[] = {
      // No MIME at all.
      {{.text = "a\nb\rc"}, "\r\n\xE9", "\r\n\xE9\r\n\r\na\r\nb\r\nc\r\n\r\n"},
      {{.text = "é", .position = 1},
       "\r\nHi\r\n",
       type("plain; charset=\"utf-8\"") + quoted + mime + "\r\n=C3=A9\r\n\r\nHi\r\n"},
      {{.text = "é", .position = 1},
       "Content-Transfer-Encoding: 7-bit\r\n\r\nHi\r\n",
       quoted + type("plain; charset=\"utf-8\"") + mime + "\r\n=C3=A9\r\n\r\nHi\r\n"},
      {{.text = "é", .position = 1},
       eight + "\r\n\xFC",
       eight + type("plain; charset=\"windows-1252\"") + mime + "\r\n\xE9\r\n\r\n\xFC"},
      {{.text = "a", .position = 1}, "", "\r\na\r\n\r\n"},
      // The charset holds the disclaimer, or is to stay.
      {{.text = "é", .position = 1}, latin + "\r\n\xFC", latin + "\r\n\xE9\r\n\r\n\xFC"},
      {{.text = "é", .position = 1},
       mime + eight + type("plain; charset=latin6") + "\r\n\xFC",
       mime + eight + type("plain; charset=latin6") + "\r\n\xE9\r\n\r\n\xFC"},
      {{.text = "é€", .position = 1, .encoding = 0}, latin + "\r\n\xFC", latin + "\r\n\xE9?\r\n\r\n\xFC"},
      {{.html = "€", .encoding = 2},
       type("html; charset=latin1") + "\r\n</body></body>",
       type("html; charset=latin1") + "\r\n</body>&#8364;" + Marker() + "</body>"},
      {{.text = "€", .position = 1},
       mime + eight + type("plain; charset=gb2312") + "\r\n\xD6\xD0",
       mime + eight + type("plain; charset=\"utf-8\"") + "\r\n€\r\n\r\n中"},
      // A signature within the text fits its bytes.
      {{.text = "é€", .position = 1},
       latin + "\r\n-----BEGIN PGP SIGNED MESSAGE-----\r\n\xFC",
       latin + "\r\n\xE9?\r\n\r\n-----BEGIN PGP SIGNED MESSAGE-----\r\n\xFC"},
      // Other parameters stay.
      {{.text = "€", .position = 1},
       mime + eight + type("plain;\r\n\tformat=flowed; CHARSET=latin1; x=\"a;\tcharset=b\"") + "\r\n\xFC",
       mime + eight + type("plain; charset=\"utf-8\"; format=flowed; x=\"a; charset=b\"") + "\r\n€\r\n\r\nü"},
      // Byte-order marks.
      {{.text = "a", .position = 1},
       "\r\n\xEF\xBB\xBFHi",
       "\r\n\xEF\xBB\xBF"
       "a\r\n\r\nHi"},
      {{.text = "a", .position = 1},
       mime + type("plain; charset=utf-16") + quoted + "\r\n=FE=FF=04=1F",
       mime + type("plain; charset=\"utf-8\"") + quoted + "\r\n=EF=BB=BFa\r\n\r\n=D0=9F"},
      // A page that names its charset itself.
      {{.html = "П"},
       mime + eight + type("html") + "\r\n<meta charset='KOI8-R'>\xF0</body>",
       mime + eight + type("html; charset=\"koi8-r\"") + "\r\n<meta charset='KOI8-R'>\xF0\xF0" + Marker() + "</body>"},
      // Shifts, and a Japanese character with the byte of ">".
      {{.text = "日"},
       type("plain" + japanese) + "\r\n\x1B$BK\\",
       type("plain" + japanese) + "\r\n\x1B$BK\\\x1B(B\r\n\r\n\x1B$BF|\x1B(B\r\n\r\n"},
      {{.html = "~", .position = 1},
       type("html" + japanese) + "\r\n<body id=\x1B$B>>\x1B(J>~",
       type("html" + japanese) + "\r\n<body id=\x1B$B>>\x1B(J>\x1B(B~" + Marker() + "\x1B(J~"},
      {{.html = "a", .position = 1}, type("html") + "\r\nx<body", type("html") + "\r\na" + Marker() + "x<body"},
  };
  for (const auto& test : kCases) {
    SetRules({test.rule});
    // Both sides of a case leave out the subject, which is put in front here.
    EXPECT_EQ(Send("Subject: x\r\n" + test.before), "Subject: x\r\n" + test.after);
  }
}

// Two times 500 characters make a line of over 998, though the page and the disclaimer are each
// short enough. Neither a missing transfer encoding nor 8bit may then stay.
TEST_F(DisclaimerTest, ALineThatBecomesTooLongIsEncoded) {
  const std::string line(500, 'x');
  SetRules({{.html = line}});
  for (const char* fields : {"", "Content-Transfer-Encoding: 8bit\r\n"}) {
    const std::string stamped = Send(fields + kHtml + line + "</body>\r\n");
    EXPECT_EQ(DescribeMail(stamped), "html \"" + line + line + Marker() + "</body>\r\n\"");
    // A transfer encoding has a meaning only in a MIME mail, so the version field has to be there.
    EXPECT_EQ(FieldOf(stamped, "MIME-Version"), "1.0");
    ExpectLawfulLines(stamped);
  }
}

// First a mail with bodies among other parts, then mails that have to come back unchanged.
TEST_F(DisclaimerTest, OnlyBodiesAreStamped) {
  // Plain text, but its name makes it a file.
  const std::string file = "Content-Type: text/plain; name=a.txt\r\n\r\nfile";
  const std::string enclosed = "Content-Type: message/rfc822\r\n\r\nSubject: old\r\n\r\nold";
  // Parts of a digest are messages by default, so this one is an enclosed mail although it names
  // no type.
  const std::string digest = Multipart("digest", {"\r\nSubject: old\r\n\r\nold"});
  SetRules({{.text = "T", .html = "H", .position = 1}});
  const std::string page = kHtml + "H" + Marker() + "<p>\r\n\r\n";
  // Of the two plain bodies only the first gets the disclaimer, while both pages get theirs.
  EXPECT_EQ(
      Send(Multipart("mixed", {file, enclosed, digest, kPlain + "1", kHtml + "<p>", kPlain + "2", kHtml + "<p>"})),
      Multipart("mixed", {file, enclosed, digest, kPlain + "T\r\n\r\n1", page, kPlain + "2", page}));

  // An attachment without a name is still no body, and the capital letter must not matter.
  const std::string nameless = "Content-Disposition: Attachment\r\n";
  const auto encoded = [](const std::string& name) { return "Content-Transfer-Encoding: " + name + "\r\n" + kPlain; };
  // Nothing but attachments, two transfer encodings outside the MIME standard, an encrypted mail,
  // and one with a signed part. The last shows that a signature further in keeps the plain body
  // beside it from being stamped as well.
  for (const std::string& mail : {Multipart("mixed", {file, nameless + kPlain + "1", nameless + kHtml + "2"}),
                                  Multipart("mixed", {encoded("x-uuencode") + "begin 644 a\r\n\"2&D`\r\n`\r\nend"}),
                                  encoded("x-gzip64") + "SGk=\r\n", Multipart("encrypted", {kPlain + "1"}),
                                  Multipart("mixed", {kPlain + "1", Multipart("Signed", {kHtml + "2"})})}) {
    EXPECT_EQ(Send(mail), mail);
    EXPECT_FALSE(is_modified_);
  }
}

// Others might take the notice, or the file in which it ends, for something else than we do.
TEST_F(DisclaimerTest, AMailThatProgramsReadApartIsNotStamped) {
  SetRules({{.text = "T", .html = "H"}});
  // `file` begins with its transfer encoding, so that a case can put a second, contradicting one
  // before it.
  const std::string encoding = "Content-Transfer-Encoding: ", file = encoding + "base64\r\n\r\nJVBERg==\r\n";
  const std::string parts = "--b\r\n\r\nHi\r\n--b\r\n" + file;
  // In turn: no empty line after the fields, two boundaries, a line that merely begins like the
  // boundary, no boundary, a line that is no field, two transfer encodings, and one with a stray
  // semicolon.
  for (const std::string& mail : {
           "Content-Type: multipart/mixed; boundary=b\r\n" + parts + "--b--\r\n",
           "Content-Type: multipart/mixed; boundary=a; boundary=b\r\n\r\n" + parts + "--b--\r\n",
           "Content-Type: multipart/mixed; boundary=b\r\n\r\n" + parts + "--bc\r\n\r\nHi\r\n--b--\r\n",
           "Content-Type: multipart/mixed\r\n\r\n" + parts + "--b--\r\n",
           "a line\r\n" + kPlain + "Hi",
           encoding + "7bit\r\n" + file,
           encoding + "base64;\r\n\r\nSGk=",
       }) {
    EXPECT_EQ(Send(mail), mail);
    EXPECT_FALSE(is_modified_) << mail;
  }
  EXPECT_NE(Log().find("may not read this message alike"), std::string::npos);
}

// A disclaimer already in the mail is found by its words in plain text and by its marker in HTML.
TEST_F(DisclaimerTest, AReplyIsNotStampedAgain) {
  const std::string first = "This mail is meant for the addressee alone, and may be confidential.";
  const std::string second = "If it is not for you, then delete it. See https://example.org/legal/notice";
  SetRules({{.text = first + "\n" + second, .html = "<i>Confidential</i>"}});
  // A mail that comes back unchanged was not stamped.
  const auto is_stamped = [&](const std::string& mail) { return Send(mail) != mail; };

  // As a mail program quotes it, with a sign before each line that must not hinder the comparison.
  const std::string quoted = kPlain + "Thanks.\r\n> Hello\r\n> \r\n> " + first + "\r\n> " + second + "\r\n";
  EXPECT_FALSE(is_stamped(quoted));
  EXPECT_TRUE(is_modified_);
  EXPECT_FALSE(is_stamped(Send(kPlain + "Hello")));
  // A line break turned into a space and a link replaced on the way do not hide the disclaimer.
  EXPECT_FALSE(
      is_stamped(kPlain + first + " If it is not for you, then delete it. See https://other.example/?was=rewritten"));
  // The same words in another order are not the disclaimer, nor are its two lines with 10,000 tabs
  // between them.
  EXPECT_TRUE(is_stamped(kPlain + second + "\r\n" + first + "\r\n"));
  EXPECT_TRUE(is_stamped(kPlain + first + std::string(10'000, '\t') + second));

  const std::string page = BodyOf(Send(kHtml + "<p>Hello"));
  // The plain body lacks the disclaimer, but the one quoted in the HTML spares the whole mail.
  EXPECT_FALSE(is_stamped(Multipart("alternative", {kPlain + "Thanks", kHtml + "<blockquote>" + page})));
  EXPECT_FALSE(is_modified_);
  // Names that merely begin like example.org do not count. The next line has the right one after
  // such a name, so the search must go on past the first near match.
  EXPECT_TRUE(is_stamped(kHtml + Marker("example.org.uk") + Marker("example.organic")));
  EXPECT_FALSE(is_stamped(kHtml + Marker("example.org.uk") + "<a title=orveldisc.example.org>"));

  // With 99 characters the disclaimer is stamped a second time, with 100 it is recognised: shorter
  // texts are not taken as proof of an earlier stamp.
  for (const size_t length : {99, 100}) {
    SetRules({{.text = (first + " " + second).substr(0, length)}});
    EXPECT_EQ(is_stamped(Send(kPlain + "Hello")), length < 100);
  }
}

// The plain disclaimer is small and the HTML one twice the size of the limit, so the failure may
// come when one body is already done. Neither may show in the mail.
TEST_F(DisclaimerTest, AMailThatCannotBeStampedStaysAsItWas) {
  SetRules({{.text = "fits", .html = std::string(2'000'000, 'x')}});
  const std::string mail = kId + Multipart("alternative", {kPlain + "Hello", kHtml + "Hello"});
  mta_testing::TestMessage message(engine(), {mail, "ann@example.org", {"bob@example.com"}});
  // Set after the message is made, so that the limit falls on Process and not on the preparation.
  const testing_support::FullDisk full(1'000'000);
  EXPECT_TRUE(FAILED(message.Process()));
  EXPECT_EQ(message.Text(), mail);
  EXPECT_THAT(Log(), AllOf(HasSubstr("(FAILED)"), Not(HasSubstr("MTI_MODIFY"))));
}

}  // namespace
}  // namespace disclaimer_testing
