// The stream over a mail's content, and the copies of mail on disk.
#include "sinks/mail_stream.h"

#include <filesystem>

#include "platform/system/file.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "sinks/archive.h"
#include "sinks/sinks_test.h"

namespace {

using sinks_testing::FakeScanHost;
using sinks_testing::ScanCall;
using sinks_testing::SinksTest;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

TEST_F(SinksTest, AMailStreamSeeksWithinItsContent) {
  const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork, "0123456789");
  const com::Ptr<IStream> stream = com::Make<sinks::CMailMsgStream>(mail.get());
  const struct {
    LONGLONG distance;
    DWORD origin;
    HRESULT result;
    ULONGLONG position;  // afterwards
  } cases[] = {
      {-1, STREAM_SEEK_CUR, STG_E_WRITEFAULT, 0},
      {-2, STREAM_SEEK_END, S_OK, 8},
      {1, STREAM_SEEK_END, STG_E_WRITEFAULT, 8},
      {2, STREAM_SEEK_CUR, S_OK, 10},
      {11, STREAM_SEEK_SET, STG_E_WRITEFAULT, 10},
      {3, STREAM_SEEK_SET, S_OK, 3},
      {0, 7, S_OK, 3},
      {8, STREAM_SEEK_SET, S_OK, 8},
  };
  for (const auto& c : cases) {
    ULONGLONG position = 0;
    EXPECT_EQ(stream->Seek(c.distance, c.origin, nullptr), c.result) << &c - cases;
    EXPECT_EQ(stream->Seek(0, STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position, c.position) << &c - cases;
  }
  EXPECT_FALSE(stream.As<ISequentialStream>());

  std::string content;
  EXPECT_EQ(com::WriteAll(stream.get(), "abcde"), S_OK);
  EXPECT_EQ(com::ReadAll(stream.get(), &content), S_OK);
  EXPECT_EQ(content, "01234567abcde");
  EXPECT_EQ(ContentOf(mail.get()), "0123456789");
  EXPECT_EQ(stream->Revert(), S_OK);
  EXPECT_EQ(com::ReadAll(stream.get(), &content), S_OK);
  EXPECT_EQ(content, "0123456789");
}

TEST_F(SinksTest, AChangeThatCannotBeWrittenLeavesTheMailAsItWas) {
  std::optional<testing_support::FullDisk> full;
  const std::string changed(1000, 'x');
  FakeScanHost host([&](const ScanCall& call) {
    call.WriteMail(changed);  // stays in memory
    *call.flags = 0x2;
    full.emplace(900);
    return S_OK;
  });
  Set(u"Debug", 0);
  MakeSinks();
  for (const bool is_leaving : {false, true}) {
    const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
    is_leaving ? FireOutbound(mail.get()) : FireSubmission(mail.get());
    full.reset();
    EXPECT_EQ(ContentOf(mail.get()), kText);
    EXPECT_FALSE(mail->IsRemoved());
  }
}

std::vector<std::string> NamesIn(const std::string& folder) {
  std::vector<std::string> names;
  testing_support::ForFilesIn(
      folder, "*", [&](const std::string& path, const std::string&) { names.push_back(sys::FileNameOf(path)); });
  return names;
}

TEST_F(SinksTest, ArchivesShowWhatASinkDid) {
  const std::string folder = installation_.folder() + "/SinkArchive/";
  HRESULT result = S_OK;
  FakeScanHost host([&](const ScanCall& call) {
    call.WriteMail("changed\r\n");
    *call.flags = 0x2;
    return result;
  });
  Set(u"SinkMailArchive", 1);
  Set(u"SinkMtaFailsArchive", 1);
  MakeSinks();
  const com::Ptr<smtp::Mail> mail = Receive(kFromNetwork);
  FireData(mail.get());
  FireSubmission(mail.get());
  FireOutbound(mail.get());
  EXPECT_THAT(NamesIn(folder + "src_1"), UnorderedElementsAre("IB[_1@example.org_].txt", "IA[_1@example.org_].txt"));
  EXPECT_THAT(NamesIn(folder + "src_2"),
              UnorderedElementsAre("IB[_1@example.org_].txt", "IA[_1@example.org_].txt", "IA[_1@example.org_].txt.1"));
  const std::string envelope =
      "x-sender:ann@example.org\r\nx-receiver:bob@localhost\r\nx-receiver:eve@localhost\r\nx-orvel-smtp: end\r\n";
  EXPECT_EQ(sys::ReadWholeFile(folder + "src_1/IB[_1@example.org_].txt"), envelope + kText);
  EXPECT_EQ(sys::ReadWholeFile(folder + "src_1/IA[_1@example.org_].txt"), envelope + "changed\r\n");
  EXPECT_EQ(std::filesystem::status(folder + "src_1/IB[_1@example.org_].txt").permissions(),
            std::filesystem::perms(0600));

  result = kUnreadableMail;
  smtp::Origin bounce = kFromNetwork;
  bounce.sender = "<>";
  FireSubmission(Receive(bounce).get());
  EXPECT_THAT(testing_support::FilesIn(installation_.folder() + "/FailedMails"),
              ElementsAre(envelope.substr(envelope.find("x-receiver")) + kText));
}

TEST(ArchiveName, IsAlwaysAFileName) {
  const testing_support::TestClock clock;
  EXPECT_EQ(sinks::ArchiveName("IB", u"<a/b\\c:d*e?f\"g|h>"), "IB[_a_b_c_d_e_f_g_h_].txt");
  EXPECT_EQ(sinks::ArchiveName("IB", u""), "IB[0].txt");
  // A number has to fit behind it, and a character stays whole.
  EXPECT_EQ(sinks::ArchiveName("IB", std::u16string(255, u'x')).size(), 244u);
  EXPECT_EQ(sinks::ArchiveName("IB", u"x" + std::u16string(200, u'\u00E4')).size(), 243u);
}

}  // namespace
