// The language of command mail: its commands, its addresses, and the masking of its password.
#include <gtest/gtest.h>

#include "modules/dirrobot/extract_email.h"
#include "modules/dirrobot/guesses.h"
#include "modules/dirrobot/parser.h"
#include "modules/dirrobot/password_mask.h"
#include "platform/testing/clock.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace dirrobot {
namespace {

std::string Listed(const char* label, const std::vector<std::u16string>& texts) {
  std::string all;
  for (const std::u16string& text : texts) all += text::Format("%s[%S]", label, text);
  return all;
}

// Gives an error as "key(word) line:column", else the commands in a fixed order: blocked, allowed,
// body, subject, password, training. A password that comes first in the mail therefore stands
// behind the block entry in the expected text.
std::string Parsed(std::string_view utf8) {
  const std::u16string text = text::FromUtf8(utf8);
  CCmdParser parser;
  if (!parser.Parse(text)) {
    const SyntaxError& error = parser.error();
    return text::Format("%S(%S) %d:%d", error.key, error.word, error.line, error.column);
  }
  const Commands& it = parser.commands();
  // Indexed by the value of Training, so the order here has to follow that of the enum.
  constexpr const char* kTraining[] = {"", "spam", "good"};
  return Listed("block", it.blocked) + Listed("allow", it.allowed) + Listed("body", it.body_words) +
         Listed("subject", it.subject_words) + text::ToUtf8(it.password) + kTraining[int(it.training)];
}

TEST(CommandLanguage, ReadsCommandsOrTellsWhereItStopped) {
  // Lines and columns count from 1, and an error is often placed just behind the faulty word: in
  // "ADDSUBJECT: casino, ab" the word "ab" fills columns 21 and 22, and the error is at 23. A line
  // break does not end a command, so the second ADDBODY without a semicolon before it fails at
  // 2:1.
  const std::pair<const char*, const char*> cases[] = {
      {" \r\n", ""},
      {"PASSWORD : s3c/ret! ;\r\nADDBLIST:<*@example.net>;", "block[*@example.net]s3c/ret!"},
      {"ADDBLIST: eve@x.org<mailto:eve@x.org>; ADDBLIST: <*@y.org<mailto:*@y.org>>", "block[eve@x.org]block[*@y.org]"},
      {"ADDWLIST: eve@x.org\r\n<mailto:eve@x.org>;", "allow[eve@x.org]"},
      {"ADDWLIST: eve@x.org<mailto:eve@x.org", "ids_invalidemail() 1:37"},
      {"ADDWLIST: < MailTo : jürgen@bücher.example >", "allow[jürgen@bücher.example]"},
      {"ADDBLIST: a+b@x.org; ADDBLIST: \"Ann <ann@x.org>\"", "block[a+b@x.org]block[ann@x.org]"},
      {"ADDBODY:\u00A0one\u00A0, “two; words\", three;ADDSUBJECT: 四五六",
       "body[one]body[two; words]body[three]subject[四五六]"},
      {"ADDBODY: „eins; zwei“, «\u00A0un; deux\u00A0»", "body[eins; zwei]body[un; deux]"},
      {"ADDSUBJECT: casino, ab", "ids_shortkeyword() 1:23"},
      {"PASSWORD: x; ADDASSPAM \"anything; ADDBLIST: a@b", "xspam"},
      {"ADDASGOODMAIL\r\nDear all", "good"},
      {"ADDBLIST: <a+b@x.org>", "ids_invalidemail() 1:13"},
      {"ADDBLIST: <a @x.org>", "ids_invalidemail() 1:13"},
      {"ADDBLIST: <a@.org>", "ids_invalidemail() 1:14"},
      {"ADDBLIST: Ann <a@x.org>", "ids_invalidemail() 1:15"},
      {"ADDBODY: ab\r\n\r\nADDBLIST: a@x.org", "ids_shortkeyword() 1:12"},
      {"ADDBLIST: ann\r\nADDBODY: one", "ids_invalidemail() 1:14"},
      {"ADDBLST\r\n: a@x.org", "ids_unknowncommand(ADDBLST) 1:8"},
      {"ADDWLIST: \"a@x.org b@x.org\"", "ids_invalidemail() 1:28"},
      {"addblist: a@x.org", "ids_unknowncommand(addblist) 1:9"},
      {"ADDBODY: one;\r\n\r\n  ADDBODY b", "ids_expectedcolon() 3:11"},
      {"ADDBODY: one\r\nADDBODY: b", "ids_expectedeol() 2:1"},
      {"ADDBODY: one;;", "ids_commandsyntax() 1:14"},
      {"ADDBODY: \"a\nb", "ids_expectedquote() 2:2"},
      {"ADDBODY: one,", "() 1:14"},
      {"PASSWORD: \"\"", "() 1:13"},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(Parsed(text), result) << text;
  // The length of 15 is given so that the view reaches beyond the zero character, at which the
  // parser stops as at the end of the text.
  EXPECT_EQ(Parsed(std::string_view("ADDBODY: one\0 b", 15)), "body[one]");
}

TEST(CommandLanguage, FindsAddressesInLinearTime) {
  // In the first text the quoted name has no "@" behind it and yields nothing. In the second,
  // "c@d" is found inside its quotes, while quotes with a backslash or with nothing in them make
  // no local part.
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"\"Ann, A.\" <ann@x.org>,b\\c@y-z (c@_)", "[ann@x.org][b\\c@y-z][c@_]"},
      {u"\"a b\"@x \"c@d\" \"e\\f\"@x \"\"@x", "[\"a b\"@x][c@d]"},
      {u"a@@b c@-d @e f@", ""},
      {u"a@b@c ../x@y+z@w", "[a@b][../x@y][+z@w]"},
  };
  for (const auto& [text, found] : cases) EXPECT_EQ(Listed("", extractemail(text)), found);
  // Each text is a million characters of near misses, such as quotes that are not closed or a
  // domain that begins with a hyphen. No time is measured: a scan that began anew at each
  // character would show by a test that hardly ends.
  for (const std::u16string_view piece : {u"a", u"\"", u"\"a", u"a@-"}) {
    std::u16string text = u"\"";
    while (text.size() < 1'000'000) text += piece;
    EXPECT_TRUE(extractemail(text).empty());
  }
}

