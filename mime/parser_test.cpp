// Raw mails in, header fields and trees out.
#include "mime/doubts.h"
#include "mime/mail_testing.h"

namespace {

using namespace mime_testing;

// Every field as "name=raw value;".
std::string Fields(const CMimeEntity& entity) {
  // Each value ends in a semicolon, so blanks at its end show, and a repeated name appears as
  // often as it occurs: "A:  1 " gives "A= 1 ;". A mail without fields gives an empty text.
  std::string fields;
  for (const mime::Header& header : entity.GetHeaders()) {
    fields.append(header->GetName()).append("=").append(header->GetRawValue()).append(";");
  }
  return fields;
}

// A field counts only once its line has ended: ParseHeaders leaves its loop before storing a line
// at which the input stops, so "B: 2" without a break is dropped.
TEST(Parser, ReadsHeaderFields) {
  struct Case {
    const char* what;
    std::string mail;
    std::string fields;
  };
  // A line that is no field only marks where the text may begin. With "Subject: 1", "abc", "C: 3",
  // "Subject: 2" the mark stands behind one field. C has no weight and Subject is there already,
  // so the mark holds, two of the three fields are dropped again and reading resumes at "abc". In
  // the row with odd names the mark stands behind no field, but the Subject further down was
  // lacking so far, so the mark is lifted and E stays too.
  const Case kCases[] = {
      {"nothing", "", ""},
      {"the last line needs a break", "A: 1\nB: 2", "A=1;"},
      {"one blank behind the colon goes", "A:  1 \nB:\t2\nC:3\n\n", "A= 1 ;B=2;C=3;"},
      {"folded with a blank", "A: Hello\n world\n\n", "A=Hello world;"},
      {"folded with a tab", "A: Hello\n\tworld\n\n", "A=Hello world;"},
      {"folded with a tab and a blank", "A: Hello\n\t world\n\n", "A=Hello world;"},
      {"folded with a tab behind a blank", "A: Hello \n\tworld\n\n", "A=Hello world;"},
      {"folded at a comma", "A: a,\n\tb\n\n", "A=a, b;"},
      {"a single tab goes on", "A: 1\n\t\nB: 2\n\n", "A=1;B=2;"},
      {"a single tab within a field", "A: 1\n\t\n\t2\n\n", "A=1 2;"},
      {"a blank behind the name", "A \t: 1\n\n", "A=1;"},
      {"a name with a blank, with 8-bit characters, none, and no colon",
       "A b: 1\n\xC3\xA4: 1\n: 1\nabc\n d: 1\nE: 2\nSubject: 3\n\n", "E=2;Subject=3;"},
      {"a text follows them", "Subject: 1\nabc\nC: 3\nSubject: 2\n\n", "Subject=1;"},
      {"a line of a mailbox file", "From a Mon Jan  1\nA: 1\n\n", "A=1;"},
      {"below what a server has put there", "received: a\nFrom a Mon Jan  1\nA: 1\n\n", "received=a;A=1;"},
      {"comments go from content fields", "Content-Type: text/plain (a (b) c) ; charset=x (d)\n\n",
       "Content-Type=text/plain  ; charset=x ;"},
      {"but not in quotes", "Content-X: \"a(b)\" (c)\n\n", "Content-X=\"a(b)\" ;"},
      {"nor unmatched or escaped ones", "Content-X: a) \\(b\\) (c \\) d)e\n\n", "Content-X=a) \\(b\\) e;"},
      {"other fields keep them", "Subject: a (b)\n\n", "Subject=a (b);"},
  };
  for (const Case& row : kCases) {
    // All rows share one test, and EXPECT_EQ goes on after a failure, so the trace has to tell
    // which row failed.
    SCOPED_TRACE(row.what);
    EXPECT_EQ(Fields(*Load(row.mail)), row.fields);
  }
}

struct Case {
  const char* what;
  // A C string ends at its first zero byte, so a mail that contains one can't be a row here.
  const char* mail;
  // A multipart is its type with the parts in brackets, a leaf its type, then a file name if it
  // has one, then the decoded text in quotes. A CR LF pair shows as a plain line break, a lone CR
  // or LF as <CR> or <LF>.
  const char* tree;
};

void ExpectTrees(std::span<const Case> cases) {
  for (const Case& row : cases) {
    SCOPED_TRACE(row.what);
    EXPECT_EQ(Tree(*Load(row.mail)), row.tree);
  }
}

TEST(Parser, ReadsRawTextInTheMailsCharset) {
  // The bytes CD C9 D2 are three Cyrillic letters in KOI8-R. They are not valid UTF-8, and
  // NoteEncoding passes over UTF-16, so those rows fall back to Western letters. C3 A4 is valid
  // UTF-8 and is read as such in every row, even beside koi8-r.
  const std::pair<std::string, const char16_t*> kCases[] = {
      {"koi8-r", u"\u043C\u0438\u0440"}, {"us-ascii", u"\u00CD\u00C9\u00D2"}, {"utf-8", u"\u00CD\u00C9\u00D2"},
      {"utf-16", u"\u00CD\u00C9\u00D2"}, {"", u"\u00CD\u00C9\u00D2"},
  };
  for (const auto& [charset, text] : kCases) {
    // The charset stands behind the fields it applies to; this works because NoteEncoding runs
    // when the whole header has been read.
    const auto mail = Load("Subject: \xCD\xC9\xD2\nX: \xC3\xA4\nContent-Type: text/plain; charset=" + charset + "\n\n");
    EXPECT_EQ(mail->FindHeader("Subject")->GetValue(), text) << charset;
    EXPECT_EQ(mail->FindHeader("X")->GetValue(), u"\u00E4") << charset;
  }
}

TEST(Parser, ReadsTheTree) {
  // ParseBody writes a break in front of every line but the first, so the one before a delimiter
  // is never written: "one", an empty line and "--b" give "one\n". An unclosed part loses its last
  // break likewise, while a text that is the whole mail keeps it. In the uuencoded part "#" is 35
  // - 32 = 3 bytes, and "86)C" stands for 24, 22, 9 and 35, six bits each, which make "abc".
  const Case kCases[] = {
      {"nothing", "", "text/plain \"\""},
      {"a text", "A: 1\n\nHello\n.\n", "text/plain \"Hello\n.\n\""},
      {"parts without the breaks before delimiters",
       "Content-Type: multipart/mixed; boundary=\"b\"\n\npreamble\n--b\n\none\n\n--b\nA: 1\n\n--b--\nepilogue\n",
       "multipart/mixed[text/plain \"one\n\", text/plain \"\"]"},
      {"nested ones with an epilogue",
       "Content-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/related; boundary=i\n\n"
       "--i\n\none\n--i--\nepilogue\n--x\n--o\n\ntwo\n--o--\n",
       "multipart/mixed[multipart/related[text/plain \"one\"], text/plain \"two\"]"},
      {"not closed", "Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\n\ntwo\n",
       "multipart/mixed[text/plain \"one\", text/plain \"two\"]"},
      {"encoded",
       "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Transfer-Encoding: Base64 \n\naGVs\nbG8=\n"
       "--b\nContent-Transfer-Encoding: quoted-printable\n\na=\nb=3D=XY=c3=A4\n"
       "--b\nContent-Transfer-Encoding: x-uuencode\n\n#86)C\n`\n--b--\n",
       "multipart/mixed[text/plain \"hello\", text/plain \"ab==XY\xC3\xA4\", text/plain \"abc\"]"},
      {"without a boundary", "Content-Type: multipart/mixed\n\n--b\n\none\n--b--\n",
       "text/plain \"--b\n\none\n--b--\n\""},
      {"without a delimiter", "Content-Type: multipart/mixed; boundary=b\n\n--c\n\none\n",
       "text/plain \"--c\n\none\n\""},
  };
  ExpectTrees(kCases);
}

TEST(Parser, RecognisesDelimiterLines) {
  // With "b" and "bc" both open, "--bc" begins with either, and the longer one must win, or the
  // line would end the outer part. Of two equal boundaries the inner one takes "--b--" and is
  // popped, so that the next "--b" belongs to the outer one. Where an outer delimiter comes before
  // the first inner one, the search goes back to the start of the body, which becomes a text.
  const Case kCases[] = {
      {"blanks behind any of them",
       "Content-Type: multipart/mixed; boundary=b\n\n--b \n\none\n--b\t \n\ntwo\n--b-- \n--b\n\nthree\n",
       "multipart/mixed[text/plain \"one\", text/plain \"two\"]"},
      {"a CR behind the boundary", "Content-Type: multipart/mixed; boundary=\"b\r\"\n\n--b\n\none\n",
       "multipart/mixed[text/plain \"one\"]"},
      {"the longest boundary counts",
       "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: multipart/related; boundary=bc\n\n"
       "--bc\n\none\n--bc--\n--b\n\ntwo\n--b--\n",
       "multipart/mixed[multipart/related[text/plain \"one\"], text/plain \"two\"]"},
      {"the first can't be a closing one", "Content-Type: multipart/mixed; boundary=b\n\n--b--\n--b\n\none\n--b--\n",
       "multipart/mixed[text/plain \"one\"]"},
      {"an outer one ends a part that isn't closed",
       "Content-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/related; boundary=i\n\n"
       "--i\nContent-Transfer-Encoding: base64\n\nb25l\n--o\n\ntwo\n--o--\n",
       "multipart/mixed[multipart/related[text/plain \"one\"], text/plain \"two\"]"},
      {"an outer one ends a preamble",
       "Content-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/related; boundary=i\n\n"
       "preamble\n--o\n\ntwo\n--o--\n",
       "multipart/mixed[text/plain \"preamble\", text/plain \"two\"]"},
      {"an outer one ends a part without a boundary",
       "Content-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/related\n\none\n--o\n\ntwo\n--o--\n",
       "multipart/mixed[text/plain \"one\", text/plain \"two\"]"},
      {"a header without an end",
       "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Transfer-Encoding: 8bit\n--b\n"
       "Content-Transfer-Encoding: base64\n\naGVsbG8=\n--b\nA: 1\n--b--\n",
       "multipart/mixed[text/plain \"\", text/plain \"hello\", text/plain \"\"]"},
      {"the nearest one counts",
       "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: multipart/related; boundary=b\n\n"
       "--b\n\none\n--b--\n--b\n\ntwo\n--b--\n",
       "multipart/mixed[multipart/related[text/plain \"one\"], text/plain \"two\"]"},
  };
  ExpectTrees(kCases);
}

TEST(Parser, TakesUuencodedFilesOutOfAPlainMail) {
  // The mode fills places 6 to 8 and the name starts at 10, so "begin 644 " with its ten
  // characters has none, and the 8 in 648 is not octal. "begin 250 copies of it" passes that test,
  // but "please" is no data line, so the reader returns to the start and both lines stay text. In
  // "$86)C9   " the count is 4 and blanks stand for zero, which gives "abcd".
  const Case kCases[] = {
      {"two files",
       "Content-Type: text/html\n\none\nbegin 644 a b.txt\n#86)C\n`\nend\ntwo\nBEGIN 600 c\n`\nEND\n#86)C\n",
       "multipart/mixed[text/html \"one\ntwo\n#86)C\n\", application/octet-stream a b.txt \"abc\", "
       "application/octet-stream c \"\"]"},
      {"encoders that pad with blanks", "\nbegin 644 a\n$86)C9   \nend\n",
       "multipart/mixed[text/plain \"\", application/octet-stream a \"abcd\"]"},
      {"without an end", "\nbegin 644 a\n#86)C\n",
       "multipart/mixed[text/plain \"\", application/octet-stream a \"abc\"]"},
      {"a sentence", "\nbegin 250 copies of it\nplease\n", "text/plain \"begin 250 copies of it\nplease\n\""},
      {"no octal digits", "\nbegin 648 a\n`\nend\n", "text/plain \"begin 648 a\n`\nend\n\""},
      {"no name", "\nbegin 644 \n`\nend\n", "text/plain \"begin 644 \n`\nend\n\""},
      {"a binary mail", "Content-Transfer-Encoding: binary\n\nbegin 644 a\n`\nend\n",
       "text/plain \"begin 644 a\n`\nend\n\""},
  };
  ExpectTrees(kCases);
}

TEST(Parser, BinaryPartsKeepTheirLineBreaks) {
  // The same bytes stand in a binary part and in a plain one. The leading break is the empty line
  // that ends the mail's header.
  const std::string parts =
      "\r\n--b\r\nContent-Transfer-Encoding: binary\r\n\r\na\rb\nc\r\n--b\r\n\r\na\rb\nc\r\n--b--\r\n";
  // By lines, a lone LF ends a line and comes out as CR LF, while a lone CR stays. The second part
  // shows that the delimiter has switched binary reading off again.
  EXPECT_EQ(Tree(*LoadBytes("Content-Type: multipart/mixed; boundary=b\r\n" + parts)),
            "multipart/mixed[text/plain \"a<CR>b<LF>c\", text/plain \"a<CR>b\nc\"]");
  // So does a multipart that was given up, and what follows it is read by lines again.
  EXPECT_EQ(Tree(*Load("Content-Type: multipart/mixed; boundary=o\n\n--o\nContent-Type: multipart/mixed; "
                       "boundary=i\n\na\nb\n--o\n\na\rb\n--o--\n")),
            "multipart/mixed[text/plain \"a\nb\", text/plain \"a<CR>b\"]");
}

TEST(Parser, HasDoubtsWhereProgramsDiffer) {
  const std::string type = "Content-Type: ";
  // The bits must match exactly, so a doubt too many fails as well. Repeated fields are compared
  // without case and blanks, which makes the two text/html fields equal; in a multipart only the
  // blanks around the value go, so boundaries "b" and "B" differ.
  const std::pair<std::string, DWORD> cases[] = {
      {"Received: a\nFrom a Mon Jan  1\nFrom: b\n" + type + "text/html; charset=utf-8\n" + type +
           "text/html;charset=UTF-8\n\n",
       0},
      {"Subject: a\nFrom a Mon Jan  1\nFrom: b\n\n", mime::kLineAmongFields},
      {type + "text/html\n" + type + "text/plain\n\n", mime::kRepeatedField},
      {type + "multipart/mixed; boundary=b\n" + type + "multipart/mixed; boundary=B\n\n--b\n", mime::kRepeatedField},
      {"Content-Transfer-Encoding: base64\n\naGVsbG8=\n\n", 0},
      {"Content-Transfer-Encoding: base64\n\naGVsbG8=\n____\nA list's footer\n", mime::kTextBehindEnd},
  };
  for (const auto& [mail, doubts] : cases) EXPECT_EQ(Load(mail)->GetDoubts(), doubts) << mail;
}

TEST(Parser, AGivenUpMultipartIsATextInItsEncoding) {
  // No line begins with "--b", so the search returns to the body and the mail is read as one text.
  // Its transfer encoding still applies.
  const Message message = Load(
      "Content-Type: multipart/mixed; boundary=b\nContent-Type: text/html\nContent-Transfer-Encoding: base64\n\n"
      "aGVsbG8=\n");
  EXPECT_EQ(Tree(*message), "text/plain \"hello\"");
  // Only the first Content-Type is rewritten; the second stays as it came.
  EXPECT_EQ(Fields(*message), "Content-Type=text/plain;Content-Type=text/html;Content-Transfer-Encoding=base64;");
  EXPECT_NE(Saved(message).find("\n\naGVsbG8="), std::string::npos);
}

TEST(Parser, StandsBehindWhatItTook) {
  const std::string mail = Mail("Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b--\n");
  const Ptr<IStream> stream = com::NewMemoryStream("before" + mail + "after");
  // Loading starts where the stream stands, here behind the six bytes of "before".
  stream->Seek(6, STREAM_SEEK_SET, nullptr);
  const Message message = NewMessage();
  EXPECT_EQ(message->Load(stream.get()), S_OK);
  EXPECT_EQ(Tree(*message), "multipart/mixed[text/plain \"one\"]");
  ULONGLONG position = 0;
  stream->Seek(0, STREAM_SEEK_CUR, &position);
  // Parsing ends with the closing delimiter of the outermost multipart, so "after" must be left to
  // the caller, however far the reader looked ahead.
  EXPECT_EQ(position, 6 + mail.size());
}

// A stream that brings a few bytes at a time: every line break and delimiter is torn somewhere.
class SlowStream final : public com::StreamBase {
 public:
  SlowStream(std::string_view content, ULONG portion) : content_(com::NewMemoryStream(content)), portion_(portion) {}

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // Each read sets its own position, so none depends on where the last one ended.
    content_->Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr);
    // Fewer bytes than asked for do not mean the end here; only a read without any does.
    return content_->Read(data, std::min(size, portion_), read);
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  ULONGLONG Size() override { return 0; }

