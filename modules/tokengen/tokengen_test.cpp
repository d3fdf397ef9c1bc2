// The token text of a mail, to the byte.
#include "modules/tokengen/tokengen.h"

#include <gtest/gtest.h>

#include "mime/mimeobj/mimeobj.h"
#include "platform/ado/testing/streams.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

// Stands for a null token pointer, so a row of a table can expect "no text at all" and tell it
// from a text that is there but empty.
constexpr char kNoText[] = "(no text)";

std::string Part(const std::string& type, const std::string& content) {
  return "Content-Type: " + type + "\r\n\r\n" + content;
}

// Each part gets its own delimiter line, and "--b--" closes the whole. A multipart inside another
// needs a different boundary, or the outer one's delimiter would cut it short.
std::string Mixed(const std::vector<std::string>& parts, const std::string& boundary = "b",
                  const std::string& kind = "mixed") {
  std::string content;
  for (const std::string& part : parts) content += "--" + boundary + "\r\n" + part + "\r\n";
  return Part("multipart/" + kind + "; boundary=" + boundary, content + "--" + boundary + "--\r\n");
}

// The text part comes first and gives the body "Hi"; the second part is what the case is about.
// Its default content, a control character, adds nothing to the expected texts, so the size can
// vary alone.
std::string WithFile(const std::string& type, size_t size = 1, char content = '\1') {
  return Mixed({Part("text/plain", "Hi"), Part(type, std::string(size, content))});
}

class Tokengen : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(generator_.Init(), S_OK); }

  // The length starts at 7 so that a Generate that leaves it untouched is noticed: without a text
  // it has to be 0, also after a failure.
  std::string TextOf(IUnknown* mail, StreamOption option, HRESULT expected = S_OK) {
    char* tokens = nullptr;
    ULONG length = 7;
    EXPECT_EQ(generator_.Generate(mail, &tokens, &length, option, true), expected);
    // The copy ends at the first zero. If a zero from the mail stood inside the text, the length
    // would be more than text.size() + 1, and the next check would fail.
    const std::string text = tokens ? tokens : kNoText;
    EXPECT_EQ(length, tokens ? text.size() + 1 : 0);
    generator_.FreeBuffer(tokens, length);
    return text;
  }
  // The temporary stream lives until the whole expression is done, so the raw pointer holds for
  // the entire call.
  std::string TextOf(const std::string& mail) {
    return TextOf(com::NewMemoryStream(mail).get(), StreamOption::kStream);
  }

  // Declared before the generator, so it is there before the generator is made and goes only after
  // it.
  testing_support::TestInstallation installation_;
  CTokengen generator_;
};

