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
#include <fstream>
#include <map>
#include <mutex>
#include <set>

#include "platform/smtp/mailbox.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/fresh_copies.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/system/installation.h"
#include "platform/system/mount_number.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/smtp_client.h"

namespace {

constexpr auto kNoJournal = [](std::string_view) {};
constexpr char kText[] = "Subject: x\r\n\r\ntext\r\n";

// A power failure leaves what was flushed, and may leave any of the rest: here nothing, or the names of files and the
// marks of copies, but no mail.
enum class End { kKill, kPowerFailure, kPowerFailureAfterNames };
// sys::MountNumber below returns this, so a start after a mere kill finds the same number as
// before.
DWORD mount = 1;  // another one after each failure of the power

// A disk that keeps only what was flushed: the content of each file at that moment, and the names in each folder.
struct Disk {
  std::string folder;
  std::atomic<int> steps_left = 0;   // the process is killed in front of the last one; 0: never
  std::string failing = "none";      // the first file whose path and | hold this text is never kept, and says so once
  std::string lost = {};             // its path
  std::atomic<bool> is_off = false;  // keeps nothing more
};
Disk* disk = nullptr;  // none: the real one

// Held while it writes: a slow copy must not replace a later one, and no end leaves half of one.
std::mutex disk_lock;

// With 3 steps left two calls go through, and the process dies in front of what the third would
// do. Zero and negative numbers never count down. The lock is taken first, so that no copy in kept
// is cut off by the kill.
void Step() {
  if (!disk || disk->steps_left <= 0 || --disk->steps_left != 0) return;
  const std::lock_guard hold(disk_lock);
  kill(getpid(), SIGKILL);
}

// Named after the inode and its time of birth, not after the path: a file that is flushed and then
// renamed still finds its content, and a new file that gets the inode of a deleted one does not.
std::string KeptCopy(const std::string& folder, const std::string& path) {
  struct statx status = {};
  statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return folder + "/" + std::to_string(status.stx_ino) + "." + std::to_string(status.stx_btime.tv_sec) + "." +
         std::to_string(status.stx_btime.tv_nsec);
}

// The whole path becomes one file name, as "/a/queue" becomes "%a%queue". It cannot clash with the
// name of a copy, which begins with a digit.
std::string KeptNames(const std::string& folder, std::string path) {
  std::ranges::replace(path, '/', '%');
  return folder + "/" + path;
}

// Of a file its content, of a folder the names of its files.
void Keep(const std::string& folder, const std::string& path) {
  const std::lock_guard hold(disk_lock);
  // Files may vanish while they are listed or copied; such errors are passed over.
  std::error_code gone;
  if (!std::filesystem::is_directory(path, gone)) {
    std::filesystem::copy_file(path, KeptCopy(folder, path), std::filesystem::copy_options::overwrite_existing, gone);
    return;
  }
  std::ofstream names(KeptNames(folder, path));
  for (const auto& entry : std::filesystem::directory_iterator(path, gone)) {
    // Two lines for each file: its name, and where its content would be. If the file itself was
    // never flushed there is no such copy, and after a failure of the power it is there but empty.
    if (entry.is_regular_file(gone)) names << entry.path().string() << "\n" << KeptCopy(folder, entry.path()) << "\n";
  }
}

template <class Use>
void ForAllPaths(Use use) {
  for (const char* name : {"/queue", "/mailboxes"}) {
    const std::string folder = sys::InstallationFolder() + name;
    if (!sys::FolderExists(folder)) continue;
    std::error_code gone;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, gone)) use(entry.path().string());
    // The iterator leaves out the folder in which it starts, but its names have to be kept as
    // well.
    use(folder);
  }
}