  const Ptr<IStream> content_;
  // At least 1, since with 0 every read would look like the end.
  const ULONG portion_;
};

TEST(Parser, ReadsSlowStreamsAndLongLines) {
  // The line of 300000 characters has to pass through ParseBody in pieces without breaks between
  // them. "--cb" starts like a delimiter but not with the boundary, so it stays text.
  const std::string mail =
      Mail("Subject: " + std::string(5000, 's') +
           "\nContent-Type: multipart/mixed; boundary=b\n\n--b\nContent-Transfer-Encoding: binary\n\na\rb\n" +
           std::string(300000, 'x') + "\n--b\n\n--cb\n\n--b--\n");
  const std::string tree = Tree(*LoadBytes(mail));
  EXPECT_EQ(tree, "multipart/mixed[text/plain \"a<CR>b\n" + std::string(300000, 'x') + "\", text/plain \"--cb\n\"]");
  // Portions of 1 to 3 bytes tear "--b" and CR LF at different places, while 1000 cuts the long
  // lines.
  for (const ULONG portion : {1, 2, 3, 1000}) {
    const Message message = NewMessage();
    EXPECT_EQ(message->Load(com::Make<SlowStream>(mail, portion).get()), S_OK);
    EXPECT_EQ(message->FindHeader("Subject")->GetRawValue().size(), 5000u);
    EXPECT_EQ(Tree(*message), tree);
  }
}

}  // namespace
