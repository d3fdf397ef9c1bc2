// Files, locks and merges: nothing that was learnt is lost, and nothing is counted twice.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "outside/spamcore/checksum.h"
#include "outside/spamcore/testing/training.h"
#include "platform/system/installation.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace spamcore_testing {
namespace {

using namespace Spamcore;
using namespace SpamcoreLW;
using testing_support::Child;
using testing_support::TestInstallation;
using text::FromUtf8;

using Mails = std::pair<DWORD, DWORD>;  // spam and good

// Besides fetching the counts, this checks two rules at each call: a file can be used for
// filtering from 100 spam and 100 good mails on, and it holds tokens exactly when it has learnt
// some mail.
Mails MailsIn(const std::string& weights) {
  DWORD filterable, spam, good, tokens;
  EXPECT_EQ(FilterableWeightsFile(weights.c_str(), &filterable, &spam, &good, &tokens), S_OK);
  EXPECT_EQ(filterable != 0, spam >= 100 && good >= 100);
  EXPECT_EQ(tokens != 0, spam + good != 0);
  return {spam, good};
}

// SUCCEEDED also accepts S_FALSE, which MakeWeights returns when the weights are already up to
// date.
Mails Learnt() {
  EXPECT_TRUE(SUCCEEDED(MakeWeights()));
  return MailsIn(Files().weights);
}

// A missing file gets a text of its own, so comparisons before and after a step also work for
// files that are not there.
std::string BytesOf(const std::string& path) {
  return sys::ReadWholeFile(path).value_or("(missing)");
}

HRESULT Reconcile(const std::string& result, const std::vector<std::string>& inputs, sys::Event* stop = nullptr) {
  std::vector<std::u16string> paths;
  // The strings are all stored before the first pointer is taken. Adding to the vector later could
  // move them and leave the list with dangling pointers. The list ends with a null pointer.
  for (const std::string& input : inputs) paths.push_back(FromUtf8(input));
  std::vector<const char16_t*> list;
  for (const std::u16string& path : paths) list.push_back(path.c_str());
  list.push_back(nullptr);
  return ReconcileTokFiles(FromUtf8(result).c_str(), list.data(), stop);
}

// Two installations stand for two computers that exchange files. The tests work in installation_,
// and TeachOther switches to other_ and back.
class TokenFiles : public testing::Test {
 protected:
  // Teaches another installation, which learns on with each call.
  Files TeachOther(int spam, int good) {
    sys::SetInstallationFolder(other_.folder());
    // The paths are taken while the other folder is set, so they still lead there after the switch
    // back.
    const Files files;
    EXPECT_EQ(Teach(files.spam, Texts(SpamText, spam)), S_OK);
    EXPECT_EQ(Teach(files.good, Texts(GoodText, good)), S_OK);
    EXPECT_EQ(MakeWeights(), S_OK);
    sys::SetInstallationFolder(installation_.folder());
    return files;
  }
  std::string Path(const std::string& name) const { return installation_.folder() + "/Data/" + name; }
  // Keeps the present state of a file under a new name, since the next TeachOther changes the
  // original.
  std::string Copy(const std::string& path, const std::string& name) const {
    sys::ReplaceFile(Path(name), BytesOf(path));
    return Path(name);
  }

  TestInstallation other_;
  TestInstallation installation_;
  const Files files_;
  const std::u16string spam_ = FromUtf8(files_.spam);
};

TEST_F(TokenFiles, WhatWasExtractedIsCountedOnceWhateverIsLoaded) {
  EXPECT_EQ(MailsIn(files_.weights), Mails(0, 0));
  CSpamFilter filter;
  EXPECT_EQ(filter.ExtractTokens(nullptr, 9), S_FALSE);
  EXPECT_TRUE(filter.Empty());
  // The length ends the text after "one two", so the third word is not read.
  EXPECT_EQ(filter.ExtractTokens("one two three", 7), S_OK);
  EXPECT_EQ(filter.TokenCount(nullptr, nullptr), 3u);
  EXPECT_EQ(filter.Load(spam_, 0), kFileMissing);
  Teach(files_.spam, {"two", "four"});
  // This copy is made before any Save, so its mail still counts as not yet saved.
  const CSpamFilter copy = filter;
  // Loading twice must not double anything, and saving again must not count the extracted mail
  // again. Two taught mails and one extracted make 3 in both rounds.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(filter.Load(spam_, 0), S_OK);
    EXPECT_EQ(filter.Load(spam_, 0), S_OK);
    EXPECT_EQ(filter.TokenCount(nullptr, nullptr), 4u);
    EXPECT_EQ(filter.Save(spam_), S_OK);
    EXPECT_EQ(Learnt(), Mails(3, 0));
  }
  filter.ClearTokens();
  EXPECT_TRUE(filter.Empty());