// Stands in for fsync, fdatasync and syncfs. It counts as a step before it keeps anything, so a
// kill here means that the flush has not happened.
int Flush(int descriptor, long call) {
  if (!disk) return int(syscall(call, descriptor));
  Step();
  const std::string path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
  // A lost file reports success from its second flush on although nothing is kept, as a system may
  // do that tells of a write error only once. Whoever believes the second flush loses the mail.
  if (path == disk->lost || disk->is_off) return 0;
  // The | marks the end of the path: "/queue|" is the folder itself, but not "/queue/1.mail".
  if (disk->lost.empty() && (path + "|").find(disk->failing) != path.npos) {
    // After a syncfs no single file is lost. The text only has to be set, so that no second call
    // fails.
    disk->lost = call == SYS_syncfs ? "none" : path;
    errno = EIO;
    return -1;
  }
  // A syncfs covers the whole file system, whichever descriptor it got, so all that the tests look
  // at is kept.
  if (call == SYS_syncfs) {
    ForAllPaths([](const std::string& path) { Keep(disk->folder, path); });
  } else {
    Keep(disk->folder, path);
  }
  return 0;
}

bool WriteFile(const std::string& path, const std::string& text) {
  sys::File file;
  return file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true}) && file.Write(text);
}

// Turns the real folders into what the disk would show after the failure. A kill changes nothing,
// since the system still holds all that was written.
void FailPower(const std::string& folder, End end = End::kPowerFailure) {
  if (end == End::kKill) return;
  ++mount;
  std::map<std::string, std::string> contents;
  ForAllPaths([&](const std::string& path) {
    // Only names from the last flush of their folder come back, each with the content of its own
    // last flush. Files in the same folders that are in no such list are deleted below.
    if (end == End::kPowerFailure) {
      std::ifstream names(KeptNames(folder, path));
      for (std::string name, copy; std::getline(names, name) && std::getline(names, copy);) {
        contents[name] = sys::ReadWholeFile(copy).value_or("");
      }
    } else if (!std::filesystem::is_directory(path)) {
      // Here all present names survive, but a file that was never flushed is empty. Only what lies
      // under /fresh/ has its present content.
      const bool has_marks = path.find("/fresh/") != path.npos;
      contents[path] = sys::ReadWholeFile(has_marks ? path : KeptCopy(folder, path)).value_or("");
    }
  });
  ForAllPaths([&](const std::string& path) {
    if (!std::filesystem::is_directory(path) && !contents.contains(path)) sys::DeleteFile(path);
  });
  for (const auto& [path, content] : contents) EXPECT_TRUE(WriteFile(path, content)) << path;
  // What has survived is now on the disk, and a second failure must start from it. The files may
  // also have been made anew, so the old lists could point to copies of other inodes.
  ForAllPaths([&](const std::string& path) { Keep(folder, path); });
}

// Holds each mail in its submission, so that it is still in the queue when the process is killed.
class Waits final : public com::Object<IMailTransportSubmission> {
 public:
  HRESULT OnMessageSubmission(IMailMsgProperties*, IUnknown*, void*) override { return pause(), S_OK; }
};

// Lets mails go on when all are there.
class Gate final : public com::Object<IMailTransportSubmission> {
 public:
  explicit Gate(const std::atomic<bool>& is_open) : is_open_(is_open) {}
  HRESULT OnMessageSubmission(IMailMsgProperties*, IUnknown*, void*) override {
    while (!is_open_) usleep(1000);
    return S_OK;
  }

 private:
  // Belongs to Serve, where it is declared before the service and so outlives it.
  const std::atomic<bool>& is_open_;
};

}  // namespace

