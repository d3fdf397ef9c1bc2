// Tests of the streams over files, temporary and lasting.
#include "outside/rillset/rillset.h"

#include <gtest/gtest.h>

#include "platform/ado/testing/streams.h"
#include "platform/com/activation.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

class StreamObjects : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(sys::Module::Load("rillset.dll").Find<HRESULT()>("DllRegisterServer")(), S_OK); }

  HRESULT Open(const com::Ptr<IStreamOnFile>& file, DWORD access, DWORD share, DWORD disposition, DWORD attributes) {
    return file->InitFile(text::FromUtf8(path_).c_str(), access, share, nullptr, disposition, attributes, nullptr);
  }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "temp/tnf.tmp");
};

std::string ContentOf(const com::Ptr<IStream>& stream) {
  std::string content;
  EXPECT_EQ(com::ReadAll(stream.get(), &content), S_OK);
  return content;
}

TEST_F(StreamObjects, TemporaryFileBelongsToItsStreamAlone) {
  com::Ptr<IStreamOnFile> file = com::Create<IStreamOnFile>(CLSID_StreamOnFile);
  ASSERT_TRUE(file);
  com::Ptr<IStream> stream = file.As<IStream>();
  EXPECT_EQ(stream->Write("x", 1, nullptr), E_POINTER);

  constexpr DWORD kBoth = GENERIC_READ | GENERIC_WRITE;
  constexpr DWORD kTemporary = FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE;
  sys::ReplaceFile(path_, "something old");
  ASSERT_EQ(Open(file, kBoth, 0, CREATE_ALWAYS, kTemporary), S_OK);
  EXPECT_EQ(com::WriteAll(stream.get(), "attachment"), S_OK);
  EXPECT_EQ(sys::FileSize(path_), 10u);
  const auto other = com::Create<IStreamOnFile>(CLSID_StreamOnFile);
  EXPECT_EQ(Open(other, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL),
            HRESULT_FROM_WIN32(ERROR_SHARING_VIOLATION));

  file.Reset();
  EXPECT_EQ(ContentOf(stream), "attachment");
  stream.Reset();
  EXPECT_FALSE(sys::FileExists(path_));

  ASSERT_EQ(Open(other, kBoth, 0, CREATE_ALWAYS, kTemporary), S_OK);
  stream = other.As<IStream>();
  EXPECT_EQ(other->Close(), S_OK);
  EXPECT_FALSE(sys::FileExists(path_));
}

TEST_F(StreamObjects, FileStaysWhenItIsNotTemporary) {
  const auto file = com::Create<IStreamOnFile>(CLSID_StreamOnFile);
  ASSERT_EQ(Open(file, FILE_APPEND_DATA, FILE_SHARE_WRITE, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL), S_OK);
  EXPECT_EQ(com::WriteAll(file.As<IStream>().get(), "archived mail"), S_OK);
  EXPECT_EQ(file->Close(), S_OK);
  EXPECT_EQ(sys::ReadWholeFile(path_), "archived mail");
  EXPECT_EQ(Open(file, GENERIC_WRITE, 0, CREATE_NEW, FILE_ATTRIBUTE_NORMAL), HRESULT_FROM_WIN32(ERROR_FILE_EXISTS));
  EXPECT_EQ(Open(file, GENERIC_WRITE, 0, 6, FILE_ATTRIBUTE_NORMAL), E_INVALIDARG);
}

TEST_F(StreamObjects, AdoStreamIsCopiedWhole) {
  const std::string mail = "Subject: x\r\n\r\n" + std::string(100000, 'x');
  const com::Ptr<_Stream> source = ado::NewMessage(com::NewMemoryStream(mail))->GetStream();
  source->ReadText();
  const auto copy = com::Create<IStreamOnAdo>(CLSID_StreamOnAdo);
  ASSERT_TRUE(copy);
  ASSERT_EQ(copy->Load(source.get(), kLoadAdoStream), S_OK);
  EXPECT_EQ(source->Position(), 12);
  EXPECT_EQ(source->ReadText(), u"");

  const com::Ptr<IStream> stream = copy.As<IStream>();
  ULONGLONG position = 1;
  EXPECT_EQ(stream->Seek(0, STREAM_SEEK_CUR, &position), S_OK);
  EXPECT_EQ(position, 0u);
  EXPECT_EQ(ContentOf(stream), mail);

  EXPECT_EQ(copy->Load(stream.get(), kLoadAdoStream), E_NOINTERFACE);
  EXPECT_EQ(copy->Load(source.get(), 0), E_INVALIDARG);
}

}  // namespace
