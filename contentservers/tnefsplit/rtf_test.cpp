// Compressed RTF, and the text in it.
#include <gtest/gtest.h>

#include "contentservers/tnefsplit/rtf_stream.h"
#include "contentservers/tnefsplit/rtf_text.h"
#include "contentservers/tnefsplit/testing/message.h"
#include "platform/com/stream.h"

namespace {

using namespace tnefsplit;

using outlook::Bytes;
using outlook::CompressRtf;
using outlook::StoreRtf;

// What a whole stream gave: the result of the last read and all bytes up to then. Comparing both
// at once shows text that arrives before a failure.
struct Outcome {
  HRESULT result;
  std::string content;
  bool operator==(const Outcome&) const = default;
};
// Lets a failed expectation print the result in hexadecimal, as error codes are usually written.
std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
  return out << std::hex << outcome.result << " \"" << outcome.content << '"';
}

// To the end or the first failure, in reads of one size.
Outcome ReadBy(ULONG size, IStream& stream) {
  // The size must not be 0, as a read of nothing would look like the end.
  Outcome outcome{S_OK, {}};
  std::string piece(size, '\0');
  // The 1 just lets the loop begin; the stream sets the real count.
  for (ULONG read = 1; read > 0 && SUCCEEDED(outcome.result);) {
    outcome.result = stream.Read(piece.data(), size, &read);
    // Comes before the loop looks at the result, so bytes that arrive together with a failure are
    // kept.
    outcome.content.append(piece, 0, read);
  }
  return outcome;
}

// A failure to open gives its result with empty content, so tests need not tell it from a failure
// while reading.
Outcome Unpack(const std::string& compressed, ULONG read_size = 100) {
  com::Ptr<IStream> rtf;
  const HRESULT result = CCompressedRtfStream::Open(com::NewMemoryStream(compressed).get(), rtf.Out());
  return FAILED(result) ? Outcome{result, {}} : ReadBy(read_size, *rtf);
}

// The same for the visible text. A result of S_FALSE does not stop the reading, so it has to last
// until the final read to be seen.
Outcome TextOf(const std::string& compressed, DWORD code_page = 1252, ULONG read_size = 100) {
  com::Ptr<IStream> text;
  const HRESULT result = CRtfTextStream::Open(com::NewMemoryStream(compressed).get(), text.Out(), code_page);
  return FAILED(result) ? Outcome{result, {}} : ReadBy(read_size, *text);
}

TEST(CompressedRtfTest, GivesBackWhatWasCompressed) {
  // Comes to 6,890 characters (10 + 180 + 2,700 + 4,000), more than the dictionary's 4,096, so
  // that positions in it wrap around.
  std::string long_text;
  for (int i = 0; i < 2000; ++i) long_text += std::to_string(i);
  for (const std::string& rtf : {std::string(), std::string("{\\rtf1 Hello}"), std::string("12345678"), long_text}) {
    // One byte at a time splits every repeated run, and 5,000 bytes are more than the decoder's
    // input buffer holds.
    for (const ULONG size : {1u, 7u, 5000u}) {
      EXPECT_EQ(Unpack(CompressRtf(rtf), size), (Outcome{S_OK, rtf}));
      EXPECT_EQ(Unpack(StoreRtf(rtf), size), (Outcome{S_OK, rtf}));
    }
  }
}

