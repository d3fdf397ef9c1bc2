// A mail that was answered with 250 arrives once and whole, whatever the process was doing with the disk when it was
// killed or the power failed, and when a flush fails.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <mutex>

#include "platform/smtp/mailbox.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/fresh_copies.h"
#include "platform/system/installation.h"
#include "platform/testing/child.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/smtp_client.h"

namespace {

constexpr auto kNoJournal = [](std::string_view) {};
constexpr char kText[] = "Subject: x\r\n\r\ntext\r\n";

// A disk that keeps only what was flushed: the content of each file at that moment.
struct Disk {
  std::string folder;
  std::atomic<int> steps_left = 0;   // the process is killed in front of the last one; 0: never
  std::string failing = "none";      // the first file whose path holds this text is never kept, and says so only once
  std::string lost = {};             // its path
  std::atomic<bool> is_off = false;  // keeps nothing more
};
Disk* disk = nullptr;  // none: the real one

void Step() {
  if (disk && disk->steps_left > 0 && --disk->steps_left == 0) kill(getpid(), SIGKILL);
}

std::string KeptCopy(const std::string& folder, const std::string& path) {
  struct statx status = {};
  statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return folder + "/" + std::to_string(status.stx_ino) + "." + std::to_string(status.stx_btime.tv_sec) + "." +
         std::to_string(status.stx_btime.tv_nsec);
}

void Keep(const std::string& path) {
  static std::mutex lock;  // a slow copy must not replace a later one
  const std::lock_guard hold(lock);
  std::error_code gone;
  std::filesystem::copy_file(path, KeptCopy(disk->folder, path), std::filesystem::copy_options::overwrite_existing,
                             gone);
}

template <class Use>
void ForAllFiles(Use use) {
  for (const char* folder : {"/queue", "/mailboxes"}) {
    std::error_code none;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(sys::InstallationFolder() + folder, none)) {
      if (entry.is_regular_file()) use(entry.path());
    }
  }
}

int Flush(int descriptor, long call) {
  if (!disk) return int(syscall(call, descriptor));
  Step();
  const std::string path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
  if (path == disk->lost || disk->is_off) return 0;
  if (disk->lost.empty() && path.find(disk->failing) != path.npos) {
    disk->lost = call == SYS_syncfs ? "none" : path;
    errno = EIO;
    return -1;
  }
  if (call == SYS_syncfs) {
    ForAllFiles(Keep);
  } else if (std::filesystem::is_regular_file(path)) {
    Keep(path);
  }
  return 0;
}

void FailPower(const std::string& folder) {
  ForAllFiles([&](const std::string& path) {
    const std::string copy = KeptCopy(folder, path);
    const std::string content = sys::ReadWholeFile(copy).value_or("");
    std::filesystem::resize_file(path, 0);
    sys::File file;
    EXPECT_TRUE(file.Open(path, {.write = true}) && file.Write(content));
  });
}

class Waits final : public com::Object<IMailTransportSubmission> {
 public:
  HRESULT OnMessageSubmission(IMailMsgProperties*, IUnknown*, void*) override { return pause(), S_OK; }
};

}  // namespace

