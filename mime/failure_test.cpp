// What becomes of a mail when the disk is full, the process dies, the mail is damaged or many threads work at once.
#include <unistd.h>

#include <filesystem>
#include <random>
#include <thread>

#include "mime/damaged_mails.h"
#include "mime/mail_testing.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/testing/repeat.h"

namespace fs = std::filesystem;

namespace {

using testing_support::Repeat;

using namespace mime_testing;

// Ends behind the first delimiter line, so whatever a test appends begins the first part.
const std::string kHeader = Mail("Date: 1\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=b\n\n--b\n");

std::string MailWithAttachment(size_t size) {
  // The break at the start ends the empty header of the first part, "one" is its body, and the
  // second part holds the bytes asked for.
  return kHeader + "\r\none\r\n--b\r\n\r\n" + std::string(size, 'a') + "\r\n--b--\r\n";
}

Context ContextFor(const std::string& temporary_folder) {
  Context context;
  // EXPECT and not ASSERT, as a failing ASSERT returns without a value and so can't stand in a
  // function that returns one.
  EXPECT_EQ(mime::MimeLibInitW(text::FromUtf8(temporary_folder).c_str(), &context), S_OK);
  return context;
}

size_t OpenFiles() {
  // The folder being read is itself an open file. It counts in both calls that are compared, so
  // the difference is unaffected.
  return size_t(std::distance(fs::directory_iterator("/proc/self/fd"), fs::directory_iterator()));
}

TEST(Failure, AFullDiskIsReportedAndTheMessageStaysWhole) {
  const testing_support::TestInstallation installation;
  // Loaded before the disk gets its limit, so the failure below belongs to the save.
  const Message message = LoadBytes(MailWithAttachment(1'000'000));
  Ptr<IStream> file;
  ASSERT_EQ(com::OpenFileStream(installation.folder() + "/mail",
                                {.disposition = sys::Disposition::kCreateNew, .write = true}, &file),
            S_OK);
  {
    // Lives in this block alone, so the save that follows it runs without the limit and shows that
    // the message still has all its parts.
    const testing_support::FullDisk full(500'000);
    EXPECT_EQ(message->Save(file.get(), false), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  }
  EXPECT_EQ(Tree(*LoadBytes(SavedBytes(message))), Tree(*message));
}

TEST(Failure, AFullDiskFailsTheLoad) {
  const std::string mail = MailWithAttachment(1'000'000);
  const Message message = NewMessage();
  const testing_support::FullDisk full(500'000);
  // The mail is read from memory, so what meets the limit is the load's own storing of the large
  // body.
  EXPECT_EQ(message->Load(com::NewMemoryStream(mail).get()), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
}

TEST(Failure, OnlyLargeBodiesNeedTheTemporaryFolder) {
  const Context context = ContextFor("/no/such/folder");
  // Taken once the context exists, so that files it may hold open don't count as left over.
  const size_t open_files = OpenFiles();
  {
    // Message and stream end with this block, before the files are counted again. The folder
    // doesn't exist, so storing the large body fails.
    const Message message = com::Make<CMimeMessage>(context);
    const Ptr<IStream> mail = com::NewMemoryStream(MailWithAttachment(1'000'000));
    EXPECT_EQ(message->Load(mail.get()), HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND));
  }
  EXPECT_EQ(OpenFiles(), open_files);
  const Message message = com::Make<CMimeMessage>(context);
  // A body of 60,000 bytes is kept in memory, so the same missing folder does no harm here.
  EXPECT_EQ(message->Load(com::NewMemoryStream(MailWithAttachment(60'000)).get()), S_OK);
  EXPECT_EQ(message->GetChildren().size(), 2u);
}

// A mail without an end. Some way into it, it tells so and brings nothing more.
class EndlessMail final : public com::StreamBase {
 public:
  explicit EndlessMail(int report) : report_(report) {}

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // By now the load has taken in about two million bytes of the open part. One byte through the
    // pipe reports that, and pause holds the process in the middle of the load.
    if (position > 2'000'000) {
      if (write(report_, "x", 1) != 1) return E_FAIL;
      pause();
    }
    // The start is held to the size of the header, as substr throws beyond it. While some header
    // is left, a read ends where the header does; later reads are filled with "a" to the full size
    // asked for.
    const std::string_view header = std::string_view(kHeader).substr(std::min<size_t>(position, kHeader.size()));
    *read = header.empty() ? size : std::min(size, ULONG(header.size()));
    memset(data, 'a', *read);
    memcpy(data, header.data(), std::min<size_t>(header.size(), *read));
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  ULONGLONG Size() override { return 0; }

  const int report_;
};

TEST(Failure, AKilledProcessLeavesNothingBehind) {
  const testing_support::TestInstallation installation;
  const std::string folder = installation.folder() + "/temp";
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  testing_support::Child child([&] {
    // The context is made inside the child, so whatever would clean up the folder dies with that
    // process.
    const Message message = com::Make<CMimeMessage>(ContextFor(folder));
    return SUCCEEDED(message->Load(com::Make<EndlessMail>(ends[1]).get()));
  });
  char byte;
  // Waits until the child is deep in the body, so the kill can't come before there is something to
  // leave behind.
  EXPECT_EQ(read(ends[0], &byte, 1), 1);
  child.Kill();
  EXPECT_TRUE(fs::is_empty(folder));
}

TEST(Failure, DamagedMailsNeverHarmTheProcess) {
  const std::string sound[] = {Mail(kRichMail), Mail(kPlainMail)};
  // A fixed seed gives the same mails in each run, so a failing round can be repeated.
  std::mt19937 random(20261226);
  for (int round = 0; round < 5000; ++round) {
    // The comparison serves as the index: rounds 0, 4, 8 and so on take the plain mail, the other
    // three quarters the rich one.
    const std::string mail = Damaged(sound[round % 4 == 0], random);
    const Message message = LoadBytes(mail);
    Tree(*message);
    // Values are decoded when asked for, so without this loop the damaged fields would not all
    // pass through the decoder.
    for (const mime::Header& header : message->GetHeaders()) header->GetValue();
    message->AddAttachment("a/b", u"c", false);
    const std::string saved = SavedBytes(message, true);
    // Bounds how far damage can blow up a mail: one of 500 bytes must be saved in fewer than
    // 6,000.
    EXPECT_LT(saved.size(), 10 * mail.size() + 1000);
    message->SetMimeFormatted(round % 2);
    SavedBytes(message);
  }
}

TEST(Failure, DamagedMailsAreSavedAsTheyCame) {
  const std::string sound[] = {Mail(kRichMail), Mail(kPlainMail)};
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    const std::string mail = Damaged(sound[round % 4 == 0], random);
    const Message message = LoadBytes(mail);
    // Taken before the Subject changes, to be compared with the tree of the mail saved afterwards.
    const std::string tree = Tree(*message);
    // With nothing changed, the result must equal the damaged mail byte for byte.
    ASSERT_EQ(SavedChanges(message, mail), mail);
    message->SetHeader("Subject", u"new");
    const Message saved = LoadBytes(SavedChanges(message, mail));
    ASSERT_TRUE(saved->FindHeader("Subject")) << mail;
    ASSERT_EQ(Tree(*saved), tree) << mail;
  }
}

// Behind them may stand what no filter would see.
TEST(Failure, AMailWithFarMoreThanAnyHonestOneIsNotRead) {
  // Opens one multipart inside another and closes none: nested(2) puts a part with boundary b1
  // into one with b0.
  const auto nested = [](int levels) {
    std::string mail;
    for (int i = 0; i < levels; ++i) {
      const std::string boundary = "b" + std::to_string(i);
      mail += "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
    }
    return mail;
  };
  // Each piece names two boundaries that don't occur and goes on with the outer "--b", so the
  // rival boundaries add up from part to part.
  const std::string rivals = "Content-Type: multipart/mixed; boundary=x; boundary=y\r\n\r\n--b\r\n";
  // Most cases come in pairs on both sides of a limit: 20,000 fields are read and 20,001 are not,
  // 200 levels are and 201 are not. Whoever moves a limit has to move its pair.
  const std::pair<std::string, bool> cases[] = {
      {kHeader + Repeat("--b\r\n", 4'998), true},
      {kHeader + Repeat("--b\r\n", 4'999), false},
      {"\r\n" + Repeat("begin 644 a\r\n`\r\nend\r\n", 5'000), false},
      {Repeat("a:\r\n", 20'000), true},
      {Repeat("a:\r\n", 20'001), false},
      {nested(200), true},
      {nested(201), false},
      {kHeader + Repeat(rivals, 10), true},
      {kHeader + Repeat(rivals, 11), false},
  };
  for (const auto& [mail, is_read] : cases) {
    // A fresh message for each case; the failure text shows just the first 80 bytes, as the mails
    // can be long.
    EXPECT_EQ(NewMessage()->Load(com::NewMemoryStream(mail).get()), is_read ? S_OK : E_ABORT) << mail.substr(0, 80);
  }
}

TEST(Failure, AnEndlessFieldIsReadInPartAndSavedWhole) {
  const std::string value = Repeat("a", 1'000'000) + "\r\n\tb\r\n\r\nbody", mail = "Subject: " + value;
  const Message message = LoadBytes(mail);
  const std::u16string subject = message->FindHeader("Subject")->GetValue();
  EXPECT_LT(subject.size(), 300'000u);
  // The value handed back is the shortened one with a tag in front. SetValue finds the old text in
  // it and keeps its raw form, and the rest of the field is still written behind it.
  message->SetHeader("Subject", u"tag" + subject);
  // Compared inside EXPECT_TRUE, which doesn't print two texts of a million characters when they
  // differ.
  EXPECT_TRUE(SavedChanges(message, mail) == "Subject: tag" + value);
}

TEST(Failure, ThreadsShareAContext) {
  const testing_support::TestInstallation installation;
  const Context context = ContextFor(installation.folder() + "/temp");
  // One mail with small bodies and one whose attachment is large enough for a temporary file, so
  // threads use the shared folder at the same time.
  const std::string mails[] = {Mail(kRichMail), MailWithAttachment(200'000)};
  std::vector<std::thread> threads;
  for (int number = 0; number < 4; ++number) {
    // The number is copied, because the loop goes on changing it while the thread runs. The rest
    // is shared by reference.
    threads.emplace_back([&, number] {
      for (int round = 0; round < 50; ++round) {
        // Messages belong to one thread each; the context and the mail texts, which are just read,
        // are what the threads share.
        const Message message = com::Make<CMimeMessage>(context);
        EXPECT_EQ(message->Load(com::NewMemoryStream(mails[(number + round) % 2]).get()), S_OK);
        message->SetHeader("Subject", u"\u00E4");
        message->AddAttachment("a/b", u"c", false);
        EXPECT_EQ(LoadBytes(SavedBytes(message))->FindHeader("Subject")->GetValue(), u"\u00E4");
      }
    });
  }
  // All threads must end before the context and the mails they refer to go out of scope.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