// The examples of [MS-OXRTFCP]: what repeats lies in the text that every dictionary begins with, and in itself.
TEST(CompressedRtfTest, RepeatsWhatStoodBefore) {
  // The bytes 00 72 mean four characters from position 7 of the initial dictionary, "ansi". The
  // last two, 0F A0, point to position 250, where the next character would go (207 + 43), and this
  // marks the end.
  const std::string hello = {0x2D, 0x00,       0x00, 0x00,       0x2B,       0x00,       0x00,       0x00, 0x4C,
                             0x5A, 0x46,       0x75, char(0xF1), char(0xC5), char(0xC7), char(0xA7), 0x03, 0x00,
                             0x0A, 0x00,       0x72, 0x63,       0x70,       0x67,       0x31,       0x32, 0x35,
                             0x42, 0x32,       0x0A, char(0xF3), 0x20,       0x68,       0x65,       0x6C, 0x09,
                             0x00, 0x20,       0x62, 0x77,       0x05,       char(0xB0), 0x6C,       0x64, 0x7D,
                             0x0A, char(0x80), 0x0F, char(0xA0)};
  // The bytes 0D 6E mean 16 characters from position 214, where just the four of "WXYZ" stand so
  // far. The copy has to read what it has itself written.
  const std::string letters = {0x1A, 0x00, 0x00,       0x00,       0x1C, 0x00, 0x00, 0x00, 0x4C, 0x5A,
                               0x46, 0x75, char(0xE2), char(0xD4), 0x4B, 0x51, 0x41, 0x00, 0x04, 0x20,
                               0x57, 0x58, 0x59,       0x5A,       0x0D, 0x6E, 0x7D, 0x01, 0x0E, char(0xB0)};
  for (const ULONG size : {1u, 3u, 100u}) {
    EXPECT_EQ(Unpack(hello, size), (Outcome{S_OK, "{\\rtf1\\ansi\\ansicpg1252\\pard hello world}\r\n"}));
    EXPECT_EQ(Unpack(letters, size), (Outcome{S_OK, "{\\rtf1 WXYZWXYZWXYZWXYZWXYZ}"}));
  }
}

TEST(CompressedRtfTest, RefusesDamage) {
  const std::string good = CompressRtf("{\\rtf1 Hello}");
  // One byte short of the 16 that the header takes.
  EXPECT_EQ(Unpack(good.substr(0, 15)).result, MAPI_E_CORRUPT_DATA);
  EXPECT_EQ(Unpack("").result, MAPI_E_CORRUPT_DATA);
  // The first field is the compressed size, and this is the lowest value above the limit of
  // 0x7FFFFFFF.
  EXPECT_EQ(Unpack(Bytes(0x80000000, 4) + good.substr(4)).result, MAPI_E_CORRUPT_DATA);
  // Bytes 8 to 11 tell compressed from stored data, and this is neither.
  EXPECT_EQ(Unpack(good.substr(0, 8) + "ZZZZ" + good.substr(12)).result, MAPI_E_CORRUPT_DATA);
  // Four bytes of data are left behind the header. What they give still arrives, along with the
  // failure.
  EXPECT_EQ(Unpack(good.substr(0, 20)), (Outcome{E_ABORT, "{\\r"}));
  // A wrong checksum shows only at the end, after all of the text was given out.
  EXPECT_EQ(Unpack(good.substr(0, 12) + "sums" + good.substr(16)), (Outcome{E_ABORT, "{\\rtf1 Hello}"}));
}

