// Tests of reading, writing and copying streams.
#include "platform/com/stream.h"

#include <gtest/gtest.h>

#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/spool.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using com::Ptr;

// For paths where no file exists yet.
sys::OpenOptions NewFile() {
  return {.disposition = sys::Disposition::kCreateNew, .write = true};
}

// All kinds behave alike; the parameter makes one.
using MakeStream = Ptr<IStream> (*)();

class StreamTest : public testing::TestWithParam<MakeStream> {
 protected:
  // Members are built in the order of their declaration, so the installation is there before the
  // parameter makes the stream, and it goes only after the stream is released.
  StreamTest() : stream_(GetParam()()) {}

  // ReadAll rewinds first and reads on to the end, so this also moves the position to the end.
  std::string Content() {
    std::string content;
    EXPECT_EQ(com::ReadAll(stream_.get(), &content), S_OK);
    return content;
  }
  // A seek by 0 from the current position reports it without moving it.
  ULONGLONG Position() {
    ULONGLONG position = 0;
    EXPECT_EQ(stream_->Seek(0, STREAM_SEEK_CUR, &position), S_OK);
    return position;
  }

  testing_support::TestInstallation installation_;
  Ptr<IStream> stream_;
};

TEST_P(StreamTest, ReadsLessOnlyAtTheEnd) {
  ASSERT_EQ(com::WriteAll(stream_.get(), "0123456789"), S_OK);
  ULONGLONG position = 0;
  // Three bytes before the end of ten is 7, so the read of 8 below gets only "789", and the one
  // after it gets 0 bytes, still with S_OK.
  EXPECT_EQ(stream_->Seek(-3, STREAM_SEEK_END, &position), S_OK);
  EXPECT_EQ(position, 7u);
  char buffer[8];
  ULONG read = 0;
  EXPECT_EQ(stream_->Read(buffer, sizeof buffer, &read), S_OK);
  EXPECT_EQ(std::string(buffer, read), "789");
  EXPECT_EQ(stream_->Read(buffer, sizeof buffer, &read), S_OK);
  EXPECT_EQ(read, 0u);
  stream_->Seek(8, STREAM_SEEK_SET, nullptr);
  // From 8 only two of the three bytes are left. They are consumed all the same, which puts the
  // position at 10.
  EXPECT_EQ(com::ReadExactly(stream_.get(), buffer, 3), E_FAIL);

  // 10 - 11 is below the start; the failed seek must not move the position.
  EXPECT_TRUE(FAILED(stream_->Seek(-11, STREAM_SEEK_CUR, nullptr)));
  EXPECT_EQ(Position(), 10u);
}

TEST_P(StreamTest, SizeMovesThePosition) {
  com::WriteAll(stream_.get(), "0123456789");
  EXPECT_EQ(stream_->SetSize(12), S_OK);
  EXPECT_EQ(Position(), 10u);
  EXPECT_EQ(stream_->SetSize(4), S_OK);
  EXPECT_EQ(Position(), 4u);
  // Goes to offset 4, where the shrinking left the position, and makes the size 5. The seek to 7
  // then leaves bytes 5 and 6 to be filled with zeros.
  com::WriteAll(stream_.get(), "x");
  stream_->Seek(7, STREAM_SEEK_SET, nullptr);
  com::WriteAll(stream_.get(), "y");
  EXPECT_EQ(Content(), std::string("0123x\0\0y", 8));
  // Content left the position at 8. Unless SetSize pulled it back to 0, "new" would land behind
  // eight zeros.
  EXPECT_EQ(stream_->SetSize(0), S_OK);
  com::WriteAll(stream_.get(), "new");
  EXPECT_EQ(Content(), "new");
}

