// Tests of saving a changed message, which replaces all or nothing.
#include "mta/save_message.h"

#include <gmock/gmock.h>

#include "mime/mimeobj/mail_editing.h"
#include "mta/working_copy.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace {

// Saves a text; fails without one.
class TextMessage final : public com::Object<IMimeMessage, IMailEditing> {
 public:
  explicit TextMessage(std::optional<std::string> text) : text_(std::move(text)) {}
  HRESULT Load(IUnknown*) override { return E_NOTIMPL; }
  HRESULT Save(IUnknown*, VARIANT_BOOL) override { return E_NOTIMPL; }
  // Writes the whole text, or writes nothing and fails with E_UNEXPECTED. That error stands for a
  // message that cannot be saved, and the last case below expects SaveMessage to hand it on
  // unchanged.
  HRESULT SaveChanges(IStream*, IStream* stream) override {
    return text_ ? com::WriteAll(stream, *text_) : E_UNEXPECTED;
  }
  HRESULT RemoveHeaders(const char*) override { return E_NOTIMPL; }
  HRESULT AddAttachment(const char*, const char16_t*, VARIANT_BOOL, IMimeEntity**) override { return E_NOTIMPL; }
  HRESULT get_MimeFormatted(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT put_MimeFormatted(VARIANT_BOOL) override { return E_NOTIMPL; }

 private:
  const std::optional<std::string> text_;
};

// Each case saves over a file of 50 bytes on a disk with room for 100. The limit is tried from
// both sides: 100 bytes still go in, 101 do not. Empty content is refused with E_FAIL, so it
// cannot wipe out the mail.
TEST(SaveMessageTest, ReplacesAllOrNothing) {
  constexpr rlim_t kDisk = 100;
  const std::string old(50, 'a');
  struct Case {
    std::optional<std::string> saved;
    HRESULT result;
  };
  const Case cases[] = {
      {std::string(20, 'b'), S_OK},
      {std::string(50, 'b'), S_OK},
      {std::string(100, 'b'), S_OK},
      {std::string(101, 'b'), HRESULT_FROM_WIN32(ERROR_DISK_FULL)},
      {std::string(90'000, 'b'), HRESULT_FROM_WIN32(ERROR_DISK_FULL)},
      {"", E_FAIL},
      {std::nullopt, E_UNEXPECTED},
  };
  const testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "mail");
  for (const Case& c : cases) {
    // Every case needs the old content again, since the one before may have replaced it.
    ASSERT_TRUE(sys::ReplaceFile(path, old));
    com::Ptr<IStream> stream;
    ASSERT_EQ(com::OpenFileStream(path, {.write = true}, &stream), S_OK);
    {
      // The limit ends with this block, so that it applies neither to preparing the file nor to
      // reading it.
      const testing_support::FullDisk disk(kDisk);
      EXPECT_EQ(SaveMessage(com::Make<TextMessage>(c.saved).get(), stream.get()), c.result);
    }
    // The whole file is compared: after the case of 20 bytes, none of the 30 old ones behind them
    // may be left. The text is only dereferenced for S_OK, and each case with that result has one.
    EXPECT_EQ(sys::ReadWholeFile(path), c.result == S_OK ? *c.saved : old);
  }
}

TEST(WorkingCopyTest, GivesTheOriginalAllChangesOrNone) {
  const testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "mail"), old(50, 'a'), changed(200, 'b');
  ASSERT_TRUE(sys::ReplaceFile(path, old));
  com::Ptr<IStream> original;
  ASSERT_EQ(com::OpenFileStream(path, {.write = true}, &original), S_OK);
  const com::Ptr<IStream> copy = WorkingCopyOf(original.get());
  // Saving changes only the copy. The original still has its 50 bytes until WriteBack succeeds.
  ASSERT_EQ(SaveMessage(com::Make<TextMessage>(changed).get(), copy.get()), S_OK);
  {
    const testing_support::FullDisk disk(100);
    EXPECT_EQ(WriteBack(copy.get()), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  }
  EXPECT_EQ(sys::ReadWholeFile(path), old);
  // The same copy is written back again, so a failed attempt must not use up the changes in it.
  EXPECT_EQ(WriteBack(copy.get()), S_OK);
  EXPECT_EQ(sys::ReadWholeFile(path), changed);
}

TEST(WorkingCopyTest, NeedsItsOriginalNoMoreOnceItIsMade) {
  const testing_support::TestInstallation installation;
  for (const size_t size : {100, 1'000'000}) {
    const com::Ptr<IStream> original = com::NewMemoryStream(std::string(size, 'a'));
    const com::Ptr<IStream> copy = WorkingCopyOf(original.get());
    // Emptied before the copy is first read: one that fetched its content only on demand would
    // come out short.
    original->SetSize(0);
    std::string content;
    EXPECT_EQ(com::ReadAll(copy.get(), &content), S_OK);
    // EXPECT_EQ would print up to a million letters when it fails; this prints the size alone.
    EXPECT_TRUE(content == std::string(size, 'a')) << content.size();
  }
}

}  // namespace