// RTF and the text expected from it, in Windows-1252 where no other page is named.
struct TextCase {
  const char* rtf;
  const char* text;
  DWORD code_page = 1252;
};
const TextCase kTexts[] = {
    {R"({\rtf1{\fonttbl{\f0 Arial;}}Hello\par World})", "Hello\r\nWorld"},
    {R"({\rtf1 a\tab b\cell c\line d\row e})", "a\tb\tc\r\nd\r\ne"},
    {R"({\rtf1\bullet\emdash\endash\lquote\rquote\ldblquote\rdblquote})", "*--''\"\""},
    {R"({\rtf1 \{a\}\\b\~c\'41\'4!d})", "{a}\\b cAd"},
    {"{\\rtf1 one\r\ntwo\\'0dthree}", "onetwo\r\nthree"},
    {"out{\\rtf1 in}out", "in"},

    // What a reader does not see.
    {R"({\rtf1{\*\unknown hidden}\unknown shown})", "shown"},
    {R"({\rtf1{\info{\title T}}{\header H}{\pict 00}{\stylesheet{\s0 N;}}{\colortbl;}text{\*\bkmkstart b}})", "text"},
    {R"({\rtf1 a\bin5 }{}\b)", "a"},
    {R"({\rtf1 a\bin3 }{}b\bin-3 c})", "abc"},
    {R"({\rtf1 a{\*\objattph  }b})", "a b"},
    {R"({\rtf1 a\par-b\par-1c})", "a\r\n-b\r\nc"},

    // Characters of symbol fonts, and those that plain text does not have.
    {R"({\rtf1\'85\'99\'a9\'ae})", "...(tm)(c)(r)"},
    {R"({\rtf1{\fonttbl{\f0 Arial;}{\f1\fcharset2 Wingdings;}{\f2\fcharset2 Symbol;}}J\f1 J{\f0 J}\'e0\f2\'b7J})",
     "J:-)J-->*J"},
    {R"({\rtf1{\fonttbl{\f1 Wingdings Two;}}\f1 J})", "J"},
    {R"({\rtf1{\fonttbl{\f1\fnil\fcharset2{\*\panose 05000000000000000000}Wingdings;}}\f1 J})", ":-)"},
    {R"({\rtf1{\fonttbl{\f1\fcharset2 Wingdings;}}\deff1\plain J{\f0 J}K})", ":-)J:-|"},
    {R"({\rtf1{\field{\*\fldinst SYMBOL 74 \\f "Wingdings" \\s 11}{\fldrslt X}}})", ":-)X"},
    {R"({\rtf1{\field{\*\fldinst SYMBOL 74 \\f "Arial" \\s 11}}{\field{\*\fldinst HYPERLINK "x" }}y})", "y"},

    // Code pages.
    {R"({\rtf1{\fonttbl{\f1\fcharset204 Arial;}}\f1\'cf\'f0\f0\'e9})", "??\xE9"},
    {R"({\rtf1{\fonttbl{\f1\fcharset204 Arial;}}\f1\'cf\'f0\f0\'e9})", "\xCF\xF0\xE9", 1251},
    {R"({\rtf1{\fonttbl{\f1\fcharset204 Arial;}}\f1\'cf\'f0\f0\'e9})", "Пр\xC3\xA9", 65001},
    {R"({\rtf1{\fonttbl{\f1\fcharset128 Gothic;}}\f1\'83\'65\'83\'5c\'83\'7dx})", "テソマx", 65001},
    {R"({\rtf1{\fonttbl{\f1\fcharset222 Thai;}}\f1\'a9\'ae\'85})", "ฉฎ...", 65001},
    {R"({\rtf1{\fonttbl{\f1\fcharset222 Thai;}}\f1\'a9\'ae\'85})", "\xA9\xAE...", 874},
    {R"({\rtf1 \u8364?5{\uc2\u1055\'cf!\u233\par}\u233 ?})",
     "\x80"
     "5?\xE9\r\n\xE9"},
    {R"({\rtf1 \u-10179?\u-8704?{\uc0\u1055x}{\info\u1055?}\u-8704?})", "😀Пx", 65001},
    {R"({\rtf1\ansicpg65001{\fonttbl{\f0\fcharset0 Arial;}{\f1\fcharset2 Wingdings;}}\f0 \'e2\'80\'99\'c3\'a9\f1 J})",
     "’é:-)", 65001},
    {R"({\rtf1\ansicpg65001{\fonttbl{\f0\fcharset204 Arial;}}\f0\'cf\'f0})", "Пр", 65001},
};

TEST(RtfTextTest, ShowsWhatAReaderSees) {
  for (const TextCase& test : kTexts) {
    // Small reads end within "\r\n" and within characters of several bytes, which must not change
    // the text.
    for (const ULONG size : {1u, 3u, 4096u}) {
      const Outcome expected{S_OK, test.text};
      EXPECT_EQ(TextOf(CompressRtf(test.rtf), test.code_page, size), expected) << test.rtf << " by " << size;
      // Stored data takes another way through the decoder, and the text stream checks its checksum
      // field by itself.
      EXPECT_EQ(TextOf(StoreRtf(test.rtf), test.code_page, size), expected) << test.rtf << " by " << size;
    }
  }
}

