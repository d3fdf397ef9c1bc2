// Trees in, mails out, in the MIME form and the plain form.
#include <cstdlib>
#include <ctime>

#include "mime/mail_testing.h"
#include "platform/testing/clock.h"
#include "platform/testing/repeat.h"

namespace {

using testing_support::Repeat;

using namespace mime_testing;

// The folded text of one field.
std::string Written(const std::string& raw, const std::string& name = "To") {
  const Message message = NewMessage();
  // An empty Date keeps saving from adding one, so the text in front of the field is known.
  message->AddRawHeader("Date", "");
  message->AddRawHeader(name, raw);
  const std::string mail = Saved(message), before = "Date: \n" + name + ": ";
  // The two characters cut at the end are the field's break and the empty line behind the header.
  return mail.substr(before.size(), mail.size() - before.size() - 2);
}

TEST(Writer, FoldsLongFields) {
  const std::string nine_and_blank = "123456789 ";
  // 118 characters: the blank at offset 79 has 38 behind it, one too few for a fold.
  EXPECT_EQ(Written(Repeat(nine_and_blank, 11) + "12345678"), Repeat(nine_and_blank, 11) + "12345678");
  // At the first blank behind 79 characters, and not among the last 39.
  EXPECT_EQ(Written(Repeat(nine_and_blank, 20)), Repeat(nine_and_blank, 7) + "123456789\n " +
                                                     Repeat(nine_and_blank, 7) + "123456789\n " +
                                                     Repeat(nine_and_blank, 4));
  // The first comma past the limit is at offset 80, so nine groups stay on the line. The next
  // candidate, at offset 161, has only 18 characters behind it.
  EXPECT_EQ(Written(Repeat("12345678,", 20)), Repeat("12345678,", 9) + "\n\t" + Repeat("12345678,", 11));
  EXPECT_EQ(Written(Repeat("12345678,", 20), "Subject"), Repeat("12345678,", 20)) << "people would see the tab";
  // Blanks between quotes belong to the quoted text, so nothing is folded.
  EXPECT_EQ(Written('"' + Repeat(nine_and_blank, 20) + '"'), '"' + Repeat(nine_and_blank, 20) + '"');
  EXPECT_EQ(Written(std::string(200, 'a')), std::string(200, 'a'));
  // No line has blanks alone.
  const std::string blanks(200, ' '), address(80, 'a');
  // The fold comes at offset 79. The new line then holds only blanks up to the b, so no second
  // fold may follow among them.
  EXPECT_EQ(Written("a" + blanks + "b"), "a" + std::string(78, ' ') + "\n" + std::string(122, ' ') + "b");
  EXPECT_EQ(Written(address + "," + blanks + "b" + address), address + ",\n\t" + blanks + "b" + address);
  EXPECT_EQ(Written(address + blanks), address + blanks);
}

TEST(Writer, FoldedFieldsComeBack) {
  // The first fold falls at the comma at offset 83, where the writer adds a tab. Loading must drop
  // it again, and a second save must fold at the same places.
  const std::string list = Repeat("ann@example.com, bob@example.com, ", 20);
  const Message message = Load("To: " + list + "\nDate: 1\n\n");
  const std::string mail = SavedBytes(message);
  EXPECT_EQ(LoadBytes(mail)->FindHeader("To")->GetRawValue(), list);
  EXPECT_EQ(SavedBytes(LoadBytes(mail)), mail);
}

TEST(Writer, WritesTheMimeForm) {
  const std::string head = "Date: 1\nMIME-Version: 1.0\n";
  // Preamble, epilogues and the blank behind the first delimiter are read but not written again.
  // The encoded =41 comes out as a plain A.
  const Message message = Load(
      head +
      "Content-Type: multipart/mixed; boundary=o\n\npreamble\n--o \nContent-Type: multipart/related; boundary=i\n\n"
      "--i\nContent-Transfer-Encoding: quoted-printable\n\n=41\n--i--\nepilogue\n--o\nContent-Type: "
      "multipart/mixed; boundary=x\n\n--x\n\n--x--\n--o\n\ntwo\n\n--o--\nepilogue\n");
  // The second child loses its only part and must vanish from the output together with its
  // delimiter.
  message->GetChildren()[1]->RemoveBodyPart(size_t(0));
  const std::string written =
      head +
      "Content-Type: multipart/mixed; boundary=o\n\nThis is a multi-part message in MIME format.\n\n--o\n"
      "Content-Type: multipart/related; boundary=i\n\n\n--i\nContent-Transfer-Encoding: quoted-printable\n\nA\n--i--\n"
      "\n--o\n\ntwo\n\n--o--\n";
  EXPECT_EQ(Saved(message), written);
  EXPECT_EQ(Saved(Load(written)), written);

  // Ends once there is no part left to remove. The root is then an empty multipart itself, and not
  // even its header is written.
  while (message->RemoveBodyPart(size_t(0))) {
  }
  EXPECT_EQ(Saved(message), "");
}

TEST(Writer, MakesMissingBoundaries) {
  const Message message = NewMessage();
  message->AddRawHeader("Date", "1");
  message->AddRawHeader("Content-Type", "multipart/mixed");
  SetBody(*message->AddBodyPart("text/plain"), "one");
  const std::string mail = Saved(message);
  // The boundary made by the first save stays in the entity, so a second save gives the same text.
  EXPECT_EQ(Saved(message), mail);
  EXPECT_EQ(Tree(*Load(mail)), "multipart/mixed[text/plain \"one\"]");
  const std::string boundary = message->GetBoundary();
  // The last group has nine digits, not twelve, because the boundary is cut at 39 characters.
  EXPECT_THAT(boundary, testing::MatchesRegex("part__[0-9A-F]{8}_[0-9A-F]{4}_[0-9A-F]{4}_[0-9A-F]{4}_[0-9A-F]{9}"));
  EXPECT_NE(mail.find("Content-Type: multipart/mixed; boundary=\"" + boundary + "\"\n"), std::string::npos);
}

// Decoded text can hold what a filter has not seen as a part. It must not become one when it is written.
TEST(Writer, TextNeverBecomesADelimiter) {
  // 130,814 bytes: with the headers in front, the lines that look like delimiters come close to
  // the end of a 131,072-byte buffer.
  const std::string up_to_a_blocks_last_byte = Repeat("\r\n", 65407);
  // The 76 blanks fill a quoted-printable line, so a soft break can bring the text behind them to
  // the start of the next one.
  for (const std::string& before : {std::string(), std::string(76, ' '), up_to_a_blocks_last_byte}) {
    const Message message = Load(
        "MIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/mixed; "
        "boundary=i\n\n--i\nContent-Transfer-Encoding: quoted-printable\n\n--i--\n--o--\n");
    SetBody(*message->GetChildren()[0]->GetChildren()[0], before + "--O\r\n\r\n--i--\r\n--x\r\n--");
    // Compared inside EXPECT_TRUE, so a failure prints the length of `before` and not two huge
    // trees.
    EXPECT_TRUE(Tree(*LoadBytes(SavedBytes(message))) == Tree(*message)) << before.size();
  }
}

TEST(Writer, WritesThePlainForm) {
  const std::string parts =
      "Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n.\n\n--b\nContent-Type: application/pdf";
  const std::string pdf = "\n\nabc\n--b--\n";

  Message message = Load("Date: 1\nMIME-Version: 1.0\n" + parts + pdf);
  message->SetMimeFormatted(false);
  // The file is the second child, hence number 1. In its line `#` is 32 + 3, for three bytes, and
  // `86)C` is abc.
  EXPECT_EQ(Saved(message),
            "Date: 1\nContent-Type: multipart/mixed; boundary=b\n\none\n.\nbegin 666 ATT000001.dat\n#86)C\n`\nend\n\n");
  EXPECT_EQ(
      Saved(message, true),
      "Date: 1\nContent-Type: multipart/mixed; boundary=b\n\none\n..\nbegin 666 ATT000001.dat\n#86)C\n`\nend\n\n");

  // A named part makes the plain form drop the Content-Type, which stayed in the case above.
  message = Load("Date: 1\nMIME-Version: 1.0\n" + parts + "; name=a.pdf" + pdf);
  message->SetMimeFormatted(false);
  EXPECT_EQ(Saved(message), "Date: 1\n\none\n.\nbegin 666 a.pdf\n#86)C\n`\nend\n\n");

  // The text has no final break, so one is added before `begin`. The name is not ASCII and becomes
  // an encoded word.
  message = Load("Date: 1\nMIME-Version: 1.0\n\nwithout a break");
  SetBody(*message->AddAttachment("a/b", u"\u00E4", false), "abc");
  message->SetMimeFormatted(false);
  EXPECT_EQ(Saved(message), "Date: 1\n\nwithout a break\nbegin 666 =?utf-8?B?w6Q=?=\n#86)C\n`\nend\n\n");
}

// Without a MIME-Version field a mail is written plain, unless that would destroy what its header describes.
TEST(Writer, ChoosesTheFormByTheLoadedMail) {
  const char* const kKept[] = {
      "Date: 1\nContent-Type: text/html\n\n<p>\n",
      "Date: 1\nContent-Transfer-Encoding: base64\n\naGVsbG8=",
      "Date: 1\nContent-Transfer-Encoding: quoted-printable\n\n=C3=A4\n",
      "Date: 1\nContent-Type: multipart/mixed; boundary=b\n\nThis is a multi-part message in MIME format.\n\n--b\n\n"
      "one\n--b--\n",
  };
  // None of these has a MIME-Version, yet header and encoded body must come back unchanged.
  for (const char* mail : kKept) {
    const Message message = Load(mail);
    EXPECT_FALSE(message->GetMimeFormatted());
    EXPECT_EQ(Saved(message), mail);
  }
  // The uuencoded file is taken out of the text on loading, so it follows "two" when saved, with
  // the writer's own mode 666.
  EXPECT_EQ(Saved(Load("Date: 1\n\none\nbegin 644 a\n#86)C\n`\nend\ntwo\n")),
            "Date: 1\n\none\ntwo\nbegin 666 a\n#86)C\n`\nend\n\n");

  const Message message = Load(kKept[1]);
  // An explicit choice overrides the one made on loading: false writes the body decoded, true
  // encodes it again and adds MIME-Version.
  message->SetMimeFormatted(false);
  EXPECT_EQ(Saved(message), "Date: 1\nContent-Transfer-Encoding: base64\n\nhello");
  message->SetMimeFormatted(true);
  EXPECT_EQ(Saved(message), "Date: 1\nContent-Transfer-Encoding: base64\nMIME-Version: 1.0\n\naGVsbG8=");
  // A field added by hand in lower case must go as well.
  message->AddRawHeader("mime-version", "1.0");
  message->SetMimeFormatted(false);
  EXPECT_EQ(message->FindHeader("MIME-Version"), nullptr);
}

TEST(Writer, DoublesDotsInFieldNames) {
  const Message message = Load("Date: 1\n.a: 1\n\n");
  EXPECT_EQ(Saved(message, true), "Date: 1\n..a: 1\n\n");
  EXPECT_EQ(Saved(message), "Date: 1\n.a: 1\n\n");
}

TEST(Writer, AddsADate) {
  // The clock stands still at 20:12:54 UTC, so the rows differ only by their zone.
  const testing_support::TestClock clock(
      text::ToFileTime({.year = 2026, .month = 12, .day = 15, .hour = 20, .minute = 12, .second = 54}).value());
  struct Case {
    const char* zone;
    const char* date;
  };
  // In TZ strings a minus means east of UTC. December is winter time for CET, but summer time in
  // the last row, whose rule runs from September to February: 5:30 becomes 6:30, and 20:12 passes
  // midnight into Wednesday.
  const Case kCases[] = {
      {"UTC0", "Tue, 15 Dec 2026 20:12:54 +0000"},
      {"CET-1CEST,M3.5.0,M10.5.0/3", "Tue, 15 Dec 2026 21:12:54 +0100"},
      {"NST3:30", "Tue, 15 Dec 2026 16:42:54 -0330"},
      {"AAA-5:30BBB,M9.5.0,M2.5.0", "Wed, 16 Dec 2026 02:42:54 +0630"},
  };
  for (const Case& row : kCases) {
    setenv("TZ", row.zone, 1);
    tzset();
    const Message message = Load("\n");
    // Saved for its effect on the tree: the missing Date is added to the message itself.
    SavedBytes(message);
    EXPECT_EQ(message->FindHeader("Date")->GetRawValue(), row.date);
  }
}

}  // namespace
