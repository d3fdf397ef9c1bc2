// Conversions that cannot succeed, the debug archive, and several threads with one converter.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "msgobjects/tnefconv/testing/mails.h"
#include "msgobjects/tnefconv/testing/read_mail.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/full_disk.h"
#include "platform/text/convert.h"

using namespace tnefconv_testing;
using outlook::Message;
using outlook::WriteTnef;
using testing::HasSubstr;

namespace {

constexpr size_t kLarge = 300'000;  // too large to stay in memory

std::string LargeMail() {
  return TnefMail(WriteTnef({.text = "Hello", .attachments = {{.name = u"a.doc", .data = std::string(kLarge, 'x')}}}));
}

// A mail with that many messages around each other.
std::string NestedMail(int levels) {
  // The innermost message counts as a level: 1 gives a mail without any message inside, and 21
  // gives one with 20 of them.
  std::string tnef = WriteTnef({.text = "innermost"});
  while (--levels > 0) tnef = WriteTnef({.attachments = {{.data = tnef, .method = outlook::kEmbeddedMessage}}});
  return TnefMail(tnef);
}

class FailureTest : public testing::Test {
 protected:
  static std::string LogText() {
    return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "TNEFCONV.orvel_log.txt")).value_or("");
  }

  // COM finds a class's library in the default value of this key. Without the value the class
  // cannot be created, although its key is still there.
  static void Unregister(const CLSID& id) {
    sys::RegKey library;
    library.Open(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(id) + u"\\InprocServer32");
    ASSERT_EQ(library.DeleteValue(u""), ERROR_SUCCESS);
  }

  // Nothing is written, the log says why, and nothing stays behind.
  void ExpectFailure(tnefconv::CTnefconv& converter, const std::string& mail, const char* reason) {
    const Converted converted = Convert(converter, mail);
    // Failure codes are negative as signed numbers, so S_FALSE would not pass for a failure.
    EXPECT_LT(converted.result, 0);
    EXPECT_EQ(converted.mail, "");
    EXPECT_THAT(LogText(), HasSubstr(reason));
    std::error_code missing;
    // An iterator equals the end one when the folder is empty, and also when it cannot be opened.
    // The second case is needed where a test has removed the folder; the error code keeps the
    // constructor from throwing then.
    EXPECT_EQ(std::filesystem::directory_iterator(installation_.temp_folder(), missing),
              std::filesystem::directory_iterator());
  }

  const ConverterInstallation installation_;
};

TEST_F(FailureTest, WithoutTemporaryFiles) {
  tnefconv::CTnefconv converter;
  const std::string mail = LargeMail();
  {
    // Room for 150,000 bytes, half of what the attachment alone needs. The limit ends with this
    // block, before the next failure is tried.
    const testing_support::FullDisk disk(kLarge / 2);
    ExpectFailure(converter, mail, "Creating message and loading from source...FAILED");
  }
  // Now the folder itself is missing. The mail cannot be unpacked without it, and the log gives
  // another reason than above.
  std::filesystem::remove_all(installation_.temp_folder());
  ExpectFailure(converter, mail, "Error 100 - aborting");
  std::filesystem::create_directory(installation_.temp_folder());
  // The same converter works again as soon as the folder is back, so the two failures left nothing
  // behind in it.
  EXPECT_EQ(Convert(converter, mail).result, S_OK);
}