TEST(RtfTextTest, WritesUtf16AndFallsBackForAnUnknownCodePage) {
  const std::string rtf = CompressRtf(R"({\rtf1{\fonttbl{\f1\fcharset204 Arial;}}a\f1\'cf})");
  // UTF-16 output has no byte meaning of its own, so "a", whose font is not in the table, is read
  // as 1252.
  EXPECT_EQ(TextOf(rtf, 1200), (Outcome{S_OK, outlook::Utf16(u"aП")}));
  // The text arrives in the installation's page instead. The expected literal is UTF-8, so the
  // test needs an installation that uses it.
  EXPECT_EQ(TextOf(rtf, 4711), (Outcome{S_FALSE, "aП"}));
}

TEST(RtfTextTest, RefusesDamage) {
  const std::string good = CompressRtf("{\\rtf1 Hello}");
  // Unlike the RTF stream, this one keeps an empty body apart from a damaged one.
  EXPECT_EQ(TextOf("").result, MAPI_E_NOT_FOUND);
  EXPECT_EQ(TextOf(good.substr(0, 15)).result, MAPI_E_CORRUPT_DATA);
  // The decoder's E_ABORT reaches the caller as corrupt data.
  EXPECT_EQ(TextOf(good.substr(0, 12) + "sums" + good.substr(16)).result, MAPI_E_CORRUPT_DATA);
  EXPECT_EQ(TextOf(good.substr(0, good.size() - 3)).result, MAPI_E_CORRUPT_DATA);
  // A star must be followed by a control word.
  EXPECT_EQ(TextOf(CompressRtf("{\\rtf1{\\* x}}")).result, MAPI_E_CORRUPT_DATA);
  // 10,000 open groups are accepted and one more is refused. The groups left open at the end are
  // no error.
  const std::string groups(10'000, '{');
  EXPECT_EQ(TextOf(CompressRtf(groups + "x}")), (Outcome{S_OK, "x"}));
  EXPECT_EQ(TextOf(CompressRtf("{" + groups + "x}")).result, MAPI_E_CORRUPT_DATA);
}

TEST(RtfTextTest, GivesTheSameTextForAnyReadSize) {
  // Two fonts with different code pages force a change of run at every hundredth round.
  std::string rtf = R"({\rtf1{\fonttbl{\f1\fcharset128 G;}{\f2\fcharset204 A;}})";
  for (int i = 0; i < 9000; ++i) rtf += i % 100 ? R"(\f1\'83\'65x)" : R"(\f2\'cf\par )";
  const std::string compressed = CompressRtf(rtf + "}");
  const Outcome whole = TextOf(compressed, 65001, 1 << 20);
  EXPECT_EQ(whole.result, S_OK);
  // Of 9,000 rounds, 8,910 give a three-byte character and "x", and 90 give a two-byte character
  // and "\r\n": four bytes each, 36,000 in all.
  EXPECT_EQ(whole.content.size(), 8910 * 4 + 90 * 4);
  // 16,385 is one more than the size at which a piece of text ends, so reads and pieces drift
  // apart.
  for (const ULONG size : {1u, 1000u, 16385u}) EXPECT_EQ(TextOf(compressed, 65001, size), whole) << size;
}

TEST(RtfTextTest, CopiesAsMuchAsIsAskedFor) {
  const std::string rtf = CompressRtf("{\\rtf1 Hello}");
  // The second size is far more than the text has; the copy then stops at the end and still
  // succeeds.
  for (const auto& [size, text] : {std::pair(3ULL, "Hel"), std::pair(0xFFFFFFFFULL, "Hello")}) {
    com::Ptr<IStream> stream;
    ASSERT_EQ(CRtfTextStream::Open(com::NewMemoryStream(rtf).get(), stream.Out(), 1252), S_OK);
    const com::Ptr<IStream> copy = com::NewMemoryStream();
    std::string content;
    EXPECT_EQ(stream->CopyTo(copy.get(), size, nullptr, nullptr), S_OK);
    EXPECT_EQ(com::ReadAll(copy.get(), &content), S_OK);
    EXPECT_EQ(content, text);
  }
}

}  // namespace
