// Tests of the formatter of message texts.
#include "platform/text/format.h"

#include <gtest/gtest.h>

#include "platform/text/convert.h"

namespace text {
namespace {

struct Case {
  std::string_view format;
  std::vector<Arg> args;
  std::string_view result;
};

const void* const kPointer = reinterpret_cast<const void*>(0x7FFF1234ABCD);

const Case kCases[] = {
    // Whole numbers: 32 bits unless the format says otherwise.
    {"%d %i %u", {-1, -2, -1}, "-1 -2 4294967295"},
    {"%ld %lu %08lX", {0xCDCDCDCD, 0xCDCDCDCD, HRESULT(0x80004005)}, "-842150451 3452816845 80004005"},
    {"%d %X", {0x1'0000'0005LL, 0x1'0000'00FFLL}, "5 FF"},
    {"%hd %hu %04hX", {0x1FFFF, 0x1FFFF, -2}, "-1 65535 FFFE"},
    {"%I64d %lld %I64u %I64X",
     {-5'000'000'000LL, -1, ~0ULL, ~0ULL},
     "-5000000000 -1 18446744073709551615 FFFFFFFFFFFFFFFF"},
    {"%d", {INT32_MIN}, "-2147483648"},
    {"%#x %#X %#X %#o %o", {0x1f, 0x1f, 0, 8, 8}, "0x1f 0X1F 0 010 10"},
    {"[%5d] [%-5d] [%05d] [%+d] [% d] [%+05d]",
     {42, 42, -42, 42, 42, 42},
     "[   42] [42   ] [-0042] [+42] [ 42] [+0042]"},
    {"%2.2d %.2d %0.8lu %08.3d [%.0d] %0#010X", {7, 123, 5, 7, 0, 0x1F}, "07 123 00000005      007 [] 0X0000001F"},
    {"[%*d] [%-*d] [%*d] [%.*s]", {4, 1, 4, 2, -4, 3, 2, "abc"}, "[   1] [2   ] [3   ] [ab]"},

    // Text of either width, whatever the conversion's own is.
    {"%s %S %ls %hs %ws", {"narrow", "narrow", u"wide", u"wide", "narrow"}, "narrow narrow wide wide narrow"},
    {"%s|%S",
     {u"Grüße 😀",
      "Gr\xC3\xBC\xC3\x9F"
      "e"},
     "Grüße 😀|Grüße"},
    {"%03s.%03s", {"7", u"12"}, "007.012"},
    {"[%5s] [%-5s] [%-05s] [%5s]", {"ab", u"ab", "ab", u"abcdefg"}, "[   ab] [ab   ] [ab   ] [abcdefg]"},
    {"[%.3s] [%.3s] [%5.1s] [%.0s]", {"abcdef", u"abcdef", "abc", "abc"}, "[abc] [abc] [    a] []"},
    {"%s %S [%8s]",
     {static_cast<const char*>(nullptr), static_cast<const char16_t*>(nullptr), nullptr},
     "(null) (null) [  (null)]"},
    {"%c%C%c%c%-3c|%C|", {'a', 'b', u'c', 100, 'e', u'€'}, "abcde  |€|"},
    {"%s", {"100%s %n %d"}, "100%s %n %d"},

    // Pointers.
    {"%p", {kPointer}, "00007FFF1234ABCD"},
    {"%p", {nullptr}, "0000000000000000"},
    {"this[0x%X] %u", {kPointer, kPointer}, "this[0x1234ABCD] 305441741"},

    // Real numbers.
    {"%f %.2f %.0f %5.1lf|%-6.1f|%06.1f", {1.5, 2.345678, 2.5, 1.25, 1.5, -1.5}, "1.500000 2.35 2   1.2|1.5   |-001.5"},
    {"%e %.1E %g %g %G", {12345.678, 0.00012, 0.0001, 1e20, 1e-10}, "1.234568e+04 1.2E-04 0.0001 1e+20 1E-10"},
    {"%.1f", {1e300 * 1e300}, "inf"},

    // What doesn't fit is harmless.
    {"%d %s", {1}, "1 "},
    {"[%5d] %d %s %f %c", {}, "[]    "},
    {"%d", {1, "surplus"}, "1"},
    {"%s %S %s %s", {5, 0xCDCDCDCD, -1, 0.5}, "5 3452816845 -1 0.5"},
    {"%d %08lX %.1d %f %c %p", {"text", u"text", "text", "text", "text", "text"}, "text 0000text text text text text"},
    {"%f %d", {3, 2.5}, "3 2.5"},
    {"%s", {kPointer}, "00007FFF1234ABCD"},
    {"%*d", {"x", 5}, "5"},
    {"100% 5%% %n %y %5", {1}, "100% 5% %n %y %5"},
    {"%", {1}, "%"},
    {"%I6 %l", {1}, "%I6 %l"},
};

TEST(Format, EveryConversionInBothWidths) {
  for (const Case& c : kCases) {
    EXPECT_EQ(FormatArgs(c.format, c.args), c.result) << c.format;
    EXPECT_EQ(FormatArgs(FromUtf8(c.format), c.args), FromUtf8(c.result)) << c.format;
  }
}

TEST(Format, TextsForPeopleShowWhatHasNoArgument) {
  const Arg args[] = {Arg(u"ann"), Arg(5)};
  EXPECT_EQ(FormatArgs(u"%s: 100%%, %-3d%05ld of %S 20% off", args, Missing::kAsWritten),
            u"ann: 100%, 5  %05ld of %S 20% off");
}

TEST(Format, PrecisionCutsEightBitTextAtWholeCharacters) {
  EXPECT_EQ(Format("%.2s|%.2S|%.3s", "a\xC3\xBC", u"aü", "a\xC3\xBC"), "a|a|a\xC3\xBC");
  EXPECT_EQ(Format(u"%.2s|%.2S", u"aüb",
                   "a\xC3\xBC"
                   "b"),
            u"aü|aü");
}

TEST(Format, LongResultsAreWhole) {
  const std::string longer(3000, 'x');
  EXPECT_EQ(Format("%s-%s-%600d", longer, u"b", 7), longer + "-b-" + std::string(599, ' ') + "7");
  const std::string two = std::string(511, 'a') + std::string(513, 'b');
  EXPECT_EQ(Format(u"%s%s", two.substr(0, 511), FromUtf8(two.substr(511))), FromUtf8(two));
  EXPECT_LT(Format("%*d%.*d%.*f", 2'000'000'000, 1, 2'000'000'000, 1, 2'000'000'000, 1.0).size(), 200'000u);
}

TEST(Format, IntoABufferIsCutAndTerminated) {
  const struct {
    size_t room;
    std::string_view format;
    std::string_view result;
  } cases[] = {
      {0, "%s", "~~~~~~~~"},        {1, "%s", ""},          {3, "%s", "a"},  // "ü" would need two more bytes
      {4, "%s", "a\xC3\xBC"},       {7, "%s", "a\xC3\xBC"}, {8, "%s", "a\xC3\xBC\xF0\x9F\x98\x80"},
      {5, "%%%d and more", "%7 a"}, {6, "%-9d", "7    "},
  };
  for (const auto& c : cases) {
    char buffer[9] = "~~~~~~~~";
    const bool number = c.format.find('d') != c.format.npos;
    const Arg args[] = {number ? Arg(7) : Arg(u"aü😀")};
    const size_t size = FormatArgsTo(buffer, c.room, c.format, args);
    EXPECT_EQ(std::string_view(buffer), c.result) << c.room;
    EXPECT_EQ(size, c.room == 0 ? 0 : c.result.size()) << c.room;
    EXPECT_TRUE(c.room == 8 || buffer[c.room] == '~') << c.room;
  }
  char16_t wide[4];
  EXPECT_EQ(FormatTo(wide, 4, u"%d", 12345), 3u);
  EXPECT_EQ(std::u16string_view(wide), u"123");
}

}  // namespace
}  // namespace text