// In "bt0$0$1.htm" the second digit is the class of the body's size, and the next number counts
// the files. A single file adds its ending there; two files give "bt0$0$2" without one. Each file
// then has a btA token with its ending and a btB token that adds the class of its size: 2000 bytes
// give 1, 2001 give 2 and 250,001 give 9.
TEST_F(Tokengen, ComposesTheText) {
  const std::string plain = Part("text/plain", "plain"), html = Part("text/html", "<b>rich</b>");
  // In the case with the blanks, "a" and 49,151 blanks fill exactly three blocks. The expected
  // 16,385 blanks fit the 16,383 of the first block and one for each of the two that hold nothing
  // else.
  constexpr size_t kBlock = 16 * 1024;  // that is read at once
  const std::string long_body(3000, 'y');
  // Has the boundary "i" because it also stands inside a mail whose boundary is "b".
  const std::string alternative = Mixed({plain, html}, "i", "alternative");
  // Some expected texts are split into two literals because a hex escape takes every hex digit
  // that follows: "\xBFab" would be one escape, not a byte and two letters.
  const struct {
    std::string mail;
    std::string text;
  } cases[] = {
      {"Subject: Our offer for you today\r\n" +
           Mixed({Part("text/plain", long_body), Part("application/pdf; name=offer.pdf", std::string(40'000, '\1'))}),
       "bt5$9 bt5$9$1 bt5$9$1.pdf btA.pdf btB.pdf6 Our offer for you today " + long_body},
      // The subject.
      {"Subject: a\r\n\r\nHi", "bt0$0 a Hi"},
      {"Subject: a b c\r\n\r\nHi", "bt1$0 a b c Hi"},
      {"Subject: one  two three\r\nSubject: other\r\n\r\n", "bt3$0 one  two three "},
      {"Subject: =?iso-8859-1?Q?gr=FC=DF?=\r\n\r\nHi", "bt1$0 grüß Hi"},
      {"Subject: " + std::string(100, 's') + "\r\n\r\nHi", "bt1$0 " + std::string(100, 's') + " Hi"},
      {"Subject: " + std::string(101, 's') + "\r\n\r\nHi", "bt1$0 " + std::string(99, 's') + "  Hi"},
      {"Subject: =?utf-8?b?AG9uZQ==?= two three\r\n\r\nHi", "bt3$0 one two three Hi"},
      // The body is what people see.
      {alternative, "bt0$0  rich"},
      {Mixed({plain, html}), "bt0$0  plain\frich"},
      {Mixed({Part("TEXT/Plain; name=notes.txt", "notes"), plain, html}), "bt0$0  notes\fplain\nrich"},
      {Mixed({"Content-Disposition: attachment\r\n" + Part("text/plain", "notes"), plain, html}),
       "bt0$0  plain\frich\fnotes"},
      {Part("x-text/plainer", "odd"), "bt0$0  odd"},
      {Mixed({Part("image/gif", "GIF\1")}), kNoText},
      {Mixed({plain, Part("message/rfc822", alternative)}),
       "bt0$0 bt0$0$1 bt0$0$1rfc82 btArfc82 btBrfc821  plain\frich"},
      // Its encoding.
      {Part("text/plain; charset=koi8-r", "\xD0\xD2\xC9\xD7\xC5\xD4"), "bt0$0  привет"},
      {Part("text/plain; charset=iso-2022-jp", "\x1B$BF|K\\\x1B(B"), "bt0$0  日本"},
      {Part("text/plain; charset=unheard-of", "gr\xFC\xDF"), "bt0$0  grüß"},
      {Part("text/plain; charset=us-ascii", "größer"), "bt0$0  größer"},
      {"Content-Transfer-Encoding: base64\r\n" + Part("text/plain", "AGEAYg=="), "bt0$0  ab"},
      {"Content-Transfer-Encoding: base64\r\n" + Part("text/plain; charset=utf-16", "/v8AYQBi"),
       "bt0$0  \xEF\xBB\xBF"
       "ab"},
      {Part("text/html", "<meta charset=koi8-r>\xD0\xD2"), "bt0$0  пр"},
      // Links and hidden texts have marks in front, and nobody else can set these.
      {Part("text/html", "<a href='&quot;&gt;&lt;!--'>gr&uuml;&szlig;</a> <i hidden>x</i>&lt;p>\x1F<img src=b>"),
       "bt0$0  grüß <p>\x1E\"><!--\x1E"
       "b\x1Fgrüß x<p>\r\n"},
      {"Subject: \x1EHi \f<!--\r\n\r\na\x1F\f\x1Ez <p>", "bt1$0 Hi  <!-- a z <p>"},
      // Much of a long text is read, and blanks take no room.
      {Part("text/plain", "a" + std::string(3 * kBlock - 1, ' ') + std::string(200'001, 'y')),
       "bt0$9  a" + std::string(kBlock + 1, ' ') + std::string(200'001, 'y')},
      // Attachments.
      {WithFile("text/html; name=page.htm", 1, 'x'), "bt0$0 bt0$0$1 bt0$0$1.htm btA.htm btB.htm1  Hi\fx"},
      {WithFile("a/b; name=archive.tar.GZ", 2000), "bt0$0 bt0$0$1 bt0$0$1.GZ btA.GZ btB.GZ1  Hi"},
      {WithFile("a/b; name=photo.jpeg2000", 2001), "bt0$0 bt0$0$1 bt0$0$1.jpeg btA.jpeg btB.jpeg2  Hi"},
      {WithFile("a/b; name=README", 250'001), "bt0$0 bt0$0$1 bt0$0$1 btA btB9  Hi"},
      {WithFile("application/octet-stream"), "bt0$0 bt0$0$1 bt0$0$1octet btAoctet btBoctet1  Hi"},
      {Mixed({plain, Part("image/gif", "\1"), Part("message/rfc822", "A: b\r\n\r\nc")}),
       "bt0$0 bt0$0$2 btAgif btBgif1 btArfc82 btBrfc821  plain\fc"},
  };
  // The mail is cut in the message of a failure, since some have 200,000 bytes and more.
  for (const auto& [mail, text] : cases) EXPECT_EQ(TextOf(mail), text) << mail.substr(0, 200);
}

// The pairs stand on both sides of each limit: 100, 200, 500 and 1000 bytes still belong to the
// lower class.
TEST_F(Tokengen, ClassesTheBodyByItsSize) {
  const std::pair<size_t, char> cases[] = {{100, '0'}, {101, '1'}, {200, '1'},  {201, '2'},
                                           {500, '2'}, {501, '5'}, {1000, '5'}, {1001, '9'}};
  // The mail has no subject, so its text starts with "bt0$" and the digit of the size is at index
  // 4.
  for (const auto& [size, digit] : cases) EXPECT_EQ(TextOf("A: b\r\n\r\n" + std::string(size, 'y'))[4], digit) << size;
}

TEST_F(Tokengen, TheTokensForTheShapeCanBeSwitchedOff) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\AttCheck");
  key.SetNumber(u"enable_bayesian_check", 2);
  // The fixture has already called Init, before the value was in the registry, so the setting is
  // taken up by a second call.
  generator_.Init();
  EXPECT_EQ(TextOf("Subject: Hello\r\n" + WithFile("image/gif")), "Hello Hi");
}

TEST_F(Tokengen, TakesAMailInEachFormAndRefusesTheWrongOne) {
  const auto stream = com::NewMemoryStream("Subject: Hello\r\n\r\nHi");
  DWORD context = 0;
  com::Check(InitA(sys::TempFolder().c_str(), &context));
  com::Ptr<IMimeMessage> parsed;
  com::Check(CreateMimeMessage(context, parsed.Out()));
  // Load reads the very stream that is handed over below as kStream, so that call gets a stream
  // that has been used before.
  com::Check(parsed->Load(stream.get()));
  const auto ado_stream = ado::NewStream();
  ado_stream->Open();
  // Writing leaves the position at the end of the stream; the generator still has to find the
  // whole mail.
  ado_stream->WriteText(u"Subject: Hello\r\n\r\nHi");

  EXPECT_EQ(TextOf(parsed.get(), StreamOption::kMimeMessage), "bt1$0 Hello Hi");
  EXPECT_EQ(TextOf(stream.get(), StreamOption::kStream), "bt1$0 Hello Hi");
  EXPECT_EQ(TextOf(ado_stream.get(), StreamOption::kAdoStream), "bt1$0 Hello Hi");

  EXPECT_EQ(TextOf(stream.get(), StreamOption::kMimeMessage, E_FAIL), kNoText);
  EXPECT_EQ(TextOf(parsed.get(), StreamOption::kStream, E_FAIL), kNoText);
  EXPECT_EQ(TextOf(parsed.get(), StreamOption::kAdoStream, E_NOINTERFACE), kNoText);
  // After UnInit even a mail in the right form is refused. The fixture's destructor then meets a
  // generator that is already shut down.
  generator_.UnInit();
  EXPECT_EQ(TextOf(stream.get(), StreamOption::kStream, E_FAIL), kNoText);
  Uninit(context);
}

}  // namespace