  filter = copy;
  // Save adds to what the file holds even without a Load: 3 + 1 = 4, where overwriting would leave
  // 1.
  EXPECT_EQ(filter.Save(spam_), S_OK) << "without a Load";
  EXPECT_EQ(Learnt(), Mails(4, 0));
}

TEST_F(TokenFiles, LargeBatchesAreCountedLikeSmallOnes) {
  const std::vector<std::string> texts = Texts(SpamText, 20'000);
  Teach(files_.good, Texts(GoodText, 100));
  Teach(files_.spam, texts);
  MakeWeights();
  const LONG verdict = VerdictOn(texts[0]);
  sys::DeleteFile(files_.spam);
  // The number of texts has to be a multiple of 5000, or the last step would run past the end.
  // Here it makes four batches.
  for (auto at = texts.begin(); at != texts.end(); at += 5000) Teach(files_.spam, {at, at + 5000});
  EXPECT_EQ(MakeWeights(), S_OK);
  EXPECT_EQ(VerdictOn(texts[0]), verdict);
}

TEST_F(TokenFiles, AreForOwnerAndGroupAndHoldNoWord) {
  // Without a mask, the permissions found below are those the library itself asked for.
  umask(0);
  Teach(files_.spam, {"confidential"});
  MakeWeights();
  for (const std::string& path : {files_.spam, files_.weights}) {
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0660));
    EXPECT_THAT(BytesOf(path), testing::Not(testing::HasSubstr("confid")));
  }
}

TEST_F(TokenFiles, TrainersAtTheSameTimeLoseNoMail) {
  // Each trainer teaches 25 batches of 2 mails, so both together must reach 100. A batch lost to
  // the other's writing would leave fewer.
  const auto train = [&] {
    for (int i = 0; i < 25; ++i) {
      if (Teach(files_.spam, Texts(SpamText, 2, i)) != S_OK) return false;
    }
    return true;
  };
  // Both run before either is waited for, so that their writes can overlap.
  Child first(train), second(train);
  EXPECT_TRUE(first.Succeeds());
  EXPECT_TRUE(second.Succeeds());
  EXPECT_EQ(Learnt(), Mails(100, 0));
}

TEST_F(TokenFiles, AKilledTrainerLeavesAWholeFileAndAFreeLock) {
  const std::vector<std::string> batch = Texts(SpamText, 10);
  DWORD before = 0;
  // The trainer is killed after 0 to 19 milliseconds, so that the end falls on different moments
  // of its work.
  for (useconds_t life = 0; life < 20'000; life += 1'000) {
    Child trainer([&] {
      while (Teach(files_.spam, batch) == S_OK) MakeWeights();
      return false;
    });
    usleep(life);
    trainer.Kill();
    // The result is not needed here. The call checks that the weights file can still be read.
    MailsIn(files_.weights);
    // This would fail if the dead trainer still held the lock or had left half a file.
    ASSERT_EQ(Teach(files_.spam, batch), S_OK);
    const DWORD now = Learnt().first;
    // Stores the new count while comparing it with the old one. It has to grow in each round,
    // because the batch above was just added.
    EXPECT_GT(now, std::exchange(before, now));
    // A batch arrives whole or not at all, so the count stays a multiple of 10.
    EXPECT_EQ(now % 10, 0u);
  }
}

