// The move of the quarantine loses no mail and brings none back, in a new store and in one that uses ids again.
#include "outside/scanfw/quarantine_move.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "outside/scanfw/quarantine_file.h"
#include "outside/scanfw/quarantine_testing.h"
#include "platform/com/described.h"
#include "platform/system/file.h"
#include "platform/testing/as_root.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"

namespace scanfw {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The sentence of the failure, or an empty string when the move succeeds.
std::string RefusalOf(const std::string& folder, const MoveWatcher& watcher = {}) {
  try {
    MoveQuarantine(folder, watcher);
    return "";
  } catch (const _com_error& error) {
    return text::ToUtf8(com::ReasonOf(error));
  } catch (const std::exception& error) {
    return error.what();
  }
}

// Put and Release keep expected_ in step with the store, and HasAllOnce compares the two. What a
// test changes through Sql it has to enter into expected_ itself.
class Scene : public testing_support::TestInstallation {
 protected:
  std::string NewFolder(const std::string& name) {
    fs::create_directories(folder() + "/" + name);
    return folder() + "/" + name;
  }

  void Put(const std::string& subject, size_t size = 100) {
    std::string content = "Subject: " + subject + "\r\n\r\n";
    content.resize(size, '\0');
    scanfw_testing::Quarantine(subject, content);
    expected_[subject] = content;
  }
  void Release(const std::string& subject) {
    for (const QuarantinedMail& mail : ListQuarantine())
      if (mail.subject == subject && ReleaseQuarantined(mail.id)) expected_.erase(subject);
  }
  bool HasAllOnce() const {
    // A multimap, so that a mail stored twice shows as one too many and does not vanish behind its
    // key.
    std::multimap<std::string, std::string> stored;
    for (const QuarantinedMail& mail : ListQuarantine()) stored.emplace(mail.subject, ReadQuarantined(mail.id).value());
    return std::ranges::equal(stored, expected_);
  }
  // Goes to the store in old_, so it serves only while the store lies there.
  void Sql(const std::string& script) { sqlite::Execute(store::Database(old_ + "/quarantine.edb"), script); }
  static std::vector<std::string> Names(const std::string& folder) {
    std::vector<std::string> names;
    // The new vector lives through the loop, which a reference into the temporary result would not
    // ensure.
    for (const sys::FoundFile& file : std::vector(sys::FindFiles(folder, "*").value())) names.push_back(file.name);
    return names;
  }

