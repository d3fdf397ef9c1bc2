// A loaded mail is changed and saved: what differs from the mail that came is the change, and nothing else.
#include <functional>

#include "mime/mail_testing.h"

namespace {

using namespace mime_testing;

// Of its three parts, part 0 is plain text, part 1 holds a part with a header but no body, and
// part 2 has the Base64 of "two" cut across two lines. The blank in front of a colon, the folded
// subject, the comment behind the boundary, the line without a colon and the blank behind a
// delimiter would hardly survive if anything unchanged were composed anew, so a comparison of the
// bytes shows it.
const char kParts[] =
    "From  : ann@x\nsubject:Hello\n\tworld\nContent-Type: multipart/mixed;\n boundary=b (comment)\nno field\n\n"
    "preamble\n--b \nContent-Type: text/plain;  charset=us-ascii\nContent-Transfer-Encoding: 7bit\n\none\n"
    "--b\nContent-Type: multipart/related; boundary=i\n\n--i\nA:1\n--i--\ninner epilogue\n"
    "--b\nContent-Transfer-Encoding: base64\n\ndH\ndv\n\n--b--\nepilogue";
// A text with a uuencoded file in its midst: "#" announces 3 bytes and "86)C" holds them, "abc".
const char kFiles[] = "Content-Type:text/plain\nSubject: a\n\none\nbegin 644 a\n#86)C\n`\nend\ntwo\n";

CMimeEntity& Part(CMimeEntity& entity, size_t index) {
  return *entity.GetChildren().at(index);
}

// Each change is made to a freshly loaded mail, and the whole output is compared, so a stray byte
// anywhere fails the case.
TEST(ChangeWriter, WritesNothingButTheChange) {
  const struct {
    const char* what;
    std::string mail;
    std::function<void(CMimeMessage&)> change;
    // The first occurrence of `before` is replaced, so it must be long enough not to match earlier
    // in the mail. Two empty strings replace nothing at the start, which demands the mail back
    // byte by byte.
    std::string before, after;  // the one place that differs
  } cases[] = {
      {"only read", kParts, [](auto& m) { Tree(m); }, "", ""},
      {"a field", kParts, [](auto& m) { m.SetHeader("Subject", u"new"); }, "subject:Hello\n\tworld", "subject: new"},
      {"the same value", "MIME-Version:1.0\n\n", [](auto& m) { m.SetMimeFormatted(true); }, "", ""},
      {"a new field", kParts, [](auto& m) { m.AddHeader("X", u"1"); }, "no field", "X: 1\nno field"},
      {"fields less", "A: 1\nB:2\na: 3\n 4\n\n", [](auto& m) { m.RemoveHeaders("A"); }, "A: 1\nB:2\na: 3\n 4", "B:2"},
      {"a header that is cut off", "A: 1\n 2", [](auto& m) { m.AddHeader("X", u"1"); }, "2", "2\nX: 1\n"},
      {"no header", "\nbody", [](auto& m) { m.AddHeader("X", u"1"); }, "\nbody", "X: 1\n\nbody"},
      {"a body", kParts, [](auto& m) { SetBody(Part(m, 0), "new\n"); }, "one", "new<LF>"},
      {"an encoded body", kParts, [](auto& m) { SetBody(Part(m, 2), "new"); }, "dH\ndv\n", "bmV3"},
      {"a body where none was", kParts, [](auto& m) { SetBody(Part(Part(m, 1), 0), "new"); }, "A:1\n", "A:1\n\nnew\n"},
      {"the mail's own body", "A:1\n\nold\n", [](auto& m) { SetBody(m, "new\r\n"); }, "old", "new"},
      {"an encoding", kParts, [](auto& m) { Part(m, 0).SetHeader("Content-Transfer-Encoding", u"base64"); },
       "7bit\n\none", "base64\n\nb25l"},
      {"a part's field", kParts, [](auto& m) { Part(m, 2).AddHeader("X", u"1"); }, "base64\n", "base64\nX: 1\n"},
      {"a part less", kParts, [](auto& m) { m.RemoveBodyPart(size_t(2)); },
       "--b\nContent-Transfer-Encoding: base64\n\ndH\ndv\n\n", ""},
      {"a part more", kParts, [](auto& m) { SetBody(*Part(m, 1).AddBodyPart("a/b"), "new"); }, "--i--",
       "--i\nContent-Type: a/b\n\nnew\n--i--"},
      {"a multipart that is read as text", "Content-Type: multipart/mixed\n\n--b\n",
       [](auto& m) { m.AddHeader("X", u"1"); }, "mixed\n", "mixed\nX: 1\n"},
      {"a text with files", kFiles, [](auto& m) { m.SetHeader("Subject", u"b"); }, "Subject: a", "Subject: b"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const Message message = Load(c.mail);
    c.change(*message);
    const std::string expected = std::string(c.mail).replace(c.mail.find(c.before), c.before.size(), c.after);
    EXPECT_EQ(Shown(SavedChanges(message, Mail(c.mail))), expected);
    // The second save gets other bytes in place of the mail and must still give the same result.
    EXPECT_EQ(Shown(SavedChanges(message, "the caller has overwritten it")), expected);
  }
}

// Here the change turns the old body into a part of a new multipart. It must move there as it was
// written: "=61" may not come out as "a", nor may "--b " lose its blank, though both would read
// the same.
TEST(ChangeWriter, KeepsTheBytesOfWhatBecomesAPart) {
  const std::string encoded = "Content-Transfer-Encoding: quoted-printable\n\n=61\n";
  const auto attach = [](CMimeMessage& m) { SetBody(*m.AddAttachment("a/b", u"c", false), "new"); };
  const struct {
    std::string mail;
    std::function<void(CMimeMessage&)> change;
    std::string kept;
  } cases[] = {
      {encoded, attach, encoded},
      {"Content-Type: multipart/signed; boundary=b\n\n--b \nA:1\n\none\n--b--", attach, "--b \nA:1\n\none\n--b--"},
      {kFiles, [](auto& m) { SetBody(Part(m, 0), "new"); }, "begin 644 a\n#86)C\n`\nend\n"},
      {kFiles, [](auto& m) { Part(m, 0).SetHeader("Content-Type", u"text/plain; charset=utf-8"); },
       "begin 644 a\n#86)C\n`\nend\n"},
  };
  for (const auto& c : cases) {
    const Message message = Load(c.mail);
    c.change(*message);
    const std::string saved = SavedChanges(message, Mail(c.mail));
    EXPECT_THAT(Shown(saved), testing::AllOf(testing::HasSubstr(c.kept), testing::HasSubstr("MIME-Version: 1.0\n")));
    // Matching substrings don't prove that the new structure is sound, so the saved mail is loaded
    // again and must give the same tree.
    EXPECT_EQ(Tree(*LoadBytes(saved)), Tree(*message));
  }
}

TEST(ChangeWriter, WritesQuotedPrintableByItsRules) {
  const std::string header = "Content-Transfer-Encoding: quoted-printable\n\n";
  const Message message = Load(header);
  // Lines have at most 76 characters with the "=" that breaks them. Behind 74 letters "=E4" would
  // reach 77, so it moves to the next line; there 3 + 72 = 75 leave room for the "=" alone.
  const std::string a(74, 'a'), b(72, 'b');
  // Behind that break "--b" would start a line and could pass for a delimiter, hence "=2D". A
  // blank or tab that ends a line or the body is encoded, as are CR and LF that don't form a pair.
  SetBody(*message, a + "\xE4" + b + "--b \r\n\r\r\n\n.\t");
  EXPECT_EQ(Shown(SavedChanges(message, Mail(header))), header + a + "=\n=E4" + b + "=\n=2D-b=20\n=0D\n=0A.=09");
}

}  // namespace