TEST_F(TokenFiles, OnAFullDiskTheFileStaysAndTheMailsArriveLater) {
  Teach(files_.spam, {"first"});
  const std::vector<std::string> before = testing_support::FilesIn(Path(""));
  CSpamFilter filter;
  const std::string text = SpamText(1);
  filter.ExtractTokens(text.data(), ULONG(text.size()));
  {
    const testing_support::FullDisk full(100);
    EXPECT_EQ(filter.Save(spam_), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
    EXPECT_EQ(MakeWeights(), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  }
  // Neither a changed file nor a leftover one may remain after the failed writes.
  EXPECT_EQ(testing_support::FilesIn(Path("")), before);
  // The filter kept its mail through the failure, so the same Save now brings it in.
  EXPECT_EQ(filter.Save(spam_), S_OK);
  EXPECT_EQ(Learnt(), Mails(2, 0));
}

TEST_F(TokenFiles, ABadFileChangesNothingAndIsNotOverwritten) {
  const Files other = TeachOther(3, 3);
  const std::string whole = BytesOf(other.spam);
  std::string flipped = whole;
  // A single changed bit in the middle has to be noticed.
  flipped[whole.size() / 2] ^= 1;
  // A cut, lengthened or altered token file is damaged. One that does not begin like a token file
  // is of another kind, and so is a proper weights file.
  const std::pair<std::string, HRESULT> cases[] = {
      {"", kFileDamaged},
      {whole.substr(0, 20), kFileDamaged},
      {whole.substr(0, whole.size() - 12), kFileDamaged},
      {whole + "more", kFileDamaged},
      {flipped, kFileDamaged},
      {"<html>Not found</html>", kFileOfAnotherKind},
      {std::string(whole).replace(8, 1, "\2"), kFileOfAnotherKind},
      {BytesOf(other.weights), kFileOfAnotherKind},
  };
  Teach(files_.good, {"good"});
  MakeWeights();
  const std::string good = BytesOf(files_.good), weights = BytesOf(files_.weights);
  for (const auto& [bytes, failure] : cases) {
    sys::ReplaceFile(files_.spam, bytes);
    CSpamFilter filter;
    filter.Load(FromUtf8(files_.good), 0);
    EXPECT_EQ(filter.Load(spam_, 0), failure);
    // The token from the good file is still there, so the failed Load left the filter as it was.
    EXPECT_EQ(filter.TokenCount(nullptr, nullptr), 1u);
    // Teaching and merging read the file before they write it, so a bad file stops them in either
    // role.
    EXPECT_EQ(Teach(files_.spam, {"more"}), failure);
    EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), other.spam.c_str()), failure);
    EXPECT_EQ(MergeTokFiles(files_.good.c_str(), files_.spam.c_str()), failure);
    EXPECT_EQ(MakeWeights(), failure);
    EXPECT_EQ(BytesOf(files_.spam), bytes);
    EXPECT_EQ(BytesOf(files_.good), good);
    EXPECT_EQ(BytesOf(files_.weights), weights);
  }
}

TEST_F(TokenFiles, EveryChangedByteShowsAndAForgedChecksumDoesNoHarm) {
  // A hundred mails on each side make the weights usable, so that Filter really works with the
  // changed bytes further down.
  Teach(files_.spam, std::vector<std::string>(100, "a b c"));
  Teach(files_.good, std::vector<std::string>(100, "c d e"));
  MakeWeights();
  const std::string whole = BytesOf(files_.weights);
  // The checksum stands in bytes 16 to 23 and covers what follows, so the changes start at byte
  // 24.
  for (size_t at = 24; at < whole.size(); ++at) {
    std::string forged = whole;
    forged[at] ^= '\x81';
    std::ofstream(files_.weights) << forged;
    EXPECT_EQ(CSpamFilter().Load(FromUtf8(files_.weights), 0), kFileDamaged);
    // Now the checksum fits the changed bytes. The file may load or be refused on other grounds,
    // but filtering has to work afterwards either way.
    const std::uint64_t checksum = ChecksumOf(forged.substr(24));
    std::memcpy(&forged[16], &checksum, sizeof checksum);
    std::ofstream(files_.weights) << forged;
    CSpamFilter filter;
    EXPECT_THAT(filter.Load(FromUtf8(files_.weights), 0), testing::AnyOf(S_OK, kFileDamaged));
    LONG verdict;
    EXPECT_EQ(filter.Filter("a b c d e f g h", 15, &verdict), S_OK);
  }
}