TEST(CommandLanguage, MasksWhatMayBeAPassword) {
  // Without a colon the mask runs to the end of the line. With one it passes over a semicolon that
  // may belong to the password, as in "se;cret", and ends before the semicolon that a further
  // command follows, even a misspelt one like ADDBLST. Quotes that are not closed hide all the
  // rest.
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"PASSWORD: secret; ADDBLST: a", "PASSWORD: *****; ADDBLST: a"},
      {u"oops\r\nPassword = my secret\r\nADDBODY: a", "oops\r\nPassword *****\r\nADDBODY: a"},
      {u"PASSWORD:\r\n se;cret;ADDBODY: a;password:x", "PASSWORD:\r\n *****;ADDBODY: a;password:*****"},
      {u"PASSWORD: “a; b\nc”; more", "PASSWORD: *****; more"},
      {u"PASSWORD: \"open; b\nc", "PASSWORD: *****"},
      {u"PASSWORD; secret; ADDBODY: a", "PASSWORD*****; ADDBODY: a"},
      {u"PASSWORD =\r\nsecret\r\nmore", "PASSWORD *****\r\nmore"},
      {u"PASSWORD: ", "PASSWORD: "},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(text::ToUtf8(MaskPasswords(text)), shown);
  // The second argument is a piece of the same text, and its place there decides: "cret" at 12
  // lies within the password and is hidden whole, while "WORD" at 18 lies behind it and stays.
  const std::u16string_view text = u"PASSWORD-se;cret; WORD";
  EXPECT_EQ(MaskPasswords(text, text.substr(0, 11)), u"PASSWORD*****");
  EXPECT_EQ(MaskPasswords(text, text.substr(12, 4)), u"*****");
  EXPECT_EQ(MaskPasswords(text, text.substr(18)), u"WORD");
}

}  // namespace
TEST(GuessesTest, APauseOfAnHourFollowsFiveWithinOne) {
  testing_support::TestClock clock(sys::Now());
  dirrobot::Guesses guesses;
  // Asks IsPause before each AddWrong, which drops the old tries and keeps a sixth from being
  // added during a pause. Returns whether the last try began one.
  const auto add = [&](int count) {
    bool begins = false;
    for (int i = 0; i < count; ++i) begins = !guesses.IsPause() && guesses.AddWrong();
    return begins;
  };
  // In milliseconds, as Sleep takes them, whereas Guesses counts in units of 100 nanoseconds.
  constexpr DWORD kHour = 3'600'000;
  EXPECT_FALSE(add(4));
  // After exactly an hour the first four no longer count, so the next four begin no pause either.
  clock.Sleep(kHour);
  EXPECT_FALSE(add(4));
  // One millisecond short of the hour these four still count, and one more makes five.
  clock.Sleep(kHour - 1);
  EXPECT_TRUE(add(1));
  // The pause is measured from the last wrong try, so it still holds although the other four are
  // almost two hours old.
  clock.Sleep(kHour - 1);
  EXPECT_TRUE(guesses.IsPause());
  clock.Sleep(1);
  EXPECT_FALSE(guesses.IsPause());
}

}  // namespace dirrobot
