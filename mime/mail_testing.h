// What the tests of the MIME library share: mails as text in, trees and bytes out.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "mime/message.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace mime_testing {

using com::Ptr;
using mime::CMimeEntity;
using mime::CMimeMessage;
using mime::Context;
using mime::Entity;
using Message = Ptr<CMimeMessage>;

// Every call sets up a context of its own, with the test folder for temporary files. A failure
// shows as a failed expectation, not as an exception.
inline Context NewContext(const mime::Settings& settings = {}) {
  Context context;
  EXPECT_EQ(mime::MimeLibInitW(text::FromUtf8(testing::TempDir()).c_str(), &context, settings), S_OK);
  return context;
}

inline Message NewMessage() {
  return com::Make<CMimeMessage>(NewContext());
}

// Tests write "\n" for the line breaks of a mail.
inline std::string Mail(std::string_view text) {
  std::string mail;
  // A CR in the text passes unchanged, so "\r\n" would become "\r\r\n". Tests that need exact line
  // breaks use LoadBytes.
  for (const char c : text) mail += c == '\n' ? "\r\n" : std::string(1, c);
  return mail;
}
// And the other way round; a lone CR or LF shows as such.
inline std::string Shown(std::string_view bytes) {
  std::string text;
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Takes a CRLF as one unit and steps over its second byte. "a\r\n\rb" shows as "a", a line
    // break, "<CR>b". At the last byte substr gives a single character, which cannot match.
    if (bytes.substr(i, 2) == "\r\n") {
      text += '\n';
      ++i;
    } else {
      text += bytes[i] == '\r' ? "<CR>" : bytes[i] == '\n' ? "<LF>" : std::string(1, bytes[i]);
    }
  }
  return text;
}

inline Message LoadBytes(std::string_view bytes) {
  const Message message = NewMessage();
  EXPECT_EQ(message->Load(com::NewMemoryStream(bytes).get()), S_OK);
  return message;
}
inline Message Load(std::string_view text) {
  return LoadBytes(Mail(text));
}

// Saving adds a Date field to a message without one, set to the current time. A test that compares
// the whole output therefore needs a Date in its mail.
inline std::string SavedBytes(const Message& message, bool dot_stuffing = false) {
  const Ptr<IStream> stream = com::NewMemoryStream();
  EXPECT_EQ(message->Save(stream.get(), dot_stuffing), S_OK);
  std::string bytes;
  EXPECT_EQ(com::ReadAll(stream.get(), &bytes), S_OK);
  return bytes;
}
inline std::string Saved(const Message& message, bool dot_stuffing = false) {
  return Shown(SavedBytes(message, dot_stuffing));
}

// The bytes must be those that the message was loaded from, after Mail() has converted them. A
// second call on the same message uses the copy kept from the first. The result is raw, with its
// CRLFs, to compare byte for byte.
inline std::string SavedChanges(const Message& message, std::string_view loaded) {
  const Ptr<IStream> stream = com::NewMemoryStream();
  EXPECT_EQ(message->SaveChanges(com::NewMemoryStream(loaded).get(), stream.get()), S_OK);
  std::string bytes;
  EXPECT_EQ(com::ReadAll(stream.get(), &bytes), S_OK);
  return bytes;
}

inline std::string BodyOf(CMimeEntity& entity) {
  Ptr<IStream> stream;
  EXPECT_EQ(entity.GetData(&stream), S_OK);
  std::string body;
  EXPECT_EQ(com::ReadAll(stream.get(), &body), S_OK);
  return body;
}
inline void SetBody(CMimeEntity& entity, std::string_view body) {
  Ptr<IStream> stream;
  EXPECT_EQ(entity.GetData(&stream), S_OK);
  // Without the cut, the end of a longer old body would stay behind the new one.
  EXPECT_EQ(stream->SetSize(0), S_OK);
  EXPECT_EQ(com::WriteAll(stream.get(), body), S_OK);
}

// `multipart/mixed[text/plain "Hello", application/pdf a.pdf "..."]`
inline std::string Tree(CMimeEntity& entity) {
  std::string tree = entity.GetContentType();
  if (entity.IsMultipart()) {
    std::string children;
    for (const Entity& child : entity.GetChildren()) {
      // Each walk over the tree also checks the links back to the parents, so a test that compares
      // trees covers them too.
      EXPECT_EQ(child->GetParent(), &entity);
      children += (children.empty() ? "" : ", ") + Tree(*child);
    }
    // Brackets appear even without children, which tells an empty multipart from a leaf.
    return tree + '[' + children + ']';
  }
  // Bodies are read for leaves alone; a multipart shows its children instead.
  if (!entity.GetFileName().empty()) tree += ' ' + text::ToUtf8(entity.GetFileName());
  return tree + " \"" + Shown(BodyOf(entity)) + '"';
}

}  // namespace mime_testing
