// The message model: what an entity says about itself, and what changes do to the tree.
#include "mime/body_stream.h"
#include "mime/mail_testing.h"

namespace {

using namespace mime_testing;

// Builds the entity through AddRawHeader instead of a load, so the answers come from the lazy
// reading of the field alone.
TEST(Entity, ReadsItsContentType) {
  struct Case {
    const char* field;
    const char* media_type;
    const char* charset;
    const char* boundary;
    bool is_multipart;
  };
  // The first of two parameters or two fields of a name counts. A charset without a semicolon
  // before it isn't a parameter, nor is one inside a quoted value. "text" without a subtype falls
  // back to text/plain, and a multipart reports no charset even when its field has one.
  const Case kCases[] = {
      {"X: 1", "text/plain", "", "", false},
      {"Content-Type:", "text/plain", "", "", false},
      {"Content-Type: ;", "text/plain", "", "", false},
      {"Content-Type: text/html ; Charset= \"utf-8\" ", "text/html", "utf-8", "", false},
      {"Content-Type: text/html; charset=utf-8 ; charset=x", "text/html", "utf-8", "", false},
      {"Content-Type: text/html; charset; charset-x=a; charset=x y", "text/html", "x", "", false},
      {"Content-Type: text/html charset=utf-8", "text/html", "", "", false},
      {"Content-Type: text", "text/plain", "", "", false},
      {"Content-Type: text / html, text/plain", "text/html", "", "", false},
      {"Content-Type: text/html; x=\"a;charset=b\"", "text/html", "", "", false},
      {"Content-Type: application/pdf; charset=utf-8", "application/pdf", "", "", false},
      {"Content-Type: Multipart/Mixed", "Multipart/Mixed", "", "", true},
      {"Content-Type: multipart/mixed; boundary=\"a b\"; charset=x", "multipart/mixed", "", "a b", true},
      {"Content-Type: multipart/mixed; boundary=abc ", "multipart/mixed", "", "abc", true},
      {"Content-Type: text/html; charset=x\r\nContent-Type: text/plain", "text/html", "x", "", false},
  };
  for (const Case& row : kCases) {
    SCOPED_TRACE(row.field);
    const Message message = NewMessage();
    const std::string field = row.field;
    for (size_t start = 0; start < field.size();) {
      // A row may hold several fields, parted by a line break. Without a further break the end is
      // the size of the text, and start = end + 2 then ends the loop.
      const size_t end = std::min(field.find("\r\n", start), field.size());
      const size_t colon = field.find(':', start);
      // The blank behind the colon is passed on as part of the raw value, so the reading has to
      // cope with it.
      message->AddRawHeader(field.substr(start, colon - start), field.substr(colon + 1, end - colon - 1));
      start = end + 2;
    }
    // Comes before GetBoundary, which returns what is stored and doesn't read the field itself.
    EXPECT_EQ(message->IsMultipart(), row.is_multipart);
    EXPECT_EQ(message->GetContentType(), row.media_type);
    EXPECT_EQ(message->GetCharset(), row.charset);
    EXPECT_EQ(message->GetBoundary(), row.boundary);
  }
}

// As a tag or a forward does with a subject.
TEST(Entity, AValueKeepsItsFormWhenTextIsPutBesideIt) {
  // The second word of kOdd names a charset that doesn't exist, so encoding the decoded text anew
  // could not bring back the same raw value. The blank at the end of kTag stands between two
  // encoded words and doesn't show.
  constexpr char kOdd[] = "=?iso-2022-jp?B?GyRCJCIbKEI=?= =?no-such?Q?=E4?=", kTag[] = "=?utf-8?B?W8O8XSA=?= ";
  // Rows with kOdd and with raw 8-bit text expect the old bytes unchanged in the middle. For "a"
  // behind an encoded tag the parting blank would show, so one word holds everything. An empty old
  // value leaves nothing to keep.
  const struct {
    std::string before;
    std::u16string front, back;
    std::string after;
  } cases[] = {
      {kOdd, u"[x] - ", u" - y", std::string("[x] - ") + kOdd + " - y"},
      {kOdd, u"[\u00FC] ", u"", kTag + std::string(kOdd)},
      {"a", u"[\u00FC] ", u"", "=?utf-8?B?W8O8XSBh?="},
      {"\xC3\xB1 \xFC", u"a ", u"b",
       "a \xC3\xB1 \xFC"
       "b"},
      {"", u"b", u"", "b"},
  };
  for (const auto& [before, front, back, after] : cases) {
    const Message message = NewMessage();
    message->AddRawHeader("Subject", before);
    mime::CHeaderField& subject = *message->FindHeader("Subject");
    // A string of its own, so it doesn't depend on the decoded copy that SetValue replaces.
    const std::u16string value = front + subject.GetValue() + back;
    subject.SetValue(value);
    EXPECT_EQ(subject.GetRawValue(), after);
    // SetValue has stored this value, so the raw text checked above is what tells which form was
    // chosen.
    EXPECT_EQ(subject.GetValue(), value);
  }
}

// Content-Disposition goes before Content-Type, and just the first field of each name is asked:
// the second row gives "t", not "x". A multipart has no file name even with a name parameter.
TEST(Entity, TakesItsFileNameFromTwoFields) {
  struct Case {
    const char* header;
    const char16_t* name;
  };
  const Case kCases[] = {
      {"Content-Type: a/b; name=t\nContent-Disposition: attachment; filename=d\n\n", u"d"},
      {"Content-Type: a/b; name=t\nContent-Type: a/b; name=x\nContent-Disposition: attachment\n\n", u"t"},
      {"Content-Disposition: attachment; filename=a\nContent-Disposition: attachment; filename=b\n\n", u"a"},
      {"Content-Type: multipart/mixed; boundary=b; name=t\n\n--b\n--b--\n", u""},
  };
  for (const Case& row : kCases) EXPECT_EQ(Load(row.header)->GetFileName(), row.name) << row.header;

  const Message message = Load(kCases[0].header);
  EXPECT_EQ(message->GetFileName(), u"d");
  // The name was looked up by the call before, so this change of the field no longer shows.
  message->SetRawHeader("Content-Disposition", "attachment; filename=other");
  EXPECT_EQ(message->GetFileName(), u"d");
}

TEST(Entity, ChangesFieldsByName) {
  const Message message = Load("A: 1\nB: 2\na: 3\n\n");
  // Changes "A: 1", the first match without regard to case, and leaves "a: 3" alone.
  message->SetHeader("a", u"\u00E4");
  message->AddHeader("B", u"4");
  message->SetHeader("c", u"5");
  EXPECT_EQ(message->GetHeader("A").front()->GetRawValue(), "=?utf-8?B?w6Q=?=");
  EXPECT_EQ(message->GetHeader("b").size(), 2u);
  EXPECT_TRUE(message->RemoveHeader("b"));
  EXPECT_TRUE(message->RemoveHeader("B"));
  EXPECT_FALSE(message->RemoveHeader("B"));
  // Three loaded fields, one more B and the new c make five; taking away both B fields leaves
  // three.
  EXPECT_EQ(message->GetHeaders().size(), 3u);

  const mime::Header field = message->GetHeader("a").back();
  EXPECT_EQ(field->GetValue(), u"3");
  // The value was decoded by the line before, so this also shows that a raw change drops the
  // decoded copy.
  field->SetRawValue("=?utf-8?q?=C3=A4?=");
  EXPECT_EQ(field->GetValue(), u"\u00E4");
}

TEST(Entity, AddsAndRemovesParts) {
  const Message message = NewMessage();
  // No field names a type yet, so the entity counts as text/plain and takes no parts. That answer
  // isn't kept: the field set next makes it a multipart.
  EXPECT_EQ(message->AddBodyPart("text/html"), nullptr);
  message->SetRawHeader("Content-Type", "multipart/alternative");
  message->AddBodyPart("");
  const Entity html = message->AddBodyPart("text/html");
  EXPECT_EQ(Tree(*message), "multipart/alternative[text/plain \"\", text/html \"\"]");
  // Two parts have the indexes 0 and 1, so 2 is the first that is refused.
  EXPECT_FALSE(message->RemoveBodyPart(2));
  EXPECT_TRUE(message->RemoveBodyPart(1));
  EXPECT_EQ(html->GetParent(), nullptr);
  // The part lives on through the pointer held here, and being asked for its body makes an empty
  // one.
  EXPECT_EQ(BodyOf(*html), "");
  EXPECT_EQ(Tree(*message), "multipart/alternative[text/plain \"\"]");
}

TEST(Attachments, RestructureWhatIsNotMixed) {
  const Message text = Load("Content-Type: text/html; name=a\nX: 1\nContent-X: 1\ncontent-x: 2\n\nHello");
  // Asked before the change, so that a name is already stored when the content moves into a child.
  EXPECT_EQ(text->GetFileName(), u"a");
  const Entity file = text->AddAttachment("application/pdf", u"b.pdf", false);
  SetBody(*file, "%PDF");
  // The entity is multipart/mixed by now, so this part joins the first two on the same level. It
  // has neither type nor name and gets no fields at all.
  text->AddAttachment("", u"", true);
  EXPECT_EQ(Tree(*text), "multipart/mixed[text/html a \"Hello\", application/pdf b.pdf \"%PDF\", text/plain \"\"]");
  // X stays and the new Content-Type joins it; the other three went to the first part.
  EXPECT_EQ(text->GetHeaders().size(), 2u);
  EXPECT_EQ(text->GetChildren()[0]->GetHeaders().size(), 3u);
  // Content-X came before content-x in the mail and must still do so in the part.
  EXPECT_EQ(text->GetChildren()[0]->FindHeader("Content-X")->GetRawValue(), "1");
  EXPECT_TRUE(text->GetChildren()[2]->GetHeaders().empty());

  const Message alternative = Load(
      "Content-Type: multipart/alternative; boundary=b\n\n--b\n\none\n--b\nContent-Type: text/html\n\ntwo\n--b--\n");
  alternative->AddAttachment("a/b", u"", false);
  EXPECT_EQ(Tree(*alternative),
            "multipart/mixed[multipart/alternative[text/plain \"one\", text/html \"two\"], a/b \"\"]");
  // Saving and loading once more shows that the new outer boundary and the inner one don't get
  // mixed up.
  EXPECT_EQ(Tree(*LoadBytes(SavedBytes(alternative))), Tree(*alternative));
}

TEST(Attachments, NamesComeBackAsTheyWere) {
  // A blank, a semicolon, a quote and a backslash each mean something inside a parameter, and the
  // umlaut isn't ASCII.
  for (const std::u16string name : {u"a b;c.txt", u"\u00E4.txt", u"a\"b\\c.txt", u"\\a.txt"}) {
    const Message message = Load("MIME-Version: 1.0\n\n");
    message->AddAttachment("a/b", name, true);
    const Message loaded = LoadBytes(SavedBytes(message));
    // The part at 0 is the loaded mail's own content, which moved there when the attachment was
    // added.
    const Entity part = loaded->GetChildren()[1];
    EXPECT_EQ(part->GetFileName(), name);
    part->RemoveHeader("Content-Disposition");
    // Without Content-Disposition the name must come from Content-Type. The part has stored its
    // name already, so a fresh load is needed to see that.
    EXPECT_EQ(LoadBytes(SavedBytes(loaded))->GetChildren()[1]->GetFileName(), name);
  }
  const Message message = Load("\n");
  const Entity part = message->AddAttachment("a/b", u"a.txt", true);
  EXPECT_EQ(part->FindHeader("Content-Disposition")->GetRawValue(), "inline; filename=\"a.txt\"");
  EXPECT_EQ(part->FindHeader("Content-Type")->GetRawValue(), "a/b; name=\"a.txt\"");
}

TEST(BodyStream, BehavesLikeAFile) {
  const Context context = NewContext();
  for (const ULONG size : {10u, 100'000u}) {  // in memory and in a file
    const Ptr<mime::CStreamOnFile> stream = com::Make<mime::CStreamOnFile>(*context);
    EXPECT_EQ(com::WriteAll(stream.get(), std::string(size, 'a')), S_OK);

    ULONGLONG position = 0;
    // The origins of a seek are 0, 1 and 2, so 3 names none.
    EXPECT_EQ(stream->Seek(0, 3, &position), E_INVALIDARG);
    // Growing the stream leaves the position where the writing ended. Shrinking it below that
    // pulls the position back to the new end: for 10 bytes it is 10 after the first SetSize and 5
    // after the second.
    EXPECT_EQ(stream->SetSize(size + 10), S_OK);
    EXPECT_EQ(stream->Seek(0, STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position, size);
    EXPECT_EQ(stream->SetSize(size - 5), S_OK);
    EXPECT_EQ(stream->Seek(0, STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position, size - 5);

    STATSTG status = {};
    EXPECT_EQ(stream->Stat(&status, STATFLAG_NONAME), S_OK);
    EXPECT_EQ(status.cbSize, size - 5);
    EXPECT_EQ(status.pwcsName, nullptr);
    EXPECT_EQ(stream->Stat(&status, STATFLAG_DEFAULT), S_OK);
    EXPECT_EQ(text::View(status.pwcsName), u"CStreamOnFile");
    // Stat hands out a name that the caller has to free; with STATFLAG_NONAME there is none.
    CoTaskMemFree(status.pwcsName);

    EXPECT_FALSE(Ptr<IStream>(stream).As<ISequentialStream>());
    EXPECT_TRUE(Ptr<IStream>(stream).As<IStream>());
    EXPECT_EQ(stream->CopyTo(nullptr, 1, nullptr, nullptr), E_POINTER);
    EXPECT_EQ(stream->LockRegion(0, 1, 0), E_NOTIMPL);
    EXPECT_EQ(stream->UnlockRegion(0, 1, 0), S_OK);
  }
}

}  // namespace