  // The apostrophe and the space would break a statement that is put together without quoting.
  const std::string old_ = NewFolder("Quarantine"), new_ = NewFolder("it's new");
  std::map<std::string, std::string> expected_;  // contents by subject
};

// The parameter is true for a store that gives the highest id out again once its mail is gone.
class QuarantineMoveTest : public testing::TestWithParam<bool>, public Scene {
 protected:
  // Several steps' worth.
  QuarantineMoveTest() {
    sys::ReplaceFile(old_ + "/quarantine.edb", "", 0640);
    std::string tables = store::kTables;
    if (GetParam()) tables.erase(tables.find("AUTOINCREMENT"), std::size("AUTOINCREMENT") - 1);
    Sql(tables);
    // A step ends once it has read 2 MiB, so a and b fill the first, c and d the second, and e and
    // f come in the third.
    for (const char* subject : {"a", "b", "c", "d"}) Put(subject, 1'200'000);
    for (const char* subject : {"e", "f"}) Put(subject);
  }
};

TEST_P(QuarantineMoveTest, OnlyTheStoreAndItsLogsMove) {
  NewFolder("Quarantine/wwwroot");
  sys::ReplaceFile(old_ + "/Logs/1.log", "log");
  // With a to f these are 512 mails, so that a step also ends by its limit of 256 mails: the one
  // with the ids 5 to 260.
  Sql("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 506) "
      "INSERT INTO mails (subject, content) SELECT i, i FROM n");
  for (int i = 1; i <= 506; ++i) expected_[std::to_string(i)] = std::to_string(i);
  const fs::perms rights = fs::status(old_ + "/quarantine.edb").permissions();
  EXPECT_THAT(MoveQuarantine(new_), IsEmpty());
  EXPECT_EQ(QuarantineFolder(), new_);
  EXPECT_TRUE(HasAllOnce());
  EXPECT_THAT(Names(old_), ElementsAre("wwwroot"));
  EXPECT_THAT(Names(new_), ElementsAre("Logs", "quarantine.edb"));
  EXPECT_EQ(sys::ReadWholeFile(new_ + "/Logs/1.log"), "log");
  EXPECT_EQ(fs::status(new_ + "/quarantine.edb").permissions(), rights);
}

TEST_P(QuarantineMoveTest, WhatComesAndGoesMeanwhileIsEvenedOut) {
  const auto replace = [&](const char* gone, const char* come) { Release(gone), Put(come); };
  int steps = 0;
  const auto copying = [&](ULONGLONG, ULONGLONG) {
    // The first step has copied a, so a later comparison has to remove it again; g lies behind
    // that step and still comes in the same pass.
    if (++steps == 1) replace("a", "g");
  };
  const auto done = [&](MoveStep step) {
    if (step != MoveStep::kCopied) return;
    replace("g", "G");  // in an older store under the same id, and of the same size
    Put("h");
    Release("h");
    Sql("DELETE FROM mails WHERE subject = 'c'");
    expected_.erase("c");
  };
  MoveQuarantine(new_, {copying, done});
  EXPECT_GT(steps, 2);
  EXPECT_TRUE(HasAllOnce());
  Put("i");
  // g had the id 7. A store that uses ids again gives 7 to G, 8 to h and, once h is gone, 8 to i.
  // The other goes on with 8, 9 and 10, also across the move.
  EXPECT_EQ(ListQuarantine().back().id, GetParam() ? 8 : 10);
}

TEST_P(QuarantineMoveTest, MailComesAndGoesWithoutAPause) {
  std::atomic<bool> over = false;
  std::thread traffic([&] {
    for (int i = 0; !over; ++i) {
      Put(std::to_string(i));
      // With a release there are more commits than new mails, so the move cannot do with a look at
      // the new mails alone.
      if (i % 3 == 1) Release(std::to_string(i));
    }
  });
  for (const std::string& to : {new_, old_}) EXPECT_EQ(RefusalOf(to), "");
  over = true;
  traffic.join();
  EXPECT_TRUE(HasAllOnce());
  EXPECT_THAT(Names(new_), IsEmpty());
}

TEST_P(QuarantineMoveTest, AKillAtAnyStepLeavesAStoreWithAllMail) {
  const auto die = [](auto...) { raise(SIGKILL); };
  // The child dies in the middle of the copying, and its unfinished file stays in new_ for the
  // last move of this test to replace.
  EXPECT_FALSE(testing_support::Child([&] { return MoveQuarantine(new_, {.copying = die}).empty(); }).Succeeds());
  EXPECT_TRUE(HasAllOnce());
  for (int step = 0; step <= int(MoveStep::kOldStoreDeleted); ++step) {
    const std::string from = QuarantineFolder(), to = NewFolder(std::to_string(step));
    const auto done = [&](MoveStep reached) { reached == MoveStep(step) ? die() : void(); };
    EXPECT_FALSE(testing_support::Child([&] { return MoveQuarantine(to, {.done = done}).empty(); }).Succeeds());
    // The commit of the setting decides: after the steps 0 to 2 the old store counts, after 3 and
    // 4 the new one.
    EXPECT_EQ(QuarantineFolder(), step < int(MoveStep::kStored) ? from : to);
    Put("after " + std::to_string(step));
    EXPECT_TRUE(HasAllOnce()) << step;
  }
  EXPECT_EQ(RefusalOf(new_), "");
  EXPECT_THAT(Names(new_), ElementsAre("Logs", "quarantine.edb"));
}

TEST_P(QuarantineMoveTest, AFailureLeavesNothingInTheNewFolder) {
  {
    // The four large mails alone have 4.8 million bytes, more than this.
    const testing_support::FullDisk disk(3'000'000);
    EXPECT_THAT(RefusalOf(new_), HasSubstr("disk"));
  }
  EXPECT_THAT(Names(new_), IsEmpty());
  // Fails after the rename and before the commit, so TakeBack has to delete the copy under its
  // final name.
  const auto fail = [](MoveStep step) { step == MoveStep::kNamed ? throw std::runtime_error("no") : void(); };
  EXPECT_EQ(RefusalOf(new_, {.done = fail}), "no");
  EXPECT_THAT(Names(new_), IsEmpty());
  EXPECT_EQ(QuarantineFolder(), old_);
  EXPECT_TRUE(HasAllOnce());
}

INSTANTIATE_TEST_SUITE_P(Stores, QuarantineMoveTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "ThatUseIdsAgain" : "New"; });