TEST_P(StreamTest, CopiesFromItsPosition) {
  // Larger than the memory limit of a spool, so the temporary stream is also tested with content
  // that has left memory.
  std::string content(sys::Spool::kMemoryLimit * 3, '\0');
  // The second term shifts the pattern by one every 256 bytes: byte 0 is 0 and byte 256 is 1, so
  // neighbouring blocks differ.
  for (size_t i = 0; i < content.size(); ++i) content[i] = char(i * 7 + i / 256);
  ASSERT_EQ(com::WriteAll(stream_.get(), content), S_OK);
  ULONGLONG size = 0;
  EXPECT_EQ(com::SizeOf(stream_.get(), &size), S_OK);
  EXPECT_EQ(size, content.size());

  stream_->Seek(5, STREAM_SEEK_SET, nullptr);
  const Ptr<IStream> copy = com::NewMemoryStream();
  ULONGLONG read = 0, written = 0;
  // The largest size means up to the end; the copy starts at offset 5, hence the count of five
  // less than the whole.
  EXPECT_EQ(stream_->CopyTo(copy.get(), ~0ULL, &read, &written), S_OK);
  EXPECT_EQ(read, content.size() - 5);
  EXPECT_EQ(written, read);
  std::string copied;
  com::ReadAll(copy.get(), &copied);
  // Compared as a truth value, so a mismatch does not print both long texts.
  EXPECT_TRUE(copied == content.substr(5));
}

INSTANTIATE_TEST_SUITE_P(Kinds, StreamTest,
                         testing::Values([] { return com::NewMemoryStream(); },
                                         [] { return com::NewTemporaryStream(); },
                                         [] {
                                           Ptr<IStream> stream;
                                           // The folder belongs to the fixture's installation, so
                                           // the file kind works only while that exists.
                                           com::OpenFileStream(sys::JoinPath(sys::InstallationFolder(), "content"),
                                                               NewFile(), &stream);
                                           return stream;
                                         }));

TEST(FileStream, TellsNameAndFailures) {
  testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "named");
  Ptr<IStream> stream;
  // The Win32 codes 2, file not found, and 3, path not found, in HRESULT form. The second comes up
  // because the parent "named" does not exist yet.
  EXPECT_EQ(com::OpenFileStream(path, {}, &stream), HRESULT(0x80070002));
  EXPECT_FALSE(stream);
  EXPECT_EQ(com::OpenFileStream(sys::JoinPath(path, "inside"), {}, &stream), HRESULT(0x80070003));
  ASSERT_EQ(com::OpenFileStream(path, NewFile(), &stream), S_OK);
  EXPECT_EQ(com::WriteAll(stream.get(), "kept"), S_OK);

  STATSTG status;
  ASSERT_EQ(stream->Stat(&status, STATFLAG_DEFAULT), S_OK);
  EXPECT_EQ(text::ToUtf8(status.pwcsName), path);
  CoTaskMemFree(status.pwcsName);
  EXPECT_EQ(stream->Stat(&status, STATFLAG_NONAME), S_OK);
  EXPECT_EQ(status.pwcsName, nullptr);

  // The stream that wrote the file is released before the file opens again. The default options do
  // not allow writing, so the write below is refused.
  ASSERT_EQ(com::OpenFileStream(path, {}, &stream), S_OK);
  EXPECT_EQ(com::WriteAll(stream.get(), "x"), E_ACCESSDENIED);
}

// Takes a few bytes at a time, and nothing beyond its limit.
class CNarrowStream final : public com::StreamBase {
 public:
  // Replaces the whole Write, so WriteAt is never reached. The content never exceeds 5 bytes,
  // which keeps the subtraction from wrapping; `written` must not be null.
  HRESULT Write(const void* data, ULONG size, ULONG* written) override {
    *written = std::min<ULONG>({size, 3, ULONG(5 - content_.size())});
    content_.append(static_cast<const char*>(data), *written);
    return S_OK;
  }

 protected:
  HRESULT ReadAt(ULONGLONG, void*, ULONG, ULONG*) override { return E_NOTIMPL; }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  ULONGLONG Size() override { return content_.size(); }

 private:
  std::string content_;
};

TEST(WriteAll, GoesOnAfterAShortWrite) {
  const auto stream = com::Make<CNarrowStream>();
  // Takes two writes, "123" and "4". The copy of "5" then fills the stream, so the last write
  // takes 0 bytes with S_OK, which WriteAll must turn into a failure.
  EXPECT_EQ(com::WriteAll(stream.get(), "1234"), S_OK);
  EXPECT_EQ(com::NewMemoryStream("5")->CopyTo(stream.get(), 1, nullptr, nullptr), S_OK);
  EXPECT_EQ(com::WriteAll(stream.get(), "6"), STG_E_MEDIUMFULL);
}

}  // namespace