TEST_F(TokenFiles, ADamagedWeightsFileIsMadeAnewButNoOtherIsTakenForOne) {
  Teach(files_.spam, {"spam"});
  MakeWeights();
  const std::string whole = BytesOf(files_.weights);
  // Unlike a token file, a weights file can be made again from what was learnt, so here even a
  // changed beginning leads to a new file with the same bytes.
  for (const std::string& damaged : {whole.substr(0, 40), std::string(whole.size(), '\0'), "x" + whole.substr(1),
                                     std::string(whole).replace(8, 1, "x")}) {
    sys::ReplaceFile(files_.weights, damaged);
    EXPECT_EQ(MakeWeights(), S_OK);
    EXPECT_EQ(BytesOf(files_.weights), whole);
  }
  // Nothing has changed since, so nothing is written.
  EXPECT_EQ(MakeWeights(), S_FALSE);

  Files mistaken;
  // A token file under the name of the weights is refused, as replacing it would lose what was
  // learnt.
  mistaken.weights = files_.spam;
  EXPECT_EQ(MakeWeights(mistaken), kFileOfAnotherKind);
  EXPECT_EQ(Reconcile(files_.spam, {files_.weights}), kFileOfAnotherKind);
}

TEST_F(TokenFiles, AnUpdateCountsOnceAndItsNewestVersionHolds) {
  // The other installation learns on, so the older file holds 5 mails and the newer one 5 + 2 = 7.
  const std::string older = Copy(TeachOther(5, 0).spam, "older.tok"), newer = TeachOther(2, 0).spam;
  EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), older.c_str()), S_OK);
  Teach(files_.spam, {"own"});
  EXPECT_EQ(Learnt(), Mails(6, 0));
  // The newer version takes the place of the older: 7 + 1 = 8, not 5 + 7 + 1 = 13.
  EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), newer.c_str()), S_OK);
  const std::string merged = BytesOf(files_.spam);
  // The same update again, or an older one after it, leaves each byte as it is.
  for (const std::string& update : {newer, older}) EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), update.c_str()), S_OK);
  EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), Path("none.tok").c_str()), kFileMissing);
  EXPECT_EQ(BytesOf(files_.spam), merged);
  EXPECT_EQ(Learnt(), Mails(8, 0));
}

TEST_F(TokenFiles, ReconcilingCanBeRepeatedInAnyOrder) {
  // The older file holds 50 spam and 10 good mails, the newer one 60 and 20.
  const std::string older = Copy(TeachOther(50, 10).weights, "older.bsp"), newer = TeachOther(10, 10).weights;
  Teach(files_.spam, Texts(SpamText, 40));
  Teach(files_.good, Texts(GoodText, 80));
  MakeWeights();
  // A file saved without tokens is accepted both as a token file and as a weights file.
  const std::string empty = Path("empty"), result = Path("result.bsp");
  ASSERT_EQ(CSpamFilter().Save(FromUtf8(empty)), S_OK);
  EXPECT_EQ(MergeTokFiles(files_.spam.c_str(), empty.c_str()), S_OK);

  std::vector<std::string> inputs = {files_.weights, older, newer, empty};
  ASSERT_EQ(Reconcile(result, inputs), S_OK);
  const std::string expected = BytesOf(result);
  // next_permutation reaches all 24 orders only when it starts from the sorted one.
  std::ranges::sort(inputs);
  do {
    EXPECT_EQ(Reconcile(result, inputs), S_OK);
    EXPECT_EQ(BytesOf(result), expected);
  } while (std::ranges::next_permutation(inputs).found);
  EXPECT_EQ(Reconcile(files_.weights, {result, files_.weights}), S_OK);
  EXPECT_EQ(BytesOf(files_.weights), expected);
  // The own 40 and 80 join the newer 60 and 20 of the other installation, which makes 100 of each.
  // The older file adds nothing.
  EXPECT_EQ(Learnt(), Mails(100, 100));
  EXPECT_LT(VerdictOn(SpamText(1000)), 0);

  // The event is set from the start, so the work is broken off. This and the two failures after it
  // must leave the result untouched.
  sys::Event stop(true, true);
  EXPECT_EQ(Reconcile(result, {older}, &stop), E_ABORT);
  EXPECT_EQ(Reconcile(result, {older, files_.spam}), kFileOfAnotherKind);
  EXPECT_EQ(Reconcile(result, {older, Path("none.bsp")}), kFileMissing);
  EXPECT_EQ(BytesOf(result), expected);
}

