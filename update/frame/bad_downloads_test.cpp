// No download harms the data in use, or keeps the next good one out.
#include <gmock/gmock.h>

#include <filesystem>

#include "outside/spamcore/testing/training.h"
#include "platform/system/file.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/zip/testing.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"
#include "update/updfetch/updfetch.h"

namespace {

using namespace update_testing;
using spamcore_testing::SpamText;
using testing::HasSubstr;
using testing_support::LineSocket;
using zipfile::Zipped;

// 2 MiB, given to updfetch as its size limit. HugeArchive publishes a list that is at least one
// byte longer.
constexpr size_t kSizeLimit = 2 << 20;
// 512 KiB. Half the smallest size of the block list that the test installs, so a download of a few
// bytes fits while that list written anew does not.
constexpr size_t kRoomOnFullDisk = 512 << 10;
// It has no tab, so it fails the check that PageAsRevision expects. A page with tabs would pass
// that one, hence the row IndentedPageAsRevision.
constexpr char kErrorPage[] = "<html><body>Please log in to the guest network.</body></html>\n";

// The spoiling server makes the cut and the endless body, and FullDisk the full disk. With kNone
// the published files themselves are what is wrong.
enum class Trouble { kNone, kCutBody, kEndlessBody, kFullDisk };

// The test tells the tasks apart by address, so `task` must refer to the task's own constant and
// not to a copy. `publish` is a plain function pointer, so the lambdas in the table can capture
// nothing.
struct BadDownload {
  const char* name;
  const Task& task;
  const char* line;  // of the task's log
  void (*publish)(UpdateServer& server);
  Trouble trouble = Trouble::kNone;

