// Header values as text and back, and the transfer encodings of bodies.
#include "mime/encoded_words.h"
#include "mime/mail_testing.h"
#include "platform/system/trace.h"

namespace {

using namespace mime_testing;
using namespace std::string_literals;
using mime::CUtils;

// A letter cut between two words, C3 in one and A4 in the next, must come out whole, even if one
// word is in Q and the other in Base64.
TEST(HeaderValue, Decodes) {
  struct Case {
    const char* raw;
    const char16_t* text;
  };
  // NULs may go only after the charset was applied: in UTF-16 they are halves of letters, so
  // taking them from the bytes would spoil "bc". The backslash in "?\?=" only prevents a trigraph;
  // that word is empty, and so the blank behind it vanishes, too.
  const Case kCases[] = {
      {"plain", u"plain"},
      {"\xC3\xA4 \xE4", u"\u00E4 \u00E4"},
      {"a =?iso-8859-1?Q?b_c=E4=e4?= d", u"a b c\u00E4\u00E4 d"},
      {"=?utf-8?b?w6Q=?= \t =?UTF-8?B?w6Q=?=", u"\u00E4\u00E4"},
      {"=?utf-8?b?w6Q=?= x =?utf-8?b?w6Q=?= ", u"\u00E4 x \u00E4 "},
      {"=?utf-8?q?a=C3?= =?UTF-8?b?pA==?= =?utf-8?x?b?= =?utf-8?q?c?= =?iso-8859-1?q?=A4?=",
       u"a\u00E4=?utf-8?x?b?=c\u00A4"},
      {"=?us-ascii?q?a=XYb=4?=", u"a=XYb=4"},
      {"=?us-ascii?q?=C3=A4?=", u"\u00E4"},
      {"=?utf-8?x?abc?= d", u"=?utf-8?x?abc?= d"},
      {"=?no-such-charset?q?=C3=A4?=", u"\u00E4"},
      {"=?utf-8?b?AGEAYg==?= =?utf-8?q?=00c?=", u"abc"},
      {"=?utf-16be?b?4gAAYgBj?=", u"\uE200bc"},
      {"=?utf-8?b?YWI?=", u"ab"},
      {"=?utf-8*de?q?a?=", u"a"},
      {"=?gb2312?b?gUA=?=", u"\u4E02"},  // a letter that only the wider code page has
      {"=?iso-2022-jp?b?GyRCJCIbKEI=?= =?ISO-2022-JP?B?GyRCJCQbKEI=?=", u"\u3042\u3044"},
      {"=??q?a?=", u"=??q?a?="},
      {"=?utf-8?q?\?= =?utf-8?q?a?= b", u"a b"},
      {"=?utf-8?b?YW Jj?=", u"abc"},
      {"=?=?q?a?=", u"a"},
      {"=?a?bc?q?d?=", u"d"},
      {"=?a?q?b", u"=?a?q?b"},
      {"=?a", u"=?a"},
  };
  for (const Case& row : kCases) EXPECT_EQ(CUtils::DecodeHeaderValue(row.raw), row.text) << row.raw;
}

// The search for words that never end must not start over at each of them.
TEST(HeaderValue, ManyOpeningsAreReadInOnePass) {
  std::string raw;
  // "?=" appears nowhere in this text, so the very first word has no end and everything stays as
  // it is.
  for (int i = 0; i < 300000; ++i) raw += "=?a?q?x";
  EXPECT_EQ(CUtils::DecodeHeaderValue(raw).size(), raw.size());
}

// ASCII stays plain at any length, but a line break forces encoding, or "b: c" would become a
// field of its own. Half a surrogate pair turns into U+FFFD, whose bytes are "77+9" in Base64.
TEST(HeaderValue, Encodes) {
  EXPECT_EQ(CUtils::EncodeHeaderValue(u"", true), "");
  EXPECT_EQ(CUtils::EncodeHeaderValue(std::u16string(200, u'a'), true), std::string(200, 'a'));
  EXPECT_EQ(CUtils::EncodeHeaderValue(u"a\r\nb: c", true), "=?utf-8?B?YQ0KYjogYw==?=");
  EXPECT_EQ(CUtils::EncodeHeaderValue(u"\u00E4\U0001F600\xD83D", true), "=?utf-8?B?w6Twn5iA77+9?=");

  struct Case {
    size_t characters;
    std::vector<size_t> words;
  };
  // A word takes up to 61 of these characters: 183 bytes make 244 characters of Base64, and with
  // the 12 around them 256. So 130 characters are split into 61, 61 and 8.
  const Case kCases[] = {{59, {59}}, {60, {60}}, {61, {61}}, {62, {61, 1}}, {130, {61, 61, 8}}};
  for (const Case& row : kCases) {
    const std::u16string text(row.characters, u'\u20AC');
    std::string expected;
    for (const size_t size : row.words) {
      const std::string utf8 = text::ToUtf8(std::u16string(size, u'\u20AC'));
      expected += (expected.empty() ? "" : " ") + ("=?utf-8?B?" + mime::Base64EncodeString(utf8) + "?=");
    }
    EXPECT_EQ(CUtils::EncodeHeaderValue(text, true), expected);
    EXPECT_EQ(CUtils::DecodeHeaderValue(expected), text);
    // Without splitting, one word takes the text at any length.
    EXPECT_EQ(CUtils::EncodeHeaderValue(text, false),
              "=?utf-8?B?" + mime::Base64EncodeString(text::ToUtf8(text)) + "?=");
  }
}

TEST(HeaderValue, OnlyTheLastWordIsPadded) {
  std::u16string text;
  // Characters of 1, 2 and 4 bytes are mixed, so that the end of a character often isn't the end
  // of a group of 3 bytes.
  for (int i = 0; i < 100; ++i) text += i % 7 ? u"\u00E4" : u"a\U0001F600";
  const std::string encoded = CUtils::EncodeHeaderValue(text, true);
  // With a single word the next check would look at an empty or unsplit text and prove nothing.
  EXPECT_GE(std::ranges::count(encoded, ' '), 1);
  // "=?=" is padding followed by the end of a word; the text is cut at the last blank to leave out
  // the last word, which may have it.
  EXPECT_EQ(encoded.substr(0, encoded.rfind(' ')).find("=?="), encoded.npos);
  EXPECT_EQ(CUtils::DecodeHeaderValue(encoded), text);
}

TEST(HeaderValue, HasParameters) {
  struct Case {
    const char* value;
    const char16_t* name;
  };
  // A plain parameter wins over the extended and the numbered ones unless it is empty. Numbered
  // pieces are joined by number, not by position. Only piece 0 names the charset, so the quotes in
  // "%A4'b'c" are text, and a piece without a star at its end keeps "%20" as it stands. What comes
  // before the first ";" is no parameter.
  const Case kCases[] = {
      {"attachment; filename=\"a;b.txt\"; size=1", u"a;b.txt"},
      {"attachment;FileName = a.txt ;", u"a.txt"},
      {"attachment; filename=\" a.txt \"", u" a.txt "},
      {"attachment; filename=\"a\\\"b\\\\;c\"d; x=1", u"a\"b\\;c"},
      {"attachment; filename=\"=?utf-8?q?=C3=A4.txt?=\"", u"\u00E4.txt"},
      {"attachment; filename*=koi8-r'ru'%cd%C9.txt", u"\u043C\u0438.txt"},
      {"attachment; filename*=a%2Etxt", u"a.txt"},
      {"attachment; filename*1=\"txt\"; filename*0=a.", u"a.txt"},
      {"attachment; filename*0*=utf-8''%C3; filename*1*=%A4'b'c; filename*2=%20", u"\u00E4'b'c%20"},
      {"attachment; filename*=utf-8''b; filename*0=c; filename=a; filename=d", u"a"},
      {"attachment; filename=; filename*=utf-8''b", u"b"},
      {"attachment; filename-x=b; filename*x=b; xfilename=b", u""},
      {"filename=a.txt", u""},
      {"attachment; filename", u""},
  };
  for (const Case& row : kCases) EXPECT_EQ(CUtils::GetHeaderParameter(row.value, "filename"), row.name) << row.value;
}

TEST(Settings, ChangeTheForm) {
  std::string banners;
  sys::SetTraceSink([&](std::string_view text) { banners += text; });
  const Context other = NewContext({.split_encoded_words = false, .version = 25});
  NewContext();
  // The sink refers to a local string and must be gone before the test returns.
  sys::SetTraceSink(nullptr);
  EXPECT_EQ(banners, "::MIME SDK::version 25::::MIME SDK::version 29::");
  const Message message = com::Make<CMimeMessage>(other);
  message->AddHeader("Subject", std::u16string(130, u'\u20AC'));
  // With splitting, 130 such characters would give three words with blanks between them.
  EXPECT_EQ(message->FindHeader("Subject")->GetRawValue().find(' '), std::string::npos);
}

std::string Decoded(const std::string& encoding, const std::string& body) {
  return BodyOf(*LoadBytes("Content-Transfer-Encoding: " + encoding + "\r\n\r\n" + body));
}

TEST(Decoders, DecodeBodies) {
  struct Case {
    std::string encoding;
    std::string body;
    std::string bytes;
  };
  // "M" announces 45 bytes, and 60 characters of zero bits hold them.
  const std::string full_line = "M" + std::string(60, '`');
  // Base64 goes on behind padding, as "hellohi" shows, and a group may lie across line breaks.
  // "$86)C" announces 4 bytes but has characters for only 3 and no "`" at its end, so the line is
  // skipped.
  const Case kCases[] = {
      {"base64", "aGVsbG8=", "hello"},
      {"base64", "a\r\nGV\r\nsbG8=\r\naGk=", "hellohi"},
      {"base64", "a-G\0V*s"s, "hel"},
      {"base64", "aG=saA==", "h`,h"},
      {"base64", "aGVsbG8", "hello"},
      {"base64", "aGVsbA", "hell"},
      {"base64", "aGVsb", "hel"},
      {"quoted-printable", "a =\r\nb=3d=3D=x=\r\n", "a b===x=\r\n"},
      {"quoted-printable", "a=4", "a"},
      {"quoted-printable", "a= \t\r\nb= =41= c", "ab= A= c"},
      {"quoted", "=41", "=41"},
      {"b", "aGVsbG8=", "aGVsbG8="},
      {"Base64 ; x", "aGVsbG8=", "hello"},
      {"base64; x", "a text", "a text"},
      {std::string(100'000, ' ') + "base64", "a text", "a text"},
      {"quoted-printable-x", "=41", "A"},
      {"x-uue", full_line + "\r\n$86)C\r\n \r\n\r\n`\r\n#86)C\r\n%86)`", std::string(45, '\0') + "abcab@\0\0"s},
      {"8bit", "=41\xE4", "=41\xE4"},
  };
  for (const Case& row : kCases) EXPECT_EQ(Decoded(row.encoding, row.body), row.bytes) << row.body;
}

std::string Encoded(const std::string& encoding, std::string_view body, bool dot_stuffing = false) {
  const Message message = NewMessage();
  message->AddRawHeader("Content-Transfer-Encoding", encoding);
  SetBody(*message, body);
  const std::string mail = Saved(message, dot_stuffing);
  return mail.substr(mail.find("\n\n") + 2);
}

// The length at which these encoders break a line; in quoted-printable the "=" of the break comes
// on top.
const std::string kLine(76, 'a');

TEST(Encoders, EncodeBodies) {
  struct Case {
    const char* encoding;
    std::string body;
    std::string text;
  };
  // An escape is never cut: behind 75 letters "=E4" still goes on the line, which ends after it.
  // 57 bytes fill a line of Base64, so the 58th stands alone as "AA==". Uuencode takes 45 bytes a
  // line and closes with a line for none.
  const Case kCases[] = {
      {"quoted-printable", std::string(100, 'a'), kLine + "=\n" + std::string(24, 'a')},
      {"quoted-printable", kLine + "\r\n", kLine + "=\n\n"},
      {"quoted-printable", kLine.substr(1) + "\xE4z", kLine.substr(1) + "=E4=\nz"},
      {"quoted-printable", "a=\t \r\n\n\r.\rb\r", "a=3D\t \n=0A=0D.=0Db=0D"},
      {"quoted-printable", ".a\r\n.", ".a\n."},
      {"base64", std::string(58, '\0'), std::string(76, 'A') + "\nAA=="},
      {"base64", "hello", "aGVsbG8="},
      {"uuencode", "abcd", "$86)C9```\n`"},
      {"x-uue", std::string(46, '\0'), 'M' + std::string(60, '`') + "\n!````\n`"},
      {"7bit", ".\r\n.\n.", ".\n.<LF>."},
  };
  for (const Case& row : kCases) EXPECT_EQ(Encoded(row.encoding, row.body), row.text) << row.body;
}

// A dot is doubled where a line of the output begins, which includes the place behind a bare LF
// and behind a soft break. The CR in front of the other dot is encoded, so that one stays single.
// In uuencode the count itself can be the dot: 14 bytes are announced by character 32 + 14, which
// is ".".
TEST(Encoders, DoubleDotsForSmtp) {
  EXPECT_EQ(Encoded("7bit", ".a.\r\n.\n.", true), "..a.\n..<LF>..");
  EXPECT_EQ(Encoded("quoted-printable", ".a.\r\n." + std::string(75, 'a') + ".", true),
            "..a.\n.." + std::string(75, 'a') + "=\n..");
  EXPECT_EQ(Encoded("quoted-printable", "\r.", true), "=0D.");
  EXPECT_EQ(Encoded("uuencode", std::string(14, '\0'), true), ".." + std::string(20, '`') + "\n`");
}

TEST(Encoders, BodiesOfAnySizeComeBack) {
  std::string body;
  for (size_t i = 0; i < 300'000; ++i) body += char(i * i >> 7);
  for (const char* encoding : {"base64", "quoted-printable", "uuencode", "binary"}) {
    // 57 bytes make one line of Base64. 130815 is 57 * 2295 and also 45 * 2907, so it ends with a
    // full line in Base64 and in uuencode, and one byte more starts another.
    for (const size_t size : {0, 1, 56, 57, 58, 65536, 65537, 130815, 130816, 300'000}) {
      SCOPED_TRACE(encoding + std::to_string(size));
      const Message message = NewMessage();
      message->AddRawHeader("Content-Transfer-Encoding", encoding);
      SetBody(*message, body.substr(0, size));
      // Compared inside EXPECT_TRUE, so a failure doesn't print bodies of up to 300,000 bytes.
      EXPECT_TRUE(BodyOf(*LoadBytes(SavedBytes(message))) == body.substr(0, size));
    }
  }
}

}  // namespace