TEST_F(TokenFiles, OwnSharesAreWhatTheTokenFilesHoldAndThoseOfOthersStay) {
  Teach(files_.spam, Texts(SpamText, 5));
  MakeWeights();
  const std::string shared = Path("shared.bsp");
  Reconcile(shared, {files_.weights, TeachOther(20, 30).weights});
  Teach(files_.spam, Texts(SpamText, 2));
  MakeWeights();
  // The shared file still has the own share at 5, while the token file holds 7 by now. MakeWeights
  // takes the own share from the token files: 7 + 20 = 27.
  Copy(shared, "weights.bsp");
  EXPECT_EQ(Learnt(), Mails(27, 30));

  sys::DeleteFile(files_.spam);
  EXPECT_EQ(Learnt(), Mails(20, 30));
  Teach(files_.spam, {"afresh"});
  MakeWeights();
  // The own share starts afresh with one mail and replaces the 5 in the shared file, although it
  // is smaller: 1 + 20 = 21.
  Reconcile(shared, {shared, files_.weights});
  EXPECT_EQ(MailsIn(shared), Mails(21, 30));

  for (const std::string& path : {files_.weights, files_.spam, files_.good}) sys::DeleteFile(path);
  EXPECT_EQ(Learnt(), Mails(0, 0));
}

TEST_F(TokenFiles, ALockIsOneHoweverItsPathIsSpelt) {
  // The wait for a lock runs on this clock, so a timeout needs no real waiting.
  testing_support::TestClock clock;
  std::filesystem::create_directory_symlink("Data", installation_.folder() + "/link");
  // Makes the bare name spam.tok, the last spelling below, lead to the same file.
  std::filesystem::current_path(Path(""));
  // In another thread, whose patience passes quickly.
  const auto error_of = [&](const std::string& name) {
    auto attempt = std::async(std::launch::async, [&] {
      LockHandle lock;
      const HRESULT result = CSpamFilter::_lock(name, &lock);
      // A handle is given exactly when the call succeeds. The error is read in the thread that
      // made the attempt.
      EXPECT_EQ(SUCCEEDED(result), lock != nullptr);
      return lock ? ERROR_SUCCESS : sys::LastError();
    });
    while (attempt.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) clock.Sleep(1000);
    return attempt.get();
  };
  LockHandle lock;
  ASSERT_EQ(CSpamFilter::_lock(spam_, &lock), S_OK);
  for (const std::string& name :
       {files_.spam, Path("/../Data/./spam.tok"), Path("../link/spam.tok"), std::string("spam.tok")}) {
    EXPECT_EQ(error_of(name), ERROR_TIMEOUT) << name;
  }
  // The lock belongs to one file, so its neighbour is free.
  EXPECT_EQ(error_of(files_.good), ERROR_SUCCESS);
  EXPECT_EQ(error_of(""), ERROR_INVALID_PARAMETER);
  EXPECT_EQ(CSpamFilter::_unlock(&lock), S_OK);
  // The first call gave the lock back, so there is nothing left to release.
  EXPECT_TRUE(FAILED(CSpamFilter::_unlock(&lock)));
  EXPECT_EQ(error_of(files_.spam), ERROR_SUCCESS);
}

}  // namespace
}  // namespace spamcore_testing