  // PrintToStringParamName builds the test's name from this, so each row's name must be unique and
  // made of letters, digits and underscores.
  friend void PrintTo(const BadDownload& row, std::ostream* out) { *out << row.name; }
};

// The installed block list is at revision 1, so this is the next one.
void PublishRevision(UpdateServer& server) {
  server.PublishRevision(2, "new\t2\n");
}
// The installed token file has learnt SpamText(1). Another text makes a change visible if these
// tokens get in.
void PublishTokens(UpdateServer& server) {
  server.PublishTokens(ForeignTokens({SpamText(2)}));
}
// The jump from the installed revision 1 to 200 makes the task ask for the full list. The rows
// that go no further than 4 stay with single revisions.
void PublishList(UpdateServer& server, const std::string& archive) {
  server.PublishArchive("phishlist", archive);
  server.PublishNumber("200");
}
// Gives at least `bytes` bytes, in whole lines. Each starts with its own offset, so no key comes
// twice: the first line is "0", a tab, 100 x and the line break, 104 bytes in all, and the second
// therefore starts with "104".
std::string Lines(size_t bytes) {
  std::string lines;
  while (lines.size() < bytes) lines += std::to_string(lines.size()) + "\t" + std::string(100, 'x') + "\r\n";
  return lines;
}

// `line` shows at which step the task gave up, so a row fails too when its download is refused for
// another reason than the one meant.
const BadDownload kBadDownloads[] = {
    {"CutRevision", kPhishUpdate, "Failed to download one list", PublishRevision, Trouble::kCutBody},
    {"CutArchive", kSpamUpdate, "Connection error", PublishTokens, Trouble::kCutBody},
    {"EndlessRevision", kPhishUpdate, "Failed to download one list", PublishRevision, Trouble::kEndlessBody},
    {"EndlessArchive", kSpamUpdate, "Connection error", PublishTokens, Trouble::kEndlessBody},
    {"PageAsNumber", kPhishUpdate, "is not the number of a revision", [](auto& s) { s.PublishNumber(kErrorPage); }},
    {"PageAsRevision", kPhishUpdate, "phishrev2: No line has a tab", [](auto& s) { s.PublishRevision(2, kErrorPage); }},
    {"IndentedPageAsRevision", kPhishUpdate, "phishrev2: It is a page",
     [](auto& s) { s.PublishRevision(2, "<!DOCTYPE html>\n<html>\n\t<body>\tSorry\n\t</body>\n</html>\n"); }},
    {"PageAsFullList", kPhishUpdate, "Failed to update block list rev=200",
     [](auto& s) { s.PublishFullList(200, kErrorPage); }},
    {"PageAsArchive", kSpamUpdate, "archive corrupt", [](auto& s) { s.PublishArchive("spam", kErrorPage); }},
    {"DamagedArchive", kPhishUpdate, "archive corrupt",
     [](auto& s) { PublishList(s, Zipped({{.name = "phishlist", .content = "new\t2\n", .checksum_error = 1}})); }},
    {"HugeArchive", kPhishUpdate, "archive corrupt", [](auto& s) { s.PublishFullList(200, Lines(kSizeLimit + 1)); }},
    {"NamesThatLeadOut", kPhishUpdate, "Failed to load blocklist",
     [](auto& s) {
       // One name climbs out of the folder and the other is an absolute path. Both lead to files
       // that FilesInUse compares, and neither is the list that the task looks for.
       PublishList(s, Zipped({{"../../../Data/blocklist.txt", "a\t1\n"}, {PathOf("Data/spam.tok"), "x"}}));
     }},
    {"LinkAsEntry", kPhishUpdate, "Failed to download full list",
     [](auto& s) {
       // If the link were made, the second entry of the same name would be written through it into
       // the token file.
       PublishList(s, Zipped({{"phishlist", PathOf("Data/spam.tok"), S_IFLNK}, {"phishlist", "a\t1\n"}}));
     }},
    {"RubbishAsTokens", kSpamUpdate, "Failed to update token file", [](auto& s) { s.PublishTokens("rubbish"); }},
    {"EmptyTokens", kSpamUpdate, "Failed to update token file", [](auto& s) { s.PublishTokens(""); }},
    {"MissingRevision", kPhishUpdate, "Failed to download one list",
     [](auto& s) {
       // Revision 2 is good and 3 is absent. The files must stay as they were, so 2 may not be
       // applied alone.
       PublishRevision(s);
       s.PublishRevision(4, "new\t4\n");
     }},
    {"FullDiskAtDownload", kPhishUpdate, "Failed to download one list",
     [](auto& s) { s.PublishRevision(2, Lines(2 * kRoomOnFullDisk)); }, Trouble::kFullDisk},
    {"FullDiskAtSaving", kPhishUpdate, "Failed to save blocklst", [](auto& s) { s.PublishFullList(200, "new\t2\n"); },
     Trouble::kFullDisk},
};

// It has the real server's files, and spoils revisions and archives.
void Spoil(const UpdateServer& real, Trouble trouble, const std::string& request, LineSocket& client) {
  // From "GET /quillon/phishrev2 HTTP/1.0" this takes the 18 characters from position 4 up to the
  // next blank.
  const size_t start = request.find(' ') + 1;
  const std::string path = request.substr(start, request.find(' ', start) - start);
  const std::string body = sys::ReadWholeFile(real.folder() + path).value_or("");
  // The other files go out whole, or else the task would stop before it reaches the download in
  // question.
  if (path.find("phishrev") == path.npos && !path.ends_with(".zip")) {
    client.Write("HTTP/1.0 200 OK\r\n\r\n" + body);
  } else if (trouble == Trouble::kCutBody) {
    // One byte more is announced than sent: the six bytes of "new\t2\n" are called seven, and then
    // the connection ends.
    client.Write("HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size() + 1) + "\r\n\r\n" + body);
  } else {
    const std::string lines = Lines(1 << 16);
    // Ends only when a write fails, so the client has to hang up by itself.
    for (bool is_taken = client.Write("HTTP/1.0 200 OK\r\n\r\n"); is_taken;) is_taken = client.Write(lines);
  }
}

// All files but those of downloads, logs and locks, and the registry with its refresh counter.
std::map<std::string, std::string> FilesInUse() {
  std::map<std::string, std::string> files;
  for (const auto& file : std::filesystem::recursive_directory_iterator(PathOf(""))) {
    const std::string name = file.path().lexically_relative(PathOf(""));
    const auto begins_it = [&](const char* start) { return name.starts_with(start); };
    const std::array kOthers = {"updates/phishing/", "updates/tokens/", "log/", "run/", "registry.", "config.mdb"};
    if (file.is_symlink() || file.is_directory() || std::ranges::any_of(kOthers, begins_it)) continue;
    files[name] = *FileOf(name);
  }
  return files;
}

class BadDownloadTest : public testing::TestWithParam<BadDownload> {};

TEST_P(BadDownloadTest, HarmsNothingAndTheNextGoodOneIsApplied) {
  const auto& [name, task, line, publish, trouble] = GetParam();
  const testing_support::TestInstallation installation;
  SwitchUpdatesOn();
  UPDL_SetSizeLimit(kSizeLimit);
  // More than 1 MiB, so that FullDiskAtSaving fails on the block list and not on the tiny
  // download.
  sys::ReplaceFile(PathOf("Data/blocklist.txt"), "_revision\t1\r\n" + Lines(2 * kRoomOnFullDisk));
  ASSERT_EQ(spamcore_testing::Teach(PathOf("Data/spam.tok"), {SpamText(1)}), S_OK);
  const auto before = FilesInUse();

  UpdateServer server;
  publish(server);
  // It reads from the folder of `server` by reference, so `server` is declared first and goes
  // last.
  const testing_support::ScriptedWebServer spoiling(std::bind_front(Spoil, std::cref(server), trouble));
  UseServer(trouble == Trouble::kCutBody || trouble == Trouble::kEndlessBody ? spoiling.port() : server.port());
  std::optional<testing_support::FullDisk> full_disk;
  const std::string log = CheckOnce(task, [&] {
    if (GetParam().trouble == Trouble::kFullDisk) full_disk.emplace(kRoomOnFullDisk);
  });
  // The good download below needs the room again. Without a full disk this does nothing.
  full_disk.reset();
  EXPECT_THAT(log, HasSubstr(line));
  // A plain comparison, since EXPECT_EQ would print whole files on a mismatch.
  EXPECT_TRUE(FilesInUse() == before);

  // The publisher mends his files, and leaves number and stamp as they are.
  UseServer(server.port());
  // With an unchanged stamp the archive comes again only if the failed run left no version file
  // behind, which is the work of ArchiveVersion.
  server.Publish("quillon/spam.zip", Zipped({{"spam.tok", ForeignTokens({SpamText(2)})}}));
  server.Publish("quillon/phishlist.zip", Zipped({{"phishlist", "new\t2\n"}}));
  for (const char* revision : {"2", "3", "4"}) server.Publish(std::string("quillon/phishrev") + revision, "new\t2\n");
  // After PageAsNumber the number itself is the page, and has to be mended too.
  if (sys::ReadWholeFile(server.folder() + "/quillon/phishlist") == kErrorPage) server.PublishNumber("2");
  CheckOnce(task);
  const std::string updated = &task == &kPhishUpdate ? "Data/blocklist.txt" : "Data/spam.tok";
  // New lines or tokens must have been added to the old ones. A file merely replaced by the small
  // new one would be shorter.
  EXPECT_GT(FileOf(updated)->size(), before.at(updated).size()) << LogOf(task);
}

INSTANTIATE_TEST_SUITE_P(, BadDownloadTest, testing::ValuesIn(kBadDownloads), testing::PrintToStringParamName());

}  // namespace
