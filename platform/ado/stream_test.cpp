// Tests of the stream object: bytes, lines of text and a message's content.
#include "platform/ado/stream.h"

#include <gtest/gtest.h>

#include "platform/ado/ado.h"
#include "platform/ado/testing/streams.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"

namespace {

using ado::StreamType;

// Gives the code of the error that the call raises, or S_OK when it raises none.
template <class Call>
HRESULT CodeOf(Call call) {
  return com::Guard([&] {
    call();
    return S_OK;
  });
}

com::Ptr<_Stream> BinaryStream(std::string_view bytes) {
  com::Ptr<_Stream> stream = ado::NewStream();
  stream->Open();
  // A new stream is for text, so the type has to change before bytes are written. Going back to 0
  // afterwards lets a test change the type again.
  stream->SetType(StreamType::kBinary);
  stream->Write(com::BytesToVariant(bytes));
  stream->SetPosition(0);
  return stream;
}

TEST(AdoStream, HoldsBytesAndLinesOfText) {
  // Longer than the pieces in which ReadText fetches a line, so several have to be joined.
  const std::string long_line(5000, 'x');
  const com::Ptr<_Stream> stream = BinaryStream("M\xC3\xBCller\r\n" + long_line + "\r\nno \n end");
  stream->SetType(StreamType::kText);
  EXPECT_EQ(stream->ReadText(), u"Müller");
  // The ü takes two bytes: seven for the word and two for CR LF.
  EXPECT_EQ(stream->Position(), 9);
  EXPECT_EQ(stream->ReadText().size(), long_line.size());
  // A lone LF ends no line.
  EXPECT_EQ(stream->ReadText(), u"no \n end");
  EXPECT_EQ(stream->ReadText(), u"");
  EXPECT_EQ(stream->Position(), stream->Size());

  stream->SetPosition(0);
  stream->SetCharset(u"us-ascii");
  // Four bytes are overwritten, M, both of the ü and one l, which leaves "Molller" and its CR LF.
  // SetEOS then cuts the stream at 9.
  stream->WriteText(u"Moll");
  stream->SetPosition(9);
  stream->SetEOS();
  stream->SetPosition(0);
  stream->SetType(StreamType::kBinary);
  EXPECT_EQ(com::BytesOf(stream->Read(3)), "Mol");
  EXPECT_EQ(com::BytesOf(stream->Read(100)), "ller\r\n");
  EXPECT_EQ(stream->Read(100).vt, VT_NULL);

  std::string bytes;
  EXPECT_EQ(com::ReadAll(stream.As<IStream>().get(), &bytes), S_OK);
  EXPECT_EQ(bytes, "Molller\r\n");
}

TEST(AdoStream, RefusesWhatItsStateDoesNotAllow) {
  const com::Ptr<_Stream> closed = ado::NewStream();
  // A new stream is already of the text type, so it is the missing content that is reported.
  EXPECT_EQ(CodeOf([&] { closed->ReadText(); }), ado::kObjectClosed);

  const com::Ptr<_Stream> stream = BinaryStream("abc");
  EXPECT_EQ(CodeOf([&] { stream->Open(); }), ado::kObjectOpen);
  EXPECT_EQ(CodeOf([&] { stream->ReadText(); }), ado::kNotAllowed);
  EXPECT_EQ(CodeOf([&] { stream->Write(com::Variant(u"text")); }), ado::kInvalidArgument);
  EXPECT_EQ(CodeOf([&] { stream->SetCharset(u"utf-16"); }), ado::kInvalidArgument);
  stream->SetPosition(1);
  EXPECT_EQ(CodeOf([&] { stream->SetType(StreamType::kText); }), ado::kNotAllowed);
}

TEST(AdoStream, OfAMessageChangesTheMail) {
  const com::Ptr<IStream> mail = com::NewMemoryStream("To: ann\r\n\r\nHello");
  const com::Ptr<IMessage> message = ado::NewMessage(mail);
  const com::Ptr<_Stream> stream = message->GetStream();
  // Behind "To: ", where bob replaces the three bytes of ann.
  stream->SetPosition(4);
  stream->WriteText(u"bob");
  stream->Flush();
  // A second stream starts at 0 again and sees what the first one wrote.
  EXPECT_EQ(message->GetStream()->ReadText(), u"To: bob");
  std::string content;
  com::ReadAll(mail.get(), &content);
  EXPECT_EQ(content, "To: bob\r\n\r\nHello");
}

}  // namespace
