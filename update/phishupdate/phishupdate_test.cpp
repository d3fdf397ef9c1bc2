// Tests of the task that fetches and merges the phishing list.
#include <gmock/gmock.h>

#include "platform/system/file.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "update/phishupdate/block_list_update.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"
#include "update/updfetch/testing.h"

namespace {

using namespace update_testing;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kList[] = "Data/blocklist.txt";

// The tests run the whole task against a local server and judge it by its log, the list's file,
// the refreshes and the mails.
class PhishUpdateTest : public testing::Test {
 protected:
  PhishUpdateTest() {
    SwitchUpdatesOn();
    UseServer(server_.port());
  }

  static void SetList(const std::string& lines) { sys::ReplaceFile(PathOf(kList), lines); }
  // Whether a check has triggered exactly one refresh.
  static bool Refreshes() {
    const DWORD before = RefreshCount();
    CheckOnce(kPhishUpdate);
    // A single refresh raises the counter by two, so a second refresh in the same check would fail
    // the comparison as well.
    return RefreshCount() == before + 2;
  }

  const testing_support::TestInstallation installation_;
  UpdateServer server_;
};

TEST_F(PhishUpdateTest, RevisionsAreMergedInTheirOrderAndSavedSortedByBytes) {
  // The line without a tab is dropped. Revision 3 then removes "a" by an empty value, replaces the
  // 1 of "b" by 5, and gives "A" a value that itself has a tab.
  server_.PublishRevision(1, "b\t1\na\tx\n\xC3\xA4\t2\nlongerkey2\t3\nno tab\n");
  server_.PublishRevision(2, "");
  server_.PublishRevision(3, "a\t\r\nA\tp\tq\r\nlongerkey1\t4\r\nb\t5");
  EXPECT_TRUE(Refreshes());
  // Capital letters come before the underscore, that before small letters, and the UTF-8 bytes of
  // the umlaut last.
  EXPECT_EQ(FileOf(kList), "A\tp\tq\r\n_revision\t3\r\nb\t5\r\nlongerkey1\t4\r\nlongerkey2\t3\r\n\xC3\xA4\t2\r\n");
  EXPECT_THAT(testing_support::FilesIn(PathOf("updates/phishing")), IsEmpty());
  // The second check finds the same number on the server, so it saves nothing and triggers
  // nothing.
  EXPECT_FALSE(Refreshes());
  EXPECT_THAT(TakeSubmittedMails(), IsEmpty());
}

TEST_F(PhishUpdateTest, TheDistanceToTheServersNumberDecidesWhatIsFetched) {
  // The value of "by" tells which way the lines came: "revisions" from the single files, "archive"
  // from the full list.
  for (DWORD revision = 501; revision <= 600; ++revision) server_.PublishRevision(revision, "by\trevisions\n");
  const std::string old = "_revision\t500\r\nkept\t1\r\n";
  // The list is at 500, so 599 is 99 ahead and 600 is 100 ahead, on either side of the limit.
  // 4294967295 is the largest number that fits into 32 bits. 4294967896 is 600 more than 2 to the
  // power of 32 and would pass for 600 if it wrapped.
  const struct {
    const char* number;
    std::string list;
    const char* line;
  } kCases[] = {
      {"500", old, "Local block list version up to date"},
      {" 599\t2027-03-31\nand more\n", "_revision\t599\r\nby\trevisions\r\nkept\t1\r\n", "Applied update: rev599"},
      {"600", "_revision\t600\r\nby\tarchive\r\nkept\t1\r\n", "Applied full update"},
      {"4294967295", "_revision\t4294967295\r\nby\tarchive\r\nkept\t1\r\n", "Applied full update"},
      {"499", old, "Local version more recent than remote version"},
      {"4294967896", old, "Failed to read from local version file"},
      {"599 page not found", old, "Failed to read from local version file"},
      {"-1", old, "Failed to read from local version file"},
      {"", old, "Failed to read from local version file"},
  };
  for (const auto& [number, list, line] : kCases) {
    SetList(old);
    server_.PublishFullList(0, "by\tarchive\n");
    // Publishing a full list announces a number as well, so the number under test has to be set
    // after it.
    server_.PublishNumber(number);
    EXPECT_THAT(CheckOnce(kPhishUpdate), HasSubstr(line)) << number;
    EXPECT_EQ(FileOf(kList), list) << number;
  }
}

TEST_F(PhishUpdateTest, AFullListThatWasAppliedIsNotTakenForALaterRevision) {
  server_.PublishFullList(100, "a\t1\n");
  EXPECT_TRUE(Refreshes());
  // The list is at 100 and the number says 200, but the archive is still the one that was applied.
  // Writing 200 into the list would hide the revisions that it lacks.
  server_.PublishNumber("200");
  EXPECT_THAT(CheckOnce(kPhishUpdate), HasSubstr("No update available"));
  EXPECT_EQ(FileOf(kList), "_revision\t100\r\na\t1\r\n");
}

TEST_F(PhishUpdateTest, AListThatCannotBeReadIsNotTakenForEmpty) {
  server_.PublishRevision(1, "a\t1\n");
  // A link to itself exists but cannot be opened, so it fails otherwise than a missing file, which
  // would count as an empty list.
  ASSERT_EQ(symlink("blocklist.txt", PathOf(kList).c_str()), 0);
  Configure("UPDATE au_settings SET consec_failures = 0");
  EXPECT_THAT(CheckOnce(kPhishUpdate), HasSubstr("Failed to load blocklst"));
  // Nothing can be read at the path afterwards either, so no new list has taken the link's place.
  EXPECT_EQ(FileOf(kList), std::nullopt);
  EXPECT_THAT(TakeSubmittedMails(), testing::ElementsAre(HasSubstr("Subject: The phishing list could not be updated")));
}

TEST_F(PhishUpdateTest, AnyoneCanUpdateAtOnceWithServersOfHisOwnAndStopIt) {
  const updconfig::Config config = updfetch::TestOrder{{{server_.port()}}}.NewConfig();
  phishupdate::UpdateRequest request = {text::FromUtf8(PathOf(kList)), u"phishlist", u"phishrev",
                                        text::FromUtf8(PathOf("temp/new/folder"))};
  sys::Event stop(true);
  server_.PublishRevision(1, "a\t1\n");
  EXPECT_EQ(UpdateBlockList(*config, request, stop), phishupdate::kApplied);
  EXPECT_EQ(UpdateBlockList(*config, request, stop), phishupdate::kNothingToDo);

  // The list is at 1 and the server at 99. These 98 missing revisions are below the limit, so
  // there are many downloads in which a stop can take effect.
  for (DWORD revision = 2; revision < 100; ++revision) server_.PublishRevision(revision, "b\t2\n");
  request.progress_data = reinterpret_cast<std::uintptr_t>(&stop);
  // The callback is a plain function pointer and cannot capture, so the event travels in
  // progress_data. It waits for the log line so that the update cannot finish before the stop has
  // arrived.
  request.progress = [](std::uintptr_t event, DWORD, const char*) {
    reinterpret_cast<sys::Event*>(event)->Set();
    WaitForLine(kPhishUpdate, "Stop requested");
  };
  EXPECT_EQ(UpdateBlockList(*config, request, stop), phishupdate::kDownloadFailed);
  // The file still has revision 1, because revisions are saved only when the last one is merged.
  EXPECT_EQ(FileOf(kList), "_revision\t1\r\na\t1\r\n");
}

TEST_F(PhishUpdateTest, ALineThatSomebodyAddsDuringAnUpdateStays) {
  const updconfig::Config config = updfetch::TestOrder{{{server_.port()}}}.NewConfig();
  phishupdate::UpdateRequest request = {text::FromUtf8(PathOf(kList)), u"phishlist", u"phishrev",
                                        text::FromUtf8(PathOf("updates/phishing"))};
  bool is_added = false;
  request.progress_data = reinterpret_cast<std::uintptr_t>(&is_added);
  request.progress = [](std::uintptr_t is_added, DWORD, const char*) {
    // Only the first call adds the line. Adding it at every call would change the file in each new
    // round, and the update would not come to an end.
    if (std::exchange(*reinterpret_cast<bool*>(is_added), true)) return;
    // The downloads begin after the list was loaded, so this write makes the save refuse and the
    // update start again with the new line.
    SetList(FileOf(kList).value() + "own\t1\n");
  };
  sys::Event stop(true);
  // From revision 1, the number 2 is one step ahead and 200 is 199 ahead, which takes the full
  // list.
  for (const DWORD revision : {2, 200}) {  // by revisions, and by the full list
    SetList("_revision\t1\n");
    is_added = false;
    server_.PublishRevision(revision, "a\t1\n");
    server_.PublishFullList(revision, "a\t1\n");
    EXPECT_EQ(UpdateBlockList(*config, request, stop), phishupdate::kApplied);
    EXPECT_EQ(FileOf(kList), text::Format("_revision\t%lu\r\na\t1\r\nown\t1\r\n", revision));
  }
}

}  // namespace