TEST_F(FailureTest, WithoutFreeFileHandles) {
  tnefconv::CTnefconv converter;
  Message message{.text = "Hello"};
  for (int i = 0; i < 50; ++i) message.attachments.push_back({.name = u"a.doc", .data = std::string(70'000, 'x')});
  const std::string mail = TnefMail(WriteTnef(message));
  // Shows that the mail itself is fine, so the failure below comes from the limit on handles.
  EXPECT_EQ(Convert(converter, mail).result, S_OK);

  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // POSIX gives out the lowest free number, so `next` tells where new handles start. The limit
  // below then leaves room for about 20 more, fewer than the 50 attachments.
  const int next = open("/dev/null", O_RDONLY);
  close(next);
  const rlimit few{rlim_t(next) + 20, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  const Converted converted = Convert(converter, mail);
  // Set back before the checks, since reading the log takes a file handle too.
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(converted.result, E_FAIL);
  EXPECT_EQ(converted.mail, "");
  EXPECT_THAT(LogText(), HasSubstr(text::ToUtf8(sys::ErrorText(ERROR_TOO_MANY_OPEN_FILES))));
}

TEST_F(FailureTest, WhatCannotBeWrittenIsAFailure) {
  // Takes no byte and reports a full medium. The tests below expect this very code from both ways
  // of writing a mail, not a general failure.
  class FullStream : public com::StreamBase {
    HRESULT ReadAt(ULONGLONG, void*, ULONG, ULONG*) override { return S_OK; }
    HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return STG_E_MEDIUMFULL; }
    HRESULT Resize(ULONGLONG) override { return S_OK; }
    ULONGLONG Size() override { return 0; }
  };
  tnef2packitem::CTnef2Packitem halves;
  tnefconv::CTnefconv converter;
  const com::Ptr<IStream> source = com::NewMemoryStream(LargeMail()), full = com::Make<FullStream>();
  EXPECT_EQ(converter.Convert(source.get(), full.get()), STG_E_MEDIUMFULL);
  std::string mail;
  EXPECT_EQ(com::ReadAll(source.get(), &mail), S_OK);
  // EXPECT_TRUE instead of EXPECT_EQ, which would print two mails of several hundred thousand
  // characters on a failure.
  EXPECT_TRUE(mail == LargeMail()) << "the original is as it was";
  com::Ptr<IPackedFile> root;
  // Unpacking does not touch the full stream, so it succeeds, and the failure belongs to GetMime
  // alone.
  ASSERT_EQ(halves.GetPackitem(source.get(), root.Out()), S_OK);
  EXPECT_EQ(halves.GetMime(root.get(), full.get()), STG_E_MEDIUMFULL);
}

TEST_F(FailureTest, AMailAboveTheLimit) {
  // The attachment has exactly this many bytes, and the five of "Hello" come on top: 300,005
  // against a limit of 300,000.
  installation_.Set(u"TCVmaxmsgsize", kLarge);
  tnefconv::CTnefconv converter;
  const Converted converted = Convert(converter, LargeMail());
  EXPECT_EQ(converted.result, E_FAIL);
  EXPECT_THAT(LogText(), HasSubstr("Error 103 - aborting"));
  EXPECT_THAT(LogText(), HasSubstr("Max Bytes would be exceeded with this attachment/body."));
  // 3,000,000 bytes would be enough for the mail, but even a new converter does not take up the
  // new value.
  installation_.Set(u"TCVmaxmsgsize", 10 * kLarge);
  tnefconv::CTnefconv later;
  EXPECT_EQ(Convert(later, LargeMail()).result, E_FAIL) << "the first converter's limit holds for the process";
}

TEST_F(FailureTest, MessagesNestedTooDeeply) {
  tnefconv::CTnefconv converter;
  // The two calls stand on either side of the limit: 20 messages inside each other are converted,
  // and one more is refused.
  EXPECT_EQ(Convert(converter, NestedMail(21)).result, S_OK);
  ExpectFailure(converter, NestedMail(22), "Exceeded maximum level of recursion");
}

TEST_F(FailureTest, DamagedData) {
  tnefconv::CTnefconv converter;
  ExpectFailure(converter, TnefMail("no TNEF"), "Warning corrupt tnef");
  // A subject, three forms of the text and an attachment, so that the cuts below fall into
  // different kinds of data.
  const std::string tnef = WriteTnef({.subject = u"x",
                                      .text = "Hello",
                                      .html = "<p>",
                                      .rtf = "{\\rtf1 x}",
                                      .attachments = {{.name = u"a", .data = "x"}}});
  // Cuts the data at each length from nothing to one byte short. A cut mail may still be converted
  // from what is left, but if the conversion fails, nothing may have been written.
  for (size_t size = 0; size < tnef.size(); ++size) {
    const Converted cut = Convert(converter, TnefMail(tnef.substr(0, size)));
    EXPECT_TRUE(SUCCEEDED(cut.result) || cut.mail.empty()) << size;
  }
}

TEST_F(FailureTest, DamageThatWouldCostAnAttachment) {
  // Flips the lowest bit of the first byte found, so "data" becomes "eata". The length stays the
  // same, but the checksum that TNEF keeps for each attribute no longer fits. The place must occur
  // in the data, as the result of find is used unchecked.
  const auto damaged = [](std::string tnef, std::string_view place) {
    tnef[tnef.find(place)] ^= 1;
    return tnef;
  };
  const outlook::Attachment file{.name = u"a.doc", .data = "data"};
  // The damage hits the subject and not the attachment, and still the conversion must fail. The
  // search is for UTF-16, the form in which the subject is stored.
  const std::string subject =
      damaged(WriteTnef({.subject = u"Minutes", .text = "Hello", .attachments = {file}}), outlook::Utf16(u"Minutes"));
  // Of two equal attachments the first occurrence is damaged. The intact second one must not make
  // the result a success.
  const std::string data = damaged(WriteTnef({.text = "Hello", .attachments = {file, file}}), "data");
  // The outer message is whole and the damage lies one level deeper, so the check has to go into
  // the messages inside.
  const std::string inner =
      WriteTnef({.text = "Hello", .attachments = {{.data = subject, .method = outlook::kEmbeddedMessage}}});
  // Nothing is damaged here. The way in which the attachment is given is enough for the same
  // failure.
  const std::string by_reference =
      WriteTnef({.text = "Hello", .attachments = {{.name = u"a", .data = "data", .method = outlook::Method(2)}}});
  tnefconv::CTnefconv converter;
  for (const std::string& tnef : {subject, data, inner, by_reference}) {
    ExpectFailure(converter, TnefMail(tnef), "an attachment would be lost");
  }

  // The counterpart: garbage behind complete data costs no attachment, so the mail is converted in
  // full.
  const std::string whole = WriteTnef({.text = "Hello", .attachments = {file}});
  EXPECT_EQ(DescribeMail(Convert(converter, TnefMail(whole + "garbage")).mail),
            "mixed[plain \"Hello\", octet-stream a.doc \"data\"]");
}

TEST_F(FailureTest, ConvertersThatCannotBeUsed) {
  tnefconv::CTnefconv2 converter;
  EXPECT_EQ(converter.SetMode(TCVMODE(2)), E_INVALIDARG);
  // Without any stream there is nothing to do, which is a success. The two calls after it have one
  // stream without the other and are refused.
  EXPECT_EQ(converter.Convert(nullptr, nullptr), S_OK);
  EXPECT_EQ(converter.Convert(com::NewMemoryStream().get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(converter.Convert(nullptr, com::NewMemoryStream().get()), E_INVALIDARG);
}

TEST_F(FailureTest, PackedItemsAreRegisteredAnew) {
  // Before the converter is made. Unlike the plug-in in the next test, this class may lose its
  // registration without harm to the conversion.
  Unregister(CLSID_PackedFile);
  tnefconv::CTnefconv converter;
  EXPECT_EQ(Convert(converter, LargeMail()).result, S_OK);
}

TEST_F(FailureTest, WithoutThePluginEachConversionFails) {
  Unregister(CLSID_Tnefsplit);
  tnefconv::CTnefconv converter;
  // Loading is tried when the converter is made, and its status is kept. The second round shows
  // that the reason is given again for each mail. 0x80040154 is the COM code for a class that is
  // not registered.
  for (int i = 0; i < 2; ++i)
    ExpectFailure(converter, LargeMail(), "there was an error loading decoders. [0x80040154]");
}

TEST_F(FailureTest, TheArchiveKeepsBothForms) {
  installation_.Set(u"tnefconvmailarchive", 1);
  tnefconv::CTnefconv converter;
  const com::Ptr<IStream> source = com::NewMemoryStream(LargeMail()), target = com::NewMemoryStream();
  ASSERT_EQ(converter.Convert(source.get(), target.get()), S_OK);
  // Starts at 1, so that a Seek that leaves it alone is noticed. The target has to be at its start
  // again after the copy for the archive was made.
  ULONGLONG position = 1;
  target->Seek(0, STREAM_SEEK_CUR, &position);
  EXPECT_EQ(position, 0u);

  const std::string folder = sys::JoinPath(sys::TempFolder(), "tnefconvarchive");
  const auto files = sys::FindFiles(folder, "*");
  ASSERT_TRUE(files);
  ASSERT_EQ(files->size(), 2u);
  // Both names begin with the same GUID, and in ASCII the capitals of "MIME" come before the small
  // letters of "tnef".
  const std::string mime = (*files)[0].name, tnef = (*files)[1].name;
  EXPECT_THAT(mime, testing::MatchesRegex("\\{.*\\}-MIME.eml"));
  // 38 characters are a GUID with its braces: 32 digits, four hyphens and two braces. This shows
  // that the two files belong together.
  EXPECT_EQ(tnef, mime.substr(0, 38) + "-tnef.eml");
  std::string converted;
  com::ReadAll(target.get(), &converted);
  EXPECT_EQ(sys::ReadWholeFile(sys::JoinPath(folder, mime)), converted);
  EXPECT_EQ(sys::ReadWholeFile(sys::JoinPath(folder, tnef)), LargeMail());
  // The copies hold whole mails, so the folder and the file are open to their owner alone.
  EXPECT_EQ(std::filesystem::status(folder).permissions(), std::filesystem::perms(0700));
  EXPECT_EQ(std::filesystem::status(sys::JoinPath(folder, tnef)).permissions(), std::filesystem::perms(0600));
}

TEST_F(FailureTest, ThreadsShareAConverter) {
  tnefconv::CTnefconv2 converter;
  const auto text_of = [](int thread) { return "mail " + std::to_string(thread); };
  // Has its full size before the threads start. Each thread then adds to its own element alone, so
  // no lock is needed.
  std::vector<std::vector<Converted>> converted(8);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // `i` is captured by value because the loop goes on counting while the threads run. Its number
    // is in the text and in the attachment, so a part that got into another thread's mail would
    // show.
    threads.emplace_back([&, i] {
      const std::string mail =
          TnefMail(WriteTnef({.text = text_of(i), .attachments = {{.name = u"a.txt", .data = text_of(i)}}}));
      for (int round = 0; round < 20; ++round) {
        converted[i].push_back(Convert(converter, mail));
        // Changes the mode while other threads convert. The expected parts are the same in both
        // modes, so the mode that a mail happens to get does not matter.
        converter.SetMode(TCVMODE(round % 2));
      }
    });
  }
  // The results may be read only after the threads have ended.
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < 8; ++i) {
    const std::string parts = "mixed[plain \"" + text_of(i) + "\", octet-stream a.txt \"" + text_of(i) + "\"]";
    for (const Converted& one : converted[i]) EXPECT_EQ(DescribeMail(one.mail), parts);
  }
}

}  // namespace
