// Tests of writing mail into the pickup folder, whole or not at all.
#include "platform/smtp/pickup.h"

#include <gmock/gmock.h>

#include <unistd.h>

#include "platform/com/stream.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

using smtp::PutIntoPickupFolder;
using testing::ElementsAre;
using testing::IsEmpty;

// GoogleTest makes a new fixture for each test, so each one has its own installation and starts
// without mail from the others.
class PickupTest : public testing::Test {
 protected:
  // A file that can't be read counts as an empty text, so it still shows up where a test expects
  // no files.
  std::vector<std::string> Contents() const {
    std::vector<std::string> contents;
    for (const sys::FoundFile& file : sys::FindFiles(smtp::PickupFolder(), "*").value_or(std::vector<sys::FoundFile>()))
      contents.push_back(sys::ReadWholeFile(sys::JoinPath(smtp::PickupFolder(), file.name)).value_or(""));
    return contents;
  }

  const testing_support::TestInstallation installation_;
  const smtp::Envelope envelope_ = {"ann@example.org", {"bob@example.com", "cy@example.com"}};
};

TEST_F(PickupTest, WritesEnvelopeAndMessage) {
  // The first line looks like an envelope field, and a bare LF, a lone dot, a zero and 0xFF
  // follow: all must arrive unchanged. The length of 36 takes in the literal's closing zero.
  const std::string message = std::string("X-Receiver: eve@example.com\n\r\n.\r\n\0\xFF", 36);
  const com::Ptr<IStream> stream = com::NewMemoryStream(message);
  // The stream stands at its end, yet the whole message is expected in the file.
  stream->Seek(0, STREAM_SEEK_END, nullptr);
  ASSERT_EQ(PutIntoPickupFolder(envelope_, stream.get(), "PREFIX"), S_OK);
  EXPECT_THAT(Contents(), ElementsAre("x-sender:ann@example.org\r\nx-receiver:bob@example.com\r\n"
                                      "x-receiver:cy@example.com\r\nx-orvel-smtp: end\r\n" +
                                      message));
  EXPECT_EQ(sys::FindFiles(smtp::PickupFolder(), "PREFIX*.eml")->size(), 1u);
}

TEST_F(PickupTest, RefusesAddressesThatAnEnvelopeCannotHold) {
  const com::Ptr<IStream> stream = com::NewMemoryStream("\r\nx");
  // In turn: no receiver, an empty one, a line break that would add a receiver, a control
  // character in the sender, and one character more than the 256 allowed.
  const smtp::Envelope refused[] = {
      {"ann@example.org", {}},
      {"ann@example.org", {""}},
      {"ann@example.org", {"bob@example.com", "cy@example.com\r\nx-receiver:eve@example.com"}},
      {"ann@example.org\n", {"bob@example.com"}},
      {"ann@example.org", {std::string(257, 'a')}},
  };
  for (const smtp::Envelope& envelope : refused) EXPECT_EQ(PutIntoPickupFolder(envelope, stream.get()), E_INVALIDARG);
  EXPECT_THAT(Contents(), IsEmpty());
  // The limit itself is still accepted, and an empty sender is written as "<>".
  EXPECT_EQ(PutIntoPickupFolder({"", {std::string(256, 'a')}}, stream.get()), S_OK);
  EXPECT_THAT(Contents(), ElementsAre(testing::StartsWith("x-sender:<>\r\n")));
}

TEST_F(PickupTest, LeavesNothingWhenItFails) {
  const com::Ptr<IStream> stream = com::NewMemoryStream(std::string(100'000, 'x'));
  {
    // The message has 100,000 bytes, more than the 70,000 given here, so the failure comes while
    // the file is being written.
    const testing_support::FullDisk full(70'000);
    EXPECT_EQ(PutIntoPickupFolder(envelope_, stream.get()), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  }
  EXPECT_THAT(Contents(), IsEmpty());
  EXPECT_EQ(PutIntoPickupFolder(envelope_, nullptr), E_POINTER);

  sys::RemoveFolder(smtp::PickupFolder());
  // With a file in the folder's place, the folder can't be made.
  sys::ReplaceFile(smtp::PickupFolder(), "in the way");
  EXPECT_TRUE(FAILED(PutIntoPickupFolder(envelope_, stream.get())));
}

TEST_F(PickupTest, KilledWritersLeaveWholeMailsOrNone) {
  const std::string message(300'000, 'x');
  const auto mails = [] {
    return sys::FindFiles(smtp::PickupFolder(), "mail*").value_or(std::vector<sys::FoundFile>());
  };
  // On a slow machine the first ones don't finish any.
  for (int i = 0; i < 20 || mails().empty(); ++i) {
    testing_support::Child writer([&] {
      const com::Ptr<IStream> stream = com::NewMemoryStream(message);
      while (PutIntoPickupFolder(envelope_, stream.get(), "mail") == S_OK) continue;
      return false;
    });
    usleep(1000 + i * 700);
    writer.Kill();
  }
  // A whole file holds the envelope besides the message, so it must be larger than the message's
  // 300,000 bytes.
  for (const sys::FoundFile& mail : mails()) EXPECT_GT(mail.size, message.size());
}

}  // namespace