class QuarantineFolderTest : public testing::Test, public Scene {};

TEST_F(QuarantineFolderTest, WithoutAStoreItIsJustStored) {
  EXPECT_EQ(RefusalOf(new_), "");
  EXPECT_THAT(Names(new_), IsEmpty());
  Put("a");
  EXPECT_THAT(Names(new_), ElementsAre("Logs", "quarantine.edb"));
}

TEST_F(QuarantineFolderTest, AnotherNameOfTheOldStoreKeepsItWhole) {
  // More than the 16 MiB of one portion; a smaller file would not be cut in any case, and the test
  // would prove nothing.
  Put("a", 20'000'000);
  const std::string backup = folder() + "/backup";
  fs::create_hard_link(old_ + "/quarantine.edb", backup);
  const auto size = fs::file_size(backup);
  EXPECT_EQ(RefusalOf(new_), "");
  EXPECT_EQ(fs::file_size(backup), size);
  EXPECT_EQ(RefusalOf(old_), "");
  EXPECT_TRUE(HasAllOnce());
}

TEST_F(QuarantineFolderTest, ItHasToServeTheAccountOfTheInstallation) {
  if (testing_support::HasRunAsRoot()) return;
  constexpr uid_t kAccount = 64999;
  const auto give = [](const std::string& path, mode_t mode) {
    EXPECT_TRUE(chown(path.c_str(), kAccount, kAccount) == 0 && chmod(path.c_str(), mode) == 0) << path;
  };
  const std::string behind = NewFolder("private/store");
  // The account is given the folder below but not this one, so it owns a folder that it cannot
  // reach.
  fs::permissions(folder() + "/private", fs::perms::owner_all);
  fs::create_directory_symlink(behind, folder() + "/link");
  give(behind, 02770);
  // Without the set-group-ID bit new files take the group of whoever makes them.
  give(new_, 0770);
  give(folder(), 02770);
  EXPECT_THAT(RefusalOf(behind), HasSubstr("pass through"));
  EXPECT_THAT(RefusalOf(folder() + "/link"), HasSubstr("pass through"));
  EXPECT_THAT(RefusalOf(new_), HasSubstr("2770"));
  give(new_, 02770);
  EXPECT_EQ(RefusalOf(new_), "");
}

TEST_F(QuarantineFolderTest, SomeAreRefused) {
  Put("a");
  fs::create_directory_symlink(old_, folder() + "/link");
  sys::ReplaceFile(NewFolder("store") + "/quarantine.edb", "other");
  sys::ReplaceFile(NewFolder("journal") + "/quarantine.edb-journal", "other");
  fs::permissions(NewFolder("closed"), fs::perms::owner_read | fs::perms::owner_exec);
  const std::pair<const char*, const char*> kCases[] = {{"missing", "no such"},           {"link", "uses this"},
                                                        {"Quarantine/Logs", "uses this"}, {"store", "holds a"},
                                                        {"journal", "holds a"},           {"closed", "may not write"}};
  for (const auto& [name, reason] : kCases) EXPECT_THAT(RefusalOf(folder() + "/" + name), HasSubstr(reason));

  const auto second_move = [&](ULONGLONG, ULONGLONG) {
    // The temporary thread is joined at the end of the statement, so the first move is still in
    // its callback, with its mutex held, while the second is refused.
    std::jthread([&] { EXPECT_THAT(RefusalOf(NewFolder("third")), HasSubstr("being moved")); });
  };
  EXPECT_EQ(RefusalOf(new_, {.copying = second_move}), "");

  std::error_code too_large;
  // A file with a hole gets this size without taking the room. Where the file system refuses one
  // so large, the test ends here.
  fs::resize_file(new_ + "/quarantine.edb", fs::space(old_).capacity + 1, too_large);
  if (too_large) return;
  EXPECT_THAT(RefusalOf(old_), HasSubstr("too little room"));
}

}  // namespace
}  // namespace scanfw