// In front of the C library's.
#define PUBLIC extern "C" __attribute__((visibility("default")))
PUBLIC int fsync(int descriptor) {
  return Flush(descriptor, SYS_fsync);
}
PUBLIC int fdatasync(int descriptor) {
  return Flush(descriptor, SYS_fdatasync);
}
PUBLIC int syncfs(int descriptor) noexcept {
  return Flush(descriptor, SYS_syncfs);
}
PUBLIC int unlink(const char* path) noexcept {
  Step();
  return int(syscall(SYS_unlink, path));
}
PUBLIC int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept {
  Step();
  return int(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
}

namespace {

class PowerTest : public testing::Test {
 protected:
  PowerTest() { std::filesystem::create_directory(kept_); }
  ~PowerTest() override { disk = nullptr; }

  // Delivers mail until the queue is empty, after the first one has come.
  bool Serve(bool waits_for_mail, int steps = 0) {
    Disk own{.folder = kept_, .steps_left = waits_for_mail ? 0 : steps};
    disk = &own;
    std::atomic<bool> has_come = !waits_for_mail;
    smtp::Service service(
        {.listen = "127.0.0.1:0"}, {}, [](std::string_view) { return true; },
        [&](std::string_view line) { has_come = has_come || line.find("delivered to") != line.npos; });
    if (waits_for_mail) own.steps_left = steps;
    Announce(service);
    while (!has_come || !testing_support::FilesIn(sys::InstallationFolder() + "/queue", "*.mail").empty()) usleep(1000);
    service.Stop();
    disk = nullptr;
    return true;
  }
  void Announce(const smtp::Service& service) {
    sys::File file;
    file.Open(address_ + ".new", {.disposition = sys::Disposition::kCreateAlways, .write = true});
    file.Write(service.address());
    std::filesystem::rename(address_ + ".new", address_);
  }
  std::string Send(const std::string& text) {
    for (siginfo_t ended = {}; !sys::FileExists(address_); usleep(1000)) {
      waitid(P_ALL, 0, &ended, WEXITED | WNOHANG | WNOWAIT);
      if (ended.si_pid != 0) return "";  // there is no service to wait for
    }
    try {
      return testing_support::SmtpClient(*sys::ReadWholeFile(address_)).SendMail("ann@x", {"bob@x"}, text);
    } catch (const std::system_error&) {
      return "";
    }
  }
  static bool WriteMail(const std::string& path, const std::string& text) {
    sys::File file;
    return file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true}) && file.Write(text);
  }
  static std::vector<std::string> MailsOfBob() {
    return testing_support::FilesIn(smtp::MailboxFolder("bob@x") + "/new");
  }

  const testing_support::TestInstallation installation_;
  const std::string kept_ = installation_.folder() + "/kept";
  const std::string address_ = installation_.folder() + "/address";
};

class EachStepTest : public PowerTest, public testing::WithParamInterface<bool> {};