// In front of the platform's, whatever the test runs on.
DWORD sys::MountNumber(const std::string&) {
  return mount;
}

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
// The name is really gone, but the kept list of its folder still has it until the folder is
// flushed. A failure of the power before that brings the file back.
PUBLIC int unlink(const char* path) noexcept {
  Step();
  return int(syscall(SYS_unlink, path));
}
// As with unlink, the kept list knows the new name only after a flush of the folder.
PUBLIC int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept {
  Step();
  return int(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
}

namespace {

class PowerTest : public testing::Test {
 protected:
  PowerTest() { std::filesystem::create_directory(kept_); }
  // Tests let it point to a Disk of their own, which has ended by now, while the members of this
  // class are still to be destroyed.
  ~PowerTest() override { disk = nullptr; }

  // Negative, so that Step never counts it down; Serve puts a 1 in its place once the queue is
  // empty.
  static constexpr int kAtTheEnd = -1;

  // Delivers mail until the queue is empty, after so many have come. Of several, the steps count from the last on, or
  // from the moment when all are delivered.
  bool Serve(int mails, int steps = 0) {
    Disk own{.folder = kept_, .steps_left = mails > 0 ? 0 : steps};
    disk = &own;
    std::atomic<int> missing = mails;
    // A single mail needs no gate, and without mails there is nothing to wait for.
    std::atomic<bool> is_open = mails <= 1, has_come = mails == 0;
    smtp::Service service({.listen = "127.0.0.1:0"},
                          {.data = {}, .submission = com::Make<Gate>(is_open), .outbound = {}},
                          {.is_local = [](std::string_view) { return true; },
                           .journal =
                               [&](std::string_view line) {
                                 // Such a line is journaled for each mail that comes. With 32 of
                                 // them, 31 return here, and the last one starts the count of
                                 // steps and opens the gate, in this order, so that no step of the
                                 // deliveries is missed.
                                 if (line.find(": from ") == line.npos || --missing > 0) return;
                                 if (!is_open && steps != kAtTheEnd) own.steps_left = steps;
                                 has_come = is_open = true;
                               }});
    // With one mail or none the count begins here, when the service has started but no client
    // knows its address yet.
    if (is_open) own.steps_left = steps;
    Announce(service);
    while (!has_come || !testing_support::FilesIn(sys::InstallationFolder() + "/queue", "*.mail").empty()) usleep(1000);
    // The next flush, removal or renaming kills the process, at the latest while the service
    // stops, if it still does one.
    if (steps == kAtTheEnd) own.steps_left = 1;
    service.Stop();
    disk = nullptr;
    return true;
  }
  void Announce(const smtp::Service& service) {
    sys::File file;
    file.Open(address_ + ".new", {.disposition = sys::Disposition::kCreateAlways, .write = true});
    file.Write(service.address());
    // Send waits for this name and reads the file at once, so it may appear only when the address
    // is in it.
    std::filesystem::rename(address_ + ".new", address_);
  }
  std::string Send(const std::string& text) {
    for (siginfo_t ended = {}; !sys::FileExists(address_); usleep(1000)) {
      // Only looks whether a child has ended: WNOWAIT leaves it to be collected by its Child, and
      // without WNOHANG this would wait for the end.
      waitid(P_ALL, 0, &ended, WEXITED | WNOHANG | WNOWAIT);
      if (ended.si_pid != 0) return "";  // there is no service to wait for
    }
    try {
      return testing_support::SmtpClient(*sys::ReadWholeFile(address_)).SendMail("ann@x", {"bob@x"}, text);
    } catch (const std::system_error&) {
      // The service was killed during the session or before it. Without an answer the mail does
      // not count as accepted, though it may still arrive.
      return "";
    }
  }
  static std::vector<std::string> MailsOfBob() {
    return testing_support::FilesIn(smtp::MailboxFolder("bob@x") + "/new");
  }

  // Declared first, because the paths below are made from its folder.
  const testing_support::TestInstallation installation_;
  const std::string kept_ = installation_.folder() + "/kept";
  const std::string address_ = installation_.folder() + "/address";
};

struct StepsCase {
  int mails;
  End end;
  size_t size = 0;  // of their text; there are no copies of large ones
};
class EachStepTest : public PowerTest, public testing::WithParamInterface<StepsCase> {};

// From the 17th of a second on, mails have one flush for all their mailboxes.
constexpr int kFew = 16, kMany = 2 * kFew;
constexpr size_t kLarge = 300'000;

// Kills the service in front of a later step in each round, until a round is reached that has
// fewer steps than that and ends by itself. Each round then fails the power, kills the next start
// as well, fails the power again, and lets a third service deliver what is left.
TEST_P(EachStepTest, KeepsWhatWasAccepted) {
  const auto [mails, end, size] = GetParam();
  // Many mails take many steps, so only every 15th is tried.
  const int stride = mails == 1 ? 1 : 15;
  bool has_ended = false;
  for (int step = 1; !has_ended; step += stride) {
    SCOPED_TRACE(step);
    // Each round starts from nothing. An old address would send the client to a service that has
    // ended.
    for (const char* name : {"/queue", "/mailboxes", "/kept", "/address"}) {
      std::filesystem::remove_all(installation_.folder() + name);
    }
    std::filesystem::create_directory(kept_);
    testing_support::Child first([&] { return Serve(mails, step); });
    std::set<std::string> sent, accepted;
    for (int i = 0; i < mails; ++i) {
      const std::string text = "Subject: " + std::to_string(i) + "\r\n\r\ntext" + std::string(size, 'x') + "\r\n";
      sent.insert(text);
      if (Send(text).starts_with("250")) accepted.insert(text);
    }
    // True only if no step killed it; this round is still checked to its end.
    has_ended = first.Succeeds();
    FailPower(kept_, end);
    // The recovery is interrupted too, at a step that goes round: with a stride of 1, step 7 gives
    // 8 and step 8 gives 1. Whether it was killed or came to its end does not matter.
    testing_support::Child([&] { return Serve(0, step % (8 * stride) + 1); }).Succeeds();
    FailPower(kept_, end);
    ASSERT_TRUE(testing_support::Child([&] { return Serve(0); }).Succeeds());
    for (const std::string& mail : MailsOfBob()) {
      // The service puts lines of its own in front. A mail without its subject becomes an empty
      // text, which was never sent and so fails below.
      const std::string text = mail.substr(std::min(mail.find("Subject: "), mail.size()));
      // Each text is erased when it is first found, so a second arrival fails here just as a mail
      // that was cut off does. One that was sent but not accepted may arrive or not.
      EXPECT_EQ(sent.erase(text), 1u) << text;
      accepted.erase(text);
    }
    EXPECT_THAT(accepted, testing::IsEmpty());
    if (HasFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(, EachStepTest,
                         testing::Values(StepsCase{1, End::kKill}, StepsCase{1, End::kPowerFailure},
                                         StepsCase{1, End::kPowerFailureAfterNames},
                                         StepsCase{1, End::kPowerFailure, kLarge},
                                         StepsCase{1, End::kPowerFailureAfterNames, kLarge},
                                         StepsCase{kMany, End::kKill}, StepsCase{kMany, End::kPowerFailure},
                                         StepsCase{kMany, End::kPowerFailureAfterNames}));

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
      ASSERT_TRUE(WriteFile(path, text));
      const bool has_copy = copies.Keep(id, path);
      copies_made += has_copy;
      // Without a copy the mail needs a flush of its own file, which the test does here in place
      // of the queue.
      if (!has_copy) Keep(kept_, path);
      // 20 of the 60 mails stay, and must outlast the copies that are made after them.
      if (i % 3 == 0) {
        waiting.push_back(path);
      } else {
        copies.Forget(id);
        sys::DeleteFile(path);
      }
      usleep(1000);
    }
    // What is flushed when the copies end no longer counts, so the waiting mails must have been
    // kept before.
    own.is_off = true;
  }
  disk = nullptr;
  // More copies than there is room for at one time, so room was used again while mails were
  // waiting.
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
    for (const std::string& path : {removed, restored}) EXPECT_TRUE(WriteFile(path, kText));
    EXPECT_TRUE(copies.Keep("removed", removed) && copies.Keep("restored", restored));
    // Now the copies and the files disagree both ways: one mail is still held but its file goes
    // below, the other is forgotten but its file stays. The files decide.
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
  Disk own{.folder = kept_};
  disk = &own;
  smtp::FreshCopies copies(queue, kNoJournal);
  // Set after the start, so that it is the flush for this copy that fails. Keep must then say that
  // there is none.
  own.failing = "/fresh/";
  EXPECT_TRUE(WriteFile(path, kText));
  EXPECT_FALSE(copies.Keep("1", path));
  own.is_off = true;
  // The first object still lives, so nothing of its orderly end has happened, just as after a
  // kill.
  const smtp::FreshCopies after_kill(queue, kNoJournal);
  EXPECT_EQ(sys::ReadWholeFile(path), kText);
}

TEST_F(PowerTest, AChangedMailIsThereWhenTheNameOfItsRecordCannotBeFlushed) {
  const std::string queue = installation_.folder() + "/queue";
  std::filesystem::create_directory(queue);
  smtp::NewMail arriving(queue);
  com::Ptr<smtp::Mail> mail = arriving.Finish({.sender = "ann@x", .recipients = {"bob@x"}});
  mail->Save();
  mail->WriteContent(0, 4, nullptr, reinterpret_cast<const BYTE*>("text"), nullptr);
  mail->Commit(nullptr);
  // The first Save went to the real disk. In the second one only the flush of the queue folder
  // itself fails; the mail must then be found with its new content of 4 bytes, not with the old
  // one.
  Disk own{.folder = kept_, .failing = "/queue|"};
  disk = &own;
  EXPECT_ANY_THROW(mail->Save());
  mail.Reset();
  EXPECT_EQ(com::Make<smtp::Mail>(queue, arriving.id())->ContentSize(), 4u);
}

TEST_F(PowerTest, MailThatHasLeftDoesNotComeBackAfterAFlushThatFailed) {
  const std::string queue = installation_.folder() + "/queue", path = queue + "/1.mail";
  std::filesystem::create_directory(queue);
  Disk own{.folder = kept_};
  disk = &own;
  {
    smtp::FreshCopies copies(queue, kNoJournal);
    EXPECT_TRUE(WriteFile(path, kText) && copies.Keep("1", path));
    copies.Forget("1");
    sys::DeleteFile(path);
    // The block ends right after this, so the failure meets what is still flushed at the end of
    // the copies.
    own.failing = "/fresh/";
  }
  disk = nullptr;
  FailPower(kept_);
  const smtp::FreshCopies again(queue, kNoJournal);
  EXPECT_FALSE(sys::FileExists(path));
}

// Many mails are in their mailboxes and have left the queue, but nothing was flushed.
class DeliveriesTest : public PowerTest {
 protected:
  DeliveriesTest() {
    std::filesystem::create_directory(queue_);
    disk = &own_;
  }
  // Uses up the 16 mails of this second that get 0 as their answer and so have to flush their
  // mailboxes themselves. As the clock stands still, all later ones in the test are covered
  // together.
  static void BeginManyOthers(smtp::FreshCopies* copies) {
    for (int i = 0; i < kFew; ++i) EXPECT_EQ(copies->CoverMailboxes(""), 0u);
  }
  // Leaves 32 mails without files in the queue whose mailboxes nobody has flushed. The copies are
  // all that could bring them back.
  void Deliver(smtp::FreshCopies* copies) {
    BeginManyOthers(copies);
    for (int i = 0; i < kMany; ++i) {
      EXPECT_TRUE(WriteFile(PathOf(i), kText) && copies->Keep(std::to_string(i), PathOf(i)));
    }
    for (int i = 0; i < kMany; ++i) {
      EXPECT_NE(copies->CoverMailboxes(std::to_string(i)), 0u);
      EXPECT_TRUE(copies->Forget(std::to_string(i)));
      sys::DeleteFile(PathOf(i));
    }
  }
  std::string PathOf(int mail) const { return queue_ + "/" + std::to_string(mail) + ".mail"; }
  size_t InQueue() const { return testing_support::FilesIn(queue_, "*.mail").size(); }

  testing_support::TestClock clock_;  // no second passes by itself
  const std::string queue_ = installation_.folder() + "/queue";
  const std::string mailbox_ = installation_.folder() + "/mailboxes";
  Disk own_{.folder = kept_};
};

TEST_F(DeliveriesTest, AreFlushedByTheStartAfterAKill) {
  smtp::FreshCopies killed(queue_, kNoJournal);
  Deliver(&killed);
  std::filesystem::create_directory(mailbox_);
  EXPECT_TRUE(WriteFile(mailbox_ + "/1", kText));
  // The first object has not ended, which stands for the kill. This start has to flush what the
  // mailboxes got, before it lets go of the copies.
  const smtp::FreshCopies next(queue_, kNoJournal);
  EXPECT_EQ(InQueue(), 0u);
  // From here on nothing more is kept, so the file below survives only if the start has flushed
  // it.
  own_.is_off = true;
  FailPower(kept_);
  EXPECT_EQ(sys::ReadWholeFile(mailbox_ + "/1"), kText);
}

TEST_F(DeliveriesTest, ComeAgainWhenTheFlushAtTheEndFails) {
  {
    smtp::FreshCopies copies(queue_, kNoJournal);
    Deliver(&copies);
    own_.failing = "/fresh/";
  }
  const smtp::FreshCopies next(queue_, kNoJournal);
  // Nobody knows whether the mailboxes have them, so all 32 are in the queue again: rather twice
  // than never.
  EXPECT_EQ(InQueue(), size_t(kMany));
}

TEST_F(DeliveriesTest, ComeAgainWhenTheFlushAtTheStartFails) {
  smtp::FreshCopies killed(queue_, kNoJournal);
  Deliver(&killed);
  own_.failing = "/fresh/";
  // The start itself fails instead of going on without the mails; the next one brings them back.
  EXPECT_THROW(smtp::FreshCopies(queue_, kNoJournal), std::runtime_error);
  const smtp::FreshCopies next(queue_, kNoJournal);
  EXPECT_EQ(InQueue(), size_t(kMany));
}

TEST_F(DeliveriesTest, ComeAgainWhenTheFlushOfTheSecondFails) {
  {
    std::atomic<bool> has_failed = false;
    smtp::FreshCopies copies(queue_, [&](std::string_view) { has_failed = true; });
    Deliver(&copies);
    // A further mail that is covered but not yet forgotten when the flush fails.
    EXPECT_TRUE(WriteFile(PathOf(kMany), kText) && copies.Keep(std::to_string(kMany), PathOf(kMany)));
    EXPECT_NE(copies.CoverMailboxes(std::to_string(kMany)), 0u);
    own_.failing = "/fresh/";
    // Lets the second pass after which the common flush is due.
    clock_.Sleep(1000);
    while (!has_failed) usleep(1000);
    // Nobody can tell whether the flush has lost what this one's mailbox got meanwhile.
    EXPECT_FALSE(copies.Forget(std::to_string(kMany)));
    // It must now have a flush of its own.
    EXPECT_EQ(copies.CoverMailboxes(std::to_string(kMany)), 0u);
  }
  const smtp::FreshCopies next(queue_, kNoJournal);
  // The 32 that had left come again, and the file of the further one was never deleted.
  EXPECT_EQ(InQueue(), size_t(kMany + 1));
}

TEST_F(DeliveriesTest, AreFlushedAtOnceWhenTheirCopiesAreGone) {
  constexpr size_t kTable = 128 * 1024, kBlock = 4096;
  // Room for 32 copies of a block each beside the table, so the 33rd mail needs the room of an
  // earlier one.
  smtp::FreshCopies copies(queue_, kNoJournal, kTable + kMany * kBlock);
  BeginManyOthers(&copies);
  for (int i = 0; i <= kMany; ++i) {
    if (i == kMany) {
      EXPECT_NE(copies.CoverMailboxes("0"), 0u);
    }
    EXPECT_TRUE(WriteFile(PathOf(i), kText) && copies.Keep(std::to_string(i), PathOf(i)));
  }
  while (sys::ReadWholeFile(queue_ + "/fresh/1")->starts_with('0')) usleep(1000);  // until it is emptied
  // The mail can no longer be brought back from a copy, so Forget must flush its mailbox before it
  // agrees that the file may go.
  EXPECT_FALSE(copies.Has("0"));
  std::filesystem::create_directory(mailbox_);
  EXPECT_TRUE(WriteFile(mailbox_ + "/1", kText));
  EXPECT_TRUE(copies.Forget("0"));
  own_.is_off = true;
  FailPower(kept_);
  EXPECT_EQ(sys::ReadWholeFile(mailbox_ + "/1"), kText);
}

class MailProgramTest : public PowerTest, public testing::WithParamInterface<End> {};

// A user has deleted some mails and moved others before their mailboxes were flushed.
TEST_P(MailProgramTest, FindsNoMailAgainAfterAKillAndAllOthersAfterAPowerFailure) {
  testing_support::Child first([&] { return Serve(kMany, kAtTheEnd); });
  for (int i = 0; i < kMany; ++i) EXPECT_THAT(Send(std::to_string(i) + kText), testing::StartsWith("250"));
  // It is killed at the end, so its result says nothing.
  first.Succeeds();
  const std::string mailbox = smtp::MailboxFolder("bob@x");
  std::set<std::string> kept;
  int number = 0;
  testing_support::ForFilesIn(mailbox + "/new", "*", [&](const std::string& path, const std::string& mail) {
    // Of 32 mails 10 are deleted, 11 are moved to cur as seen, and 11 stay in new; 22 are kept.
    if (++number % 3 != 0) kept.insert(mail);
    if (number % 3 == 0) sys::DeleteFile(path);
    if (number % 3 == 1) sys::MoveFile(path, mailbox + "/cur/" + sys::FileNameOf(path) + ":2,S", false);
  });
  EXPECT_EQ(number, kMany);
  FailPower(kept_, GetParam());
  ASSERT_TRUE(testing_support::Child([&] { return Serve(0); }).Succeeds());
  std::vector<std::string> mails = MailsOfBob();
  for (const std::string& mail : testing_support::FilesIn(mailbox + "/cur")) mails.push_back(mail);
  // After a kill a deleted mail must not come back, nor a moved one come twice. After a failure of
  // the power that is allowed, and only the kept ones must be there.
  if (GetParam() == End::kKill) {
    EXPECT_EQ(mails.size(), kept.size());
  }
  for (const std::string& mail : kept) EXPECT_THAT(mails, testing::Contains(mail));
}

INSTANTIATE_TEST_SUITE_P(, MailProgramTest,
                         testing::Values(End::kKill, End::kPowerFailure, End::kPowerFailureAfterNames));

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
    smtp::Service silent({.listen = "127.0.0.1:0"}, {.data = {}, .submission = com::Make<Waits>(), .outbound = {}},
                         {.is_local = [](std::string_view) { return true; }, .journal = [](std::string_view) {}});
    // Set after the start and before any client knows the address, so it is the first mail that
    // meets the failure.
    own.failing = GetParam().path;
    Announce(silent);
    // The service waits here until it is killed; its mails never leave the queue.
    return pause() == 0;
  });
  const std::string text = kText + std::string(GetParam().size, 'x') + "\r\n";
  // When only the copy fails, the mail's own file is enough and both arrive. When the file of a
  // large mail fails, the client is told to try again later, and only the second arrives.
  EXPECT_THAT(Send(text), testing::StartsWith(GetParam().first_answer));
  EXPECT_THAT(Send(text), testing::StartsWith("250"));
  service.Kill();
  FailPower(kept_);
  ASSERT_TRUE(testing_support::Child([&] { return Serve(0); }).Succeeds());
  EXPECT_EQ(MailsOfBob().size(), GetParam().arriving);
}

INSTANTIATE_TEST_SUITE_P(, FailingFlushTest,
                         testing::Values(FailingCase{"/fresh/", 10, "250", 2}, FailingCase{".eml", 500'000, "452", 1}));

}  // namespace
