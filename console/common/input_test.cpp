// What the console takes from people and from their files.
#include "console/common/ip_address.h"
#include "console/common/list_text.h"
#include "console/common/text_file.h"
#include "console/common/validation.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace std::literals;
using Texts = std::vector<std::u16string>;

// The text is printed with a failure, as all texts of a list share one line of code.
void Check(bool (*is_valid)(std::u16string_view), const Texts& good, const Texts& bad) {
  for (const auto& text : good) EXPECT_TRUE(is_valid(text)) << text::ToUtf8(text);
  for (const auto& text : bad) EXPECT_FALSE(is_valid(text)) << text::ToUtf8(text);
}

// Blanks around the name and one dot at its end are accepted. A label may hold hyphens but not
// begin or end with one, and may not be empty, so "a..b"-like names such as "a..com" fail.
TEST(ValidationTest, Domains) {
  Check(
      IsValidDomainW,
      {u"example", u" a.example.com\t", u"example.com.", u"my-shop.de", u"xn--bcher-kva.de", u"bücher.de"},
      {u"", u" ", u".com", u"-a.com", u"a-", u"a--", u"a-.com", u"a.-com", u"a..com", u"a..", u"a b", u"a_b", u"a. b"});
}

// Before the @ a dot may be doubled or come last, as in "a..b.@c", but not come first. A quoted
// name needs content and a closing quote. Letters beyond ASCII pass in the domain only: "é@b"
// fails where "bücher.de" is fine.
TEST(ValidationTest, Addresses) {
  Check(IsValidEmailAddressW,
        {u"a@b", u" ann.lee@example.com ", u"a..b.@c", u"\"ann lee\"@example.com", u"!#$%&'()+-^_@bücher.de",
         u"a@xn--p1ai"},
        {u"", u"@b", u"a@", u".a@b", u"a b@c", u"a@b.", u"a@-b", u"\"\"@b", u"\"a@b", u"é@b", u"*@b", u"a=b@c",
         u"a@b@c", u"a@b c", u"example.com"});
  Check(IsValidEmailOrDomainW, {u"a@b", u"example.com"}, {u"@b", u""});
  // This test is looser than the one for addresses: "*@*" passes here, while "*@b" is refused
  // there. An @ at the end still fails.
  Check(HasSingleAtSignW, {u"@ab", u"*@*"}, {u"@a", u"ab@", u"a@b@c", u"abc"});
}

TEST(ValidationTest, PathsAndHostNames) {
  // Only the characters are judged, so an empty path passes.
  Check(IsValidPathCharsW, {u"", u"/var/spam mail", u"c:\\spam"}, {u"a*", u"a?", u"\"a", u"<a", u"a>", u"a|b"});
  // The function takes narrow text, hence the conversion. Unlike a domain, a host name may not end
  // in a dot.
  Check([](std::u16string_view name) { return IsValidHostNameA(text::ToAnsi(name)); }, {u"a", u"mail-1.example.com"},
        {u"", u"-a", u"a.", u"a_b", u"aüa"});
}

// 4294967297 is 2^32 + 1 and would become a valid prefix of 1 if it were cut to 32 bits. "0x10"
// and "-1" fail because a prefix must be digits alone. One dot after an IPv4 address is accepted,
// a blank is not.
TEST(ValidationTest, IPAddresses) {
  Check(IsValidIPAddress,
        {u"192.0.2.7", u"192.0.2.0/24", u"1.2.3.4/32", u"1.2.3.4.", u"255.0.0.1", u"::", u"::1", u"2001:DB8::",
         u"1:2:3:4:5:6:7:8", u"::/128"},
        {u"",          u"/8",           u"1.2.3.4/-1",      u"1.2.3.4/",
         u"::1/x",     u"1.2.3.4/0x10", u"1.2.3.4/33",      u"1.2.3.4/4294967297",
         u"1.2.3.4 ",  u"1.2.3",        u"1.2.3.4.5",       u"1..3.4",
         u"1.2.3.300", u"example.com",  u"1:2:3:4:5:6:7::", u"1::2::3",
         u"::12345",   u"::g",          u"::/129",          u"::ffff:1.2.3.4"});
}

class TextFileTest : public testing::Test {
 protected:
  Texts LinesOf(std::string_view bytes) {
    EXPECT_TRUE(sys::ReplaceFile(path_, bytes));
    const std::u16string text = ReadTextFile(path_).value();
    const std::vector<std::u16string_view> lines = LinesIn(text);
    // The views point into `text`, which ends with this function, so they are copied into strings.
    return {lines.begin(), lines.end()};
  }

  testing_support::TestInstallation installation_;
  // Built from installation_, which must therefore be declared before it.
  const std::string path_ = installation_.folder() + "/list.txt";
};