TEST_P(EachStepTest, KeepsWhatWasAccepted) {
  const bool power_fails = GetParam();
  bool has_ended = false;
  for (int step = 1; !has_ended; ++step) {
    SCOPED_TRACE(step);
    for (const char* folder : {"/queue", "/mailboxes"}) std::filesystem::remove_all(installation_.folder() + folder);
    sys::DeleteFile(address_);
    testing_support::Child first([&] { return Serve(true, step); });
    const bool is_accepted = Send(kText).starts_with("250");
    has_ended = first.Succeeds();
    if (power_fails) FailPower(kept_);
    testing_support::Child([&] { return Serve(false, step % 8 + 1); }).Succeeds();
    if (power_fails) FailPower(kept_);
    ASSERT_TRUE(testing_support::Child([&] { return Serve(false); }).Succeeds());
    const std::vector<std::string> mails = MailsOfBob();
    EXPECT_LE(mails.size(), 1u);
    EXPECT_GE(mails.size(), size_t(is_accepted));
    EXPECT_THAT(mails, testing::Each(testing::EndsWith(kText)));
    if (HasFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(, EachStepTest, testing::Bool());

TEST_F(PowerTest, MailThatOutlivesItsCopyHasItsOwnFile) {
  constexpr int kMails = 60;
  const std::string queue = installation_.folder() + "/queue";
  const std::string text(200'000, 'x');
  std::filesystem::create_directory(queue);
  Disk own{.folder = kept_};
  disk = &own;
  std::vector<std::string> waiting;
  int copies_made = 0;
  {
    smtp::FreshCopies copies(queue, kNoJournal, 1'000'000);  // with room for four
    for (int i = 0; i < kMails; ++i) {
      const std::string id = std::to_string(i), path = queue + "/" + id + ".mail";
      ASSERT_TRUE(WriteMail(path, text));
      const bool has_copy = copies.Keep(id);
      copies_made += has_copy;
      if (!has_copy) Keep(path);
      if (i % 3 == 0) {
        waiting.push_back(path);
      } else {
        copies.Forget(id);
        sys::DeleteFile(path);
      }
      usleep(1000);
    }
    own.is_off = true;
  }
  disk = nullptr;
  EXPECT_GT(copies_made, 10);
  FailPower(kept_);
  const smtp::FreshCopies again(queue, kNoJournal);
  for (const std::string& path : waiting) EXPECT_TRUE(sys::ReadWholeFile(path) == text) << path;
}

// An administrator may have removed a mail meanwhile, or brought one back.
TEST_F(PowerTest, AfterAnOrderlyEndTheQueueIsWhatItsFilesSay) {
  const std::string queue = installation_.folder() + "/queue";
  const std::string removed = queue + "/removed.mail", restored = queue + "/restored.mail";
  std::filesystem::create_directory(queue);
  {
    smtp::FreshCopies copies(queue, kNoJournal);
    for (const std::string& path : {removed, restored}) EXPECT_TRUE(WriteMail(path, kText));
    EXPECT_TRUE(copies.Keep("removed") && copies.Keep("restored"));
    copies.Forget("restored");
  }
  sys::DeleteFile(removed);
  const smtp::FreshCopies again(queue, kNoJournal);
  EXPECT_FALSE(sys::FileExists(removed));
  EXPECT_TRUE(sys::FileExists(restored));
}

TEST_F(PowerTest, NoFlushThatFailsTakesAMailOutOfTheQueue) {
  const std::string queue = installation_.folder() + "/queue", path = queue + "/1.mail";
  std::filesystem::create_directory(queue);
  for (const char* failing : {"/fresh/", ".mail"}) {
    SCOPED_TRACE(failing);
    Disk own{.folder = kept_};
    disk = &own;
    smtp::FreshCopies copies(queue, kNoJournal);
    own.failing = failing;
    for (const std::string id : {"1", "2"}) {
      EXPECT_TRUE(WriteMail(queue + "/" + id + ".mail", kText));
      const bool has_copy = copies.Keep(id);
      EXPECT_TRUE(has_copy || id == "1");
      for (int attempt = 0; attempt < 2; ++attempt) copies.Release("1");
      if (!has_copy) break;
    }
    own.is_off = true;
    if (own.lost == path) FailPower(kept_);
    const smtp::FreshCopies after_kill(queue, kNoJournal);
    EXPECT_EQ(sys::ReadWholeFile(path), kText);
  }
}

TEST_F(PowerTest, AMailWhoseFlushWasBrokenOffIsOnTheDiskAfterTheNextStart) {
  const std::string queue = installation_.folder() + "/queue", path = queue + "/1.mail";
  std::filesystem::create_directory(queue);
  EXPECT_TRUE(WriteMail(path, kText));
  Disk own{.folder = kept_};
  disk = &own;
  const smtp::FreshCopies copies(queue, kNoJournal);
  own.is_off = true;
  FailPower(kept_);
  EXPECT_EQ(sys::ReadWholeFile(path), kText);
}

TEST_F(PowerTest, MailThatHasLeftDoesNotComeBackAfterAFlushThatFailed) {
  const std::string queue = installation_.folder() + "/queue", path = queue + "/1.mail";
  std::filesystem::create_directory(queue);
  Disk own{.folder = kept_};
  disk = &own;
  {
    smtp::FreshCopies copies(queue, kNoJournal);
    EXPECT_TRUE(WriteMail(path, kText) && copies.Keep("1"));
    copies.Forget("1");
    sys::DeleteFile(path);
    own.failing = "/fresh/";
  }
  disk = nullptr;
  FailPower(kept_);
  const smtp::FreshCopies again(queue, kNoJournal);
  EXPECT_FALSE(sys::FileExists(path));
}

struct FailingCase {
  const char* path;  // of what cannot be flushed
  size_t size;       // of the mails
  const char* first_answer;
  size_t arriving;
};
class FailingFlushTest : public PowerTest, public testing::WithParamInterface<FailingCase> {};

TEST_P(FailingFlushTest, IsNotBelievedLater) {
  testing_support::Child service([&] {
    Disk own{.folder = kept_};
    disk = &own;
    smtp::Service silent(
        {.listen = "127.0.0.1:0"}, {.data = {}, .submission = com::Make<Waits>(), .outbound = {}},
        [](std::string_view) { return true; }, [](std::string_view) {});
    own.failing = GetParam().path;
    Announce(silent);
    return pause() == 0;
  });
  const std::string text = kText + std::string(GetParam().size, 'x') + "\r\n";
  EXPECT_THAT(Send(text), testing::StartsWith(GetParam().first_answer));
  EXPECT_THAT(Send(text), testing::StartsWith("250"));
  service.Kill();
  FailPower(kept_);
  ASSERT_TRUE(testing_support::Child([&] { return Serve(false); }).Succeeds());
  EXPECT_EQ(MailsOfBob().size(), GetParam().arriving);
}

INSTANTIATE_TEST_SUITE_P(, FailingFlushTest,
                         testing::Values(FailingCase{"/fresh/", 10, "250", 2},
                                         FailingCase{".mail", 500'000, "452", 1}));

}  // namespace