TEST_F(TextFileTest, TheMarkTellsTheEncoding) {
  // The same two lines in UTF-8 with and without its mark, in a single-byte encoding (a lone E9 is
  // not valid UTF-8), and in UTF-16 of both byte orders. The odd byte "!" at the end of the fourth
  // is dropped. The sv suffix keeps the zero bytes in the literals.
  for (const std::string_view bytes : {"\xEF\xBB\xBF\xC3\xA9\r\nz"sv, "\xC3\xA9\r\nz"sv, "\xE9\r\nz"sv,
                                       "\xFF\xFE\xE9\0\r\0\n\0z\0!"sv, "\xFE\xFF\0\xE9\0\r\0\n\0z"sv})
    EXPECT_EQ(LinesOf(bytes), (Texts{u"é", u"z"})) << bytes;
}

TEST_F(TextFileTest, WhereLinesEnd) {
  EXPECT_EQ(LinesOf(""), Texts{u""});
  EXPECT_EQ(LinesOf("a\nb\r\n\nc\r\n"), (Texts{u"a", u"b", u"", u"c", u""}));
  // A lone \r ends a line and \r\n ends one, not two. So "a\r\r\n" gives "a" and an empty line,
  // and the last \r leaves an empty line behind it.
  EXPECT_EQ(LinesOf("a\r\r\nb\rc\r\nd\r"), (Texts{u"a", u"", u"b", u"c", u"d", u""}));
}

// Each case has a file, the entries read from it and the headings left out. Separators alone do
// not make a table: "a;b" above "c" and two greetings with commas stay whole, while "casino;"
// above "lottery" is split. Where the first column holds numbers, as under "No.", the words come
// from the second. Doubled quotes inside a quoted cell become single ones.
TEST_F(TextFileTest, WordsStandInTheFirstColumnOfATable) {
  const struct {
    std::string_view text;
    Texts words, left_out = {};
  } kCases[] = {
      {"casino;gambling\r\n\"free; now\";x\r\n;;\r\nlottery;\r\nloan\r\n",
       {u"casino", u"\"free; now\"", u"lottery", u"loan"}},
      {"Word or phrase\tAdded\rcasino\t2024\rdear friend\tx, y\r", {u"casino", u"dear friend"}, {u"Word or phrase"}},
      {"Keywords\n\"say \"\"hi\"\", Bob\"\n\"to be\", he said",
       {u"say \"hi\", Bob", u"\"to be\", he said"},
       {u"Keywords"}},
      {"sep=,\r\nW\xF6rter\ncasino,1\nlottery,2", {u"casino", u"lottery"}, {u"Wörter"}},
      {"casino;\nlottery", {u"casino", u"lottery"}},
      {"No.;Word;Since\n100;casino;May\n101;\"to be\";\n", {u"casino", u"\"to be\""}, {u"Word"}},
      {"Dear Sir, we\nHello, friend", {u"Dear Sir, we", u"Hello, friend"}},
      {"a;b\nc", {u"a;b", u"c"}},
      {"word", {u"word"}},
      {"<3 you\n", {u"<3 you"}},
      {" \n", {}},
  };
  for (const auto& test : kCases) {
    sys::ReplaceFile(path_, test.text);
    Texts left_out;
    EXPECT_EQ(ReadListLines(path_, &left_out), test.words) << test.text;
    EXPECT_EQ(left_out, test.left_out);
  }
  // Files that begin like an archive, a web page or an XML document are refused as a whole,
  // although "<3 you" above is read as text.
  for (const std::string_view other : {"PK\3\4\0"sv, "<HTML>\n<b>casino</b>"sv, "<?xml version='1.0'?>\n<a>"sv}) {
    sys::ReplaceFile(path_, other);
    EXPECT_FALSE(ReadListLines(path_, nullptr));
  }
}

TEST_F(TextFileTest, LoadingAppendsWholeLines) {
  std::u16string text = u">";
  EXPECT_FALSE(LoadTextFile(path_, &text));
  EXPECT_EQ(sys::LastError(), ERROR_FILE_NOT_FOUND);
  EXPECT_FALSE(LoadTextFile(installation_.folder(), &text));
  sys::ReplaceFile(path_, "one\0hidden\ntwo"sv);
  EXPECT_TRUE(LoadTextFile(path_, &text));
  // The text still begins with a single ">", so the two failed loads have added nothing. A zero
  // byte hides the rest of its own line but not the next line, and the last line gets the line end
  // that it lacked in the file.
  EXPECT_EQ(text, u">one\r\ntwo\r\n");
}

TEST_F(TextFileTest, TheMarkIsWrittenOnceWithTheFirstText) {
  TextFileWriter writer;
  ASSERT_TRUE(writer.Save(path_));
  // Without any text the file stays empty, even without the mark.
  EXPECT_EQ(sys::ReadWholeFile(path_), "");
  writer.WriteLine(u"é");
  writer.Write(u"z");
  ASSERT_TRUE(writer.Save(path_));
  // Saving does not use up the text or repeat the mark: two calls have written, and the mark
  // stands once in front. Only WriteLine adds a line end.
  EXPECT_EQ(sys::ReadWholeFile(path_), "\xEF\xBB\xBF\xC3\xA9\r\nz");
  // A file cannot serve as a folder, so nothing can be created below it.
  EXPECT_FALSE(writer.Save(path_ + "/below"));
}

}  // namespace
}  // namespace console
