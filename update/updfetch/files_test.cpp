// What a download does to the files on this machine.
#include "platform/testing/full_disk.h"
#include "update/updfetch/updfetch_test.h"

namespace updfetch {
namespace {

TEST_F(UpdfetchTest, AnArchiveIsFetchedOnlyWhenItsStampIsLater) {
  const WebServer server;
  const TestOrder order = {{{server.port()}}};
  Publish(server);
  EXPECT_EQ(FetchAnew(order), Outcome{Downloaded});
  EXPECT_EQ(sys::ReadWholeFile(Path("spam.txt")), kStamp);

  // The order matters, because the loop expects the first archive to be still in place before each
  // case; the stamp that brings a new one must come last. The malformed stamps differ from a good
  // one in a single point, such as a trailing newline, a month without its zero, month 13 or 30
  // February. They must give Aborted, not UpToDate.
  const std::pair<const char*, DownloadStatus> kCases[] = {{kStamp, UpToDate},
                                                           {"2030-12-31-23:59:59", UpToDate},
                                                           {"2032-08-12-16:01:13\n", Aborted},
                                                           {"2032-8-12-16:01:13", Aborted},
                                                           {"2032-13-12-16:01:13", Aborted},
                                                           {"2032-02-30-16:01:13", Aborted},
                                                           {"2032-08-12-16:01:1x", Aborted},
                                                           {"", Aborted},
                                                           {kLaterStamp, Downloaded}};
  for (const auto& [stamp, status] : kCases) {
    EXPECT_THAT(Unpacked(), ElementsAre("first\r\n"));
    Publish(server, stamp, Zipped({{"other", "second"}}));
    EXPECT_EQ(Fetch(order), Outcome{status}) << stamp;
  }
  EXPECT_THAT(Unpacked(), ElementsAre("second"));
}

// The links are laid where the download will write: one at the temporary file, one at the name `a`
// in the unpack folder. Their target does not exist, so writing through either would create it,
// which the last line would notice. The entries try a subfolder, parent folders with both kinds of
// slash, and an absolute path, yet their four contents must turn up in the unpack folder.
TEST_F(UpdfetchTest, EveryEntryLandsInTheUnpackFolderAndNoLinkIsFollowed) {
  const WebServer server;
  const std::string outside = sys::JoinPath(sys::InstallationFolder(), "outside");
  std::filesystem::create_directories(Path("spam.zip.unzipped/folder"));
  std::filesystem::create_symlink(outside, Path("spam.zip.unzipped/a"));
  std::filesystem::create_symlink(outside, Path("spam.zip.tmp"));
  Publish(server, kStamp,
          Zipped({{"in/", "", S_IFDIR}, {"in/a", "1"}, {"../../../b", "2"}, {"..\\c", "3"}, {outside, "4"}}));
  EXPECT_EQ(Fetch({{{server.port()}}}), Outcome{Downloaded});
  EXPECT_THAT(Unpacked(), ElementsAre("1", "2", "3", "4"));
  EXPECT_FALSE(sys::FileExists(outside));
}

// Each case begins with a good download of "first", lets one bad answer fail, and then takes a
// good archive from the sound server. This shows the status and the log line of the failure, and
// also that it leaves nothing behind that hinders the next try.
TEST_F(UpdfetchTest, ABadDownloadIsToldAndTheNextGoodOneIsTaken) {
  const std::string good = Zipped({{"tokens", "second"}});
  // Chosen to fit the limit of 500'000 set below once but not twice: two halves make 600'000
  // bytes.
  const std::string half(300'000, 'a');
  const testing_support::ServerProcess tools;
  tools.Write("a", half);
  tools.Write("b", half);
  // Repeated letters pack very small, so this archive passes the limit as a download and exceeds
  // it only when unpacked.
  tools.Run({"/usr/bin/zip", "bomb.zip", "a", "b"});
  // Promises more bytes than follow, so the connection ends in the middle of the body.
  const std::string cut = "HTTP/1.1 200 OK\r\nContent-Length: 9999\r\n\r\n";
  // By default the version answer is good and later, and the disk has room, so that a case fails
  // by its archive unless it says otherwise.
  const struct Case {
    std::string archive;
    DownloadStatus status;
    const char* line;
    std::string version = std::string(kOk) + kLaterStamp;
    rlim_t disk = RLIM_INFINITY;
  } kCases[] = {
      {cut + good, ConnectionError, "Failed InternetReadFile"},
      {kOk + good, ConnectionError, "Failed InternetReadFile", cut + kLaterStamp},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nPK\r\n", ConnectionError, "Failed InternetReadFile"},
      {kOk + half + half, ConnectionError, "larger than the limit"},
      {"HTTP/1.1 404 No\r\n\r\n" + good, ConnectionError, "Status code: 404"},
      {"HTTP/1.1 206 Part\r\n\r\n" + good, ConnectionError, "Status code: 206"},
      {kOk + good, Aborted, "no valid time stamp", std::string(kOk) + "<html>Sorry</html>"},
      {std::string(kOk) + "<html>Sorry</html>", ArchiveCorrupt, "Failed to open zip file"},
      {kOk + Zipped({{.name = "a", .content = "a", .checksum_error = 1}}), ArchiveCorrupt, "CRC error"},
      {kOk + Zipped({{"tokens", "/etc/passwd", S_IFLNK}}), ArchiveCorrupt, "no plain file"},
      {kOk + *sys::ReadWholeFile(tools.folder() + "/bomb.zip"), ArchiveCorrupt, "more than is allowed"},
      {kOk + Zipped({{"tokens", "a"}, {"..", "b"}}), UnpackError, "no plain name"},
      {.archive = kOk + half, .status = OtherError, .line = "Failed to write", .disk = 200'000},
  };
  // The limit is set without a context and so holds beyond this test's own downloads; that is why
  // it is put back at the end.
  UPDL_SetSizeLimit(500'000);
  const WebServer sound;
  for (const Case& bad : kCases) {
    SCOPED_TRACE(bad.line);
    Publish(sound);
    ASSERT_EQ(FetchAnew({{{sound.port()}}}), Outcome{Downloaded});
    // Drops what the good download has logged, so that the line looked for below must come from
    // the bad one.
    NewLog();
    // A GET is answered with a bare success. Requests with another method get the version or the
    // archive, depending on whether they name spam.txt.
    const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
      client.Write(request.starts_with("GET")                 ? kOk
                   : request.find("spam.txt") != request.npos ? bad.version
                                                              : bad.archive);
    });
    {
      // The small disk is limited to this one fetch. With 200'000 bytes it cannot hold the 300'000
      // of the last case, so writing fails partway.
      const testing_support::FullDisk disk(bad.disk);
      EXPECT_EQ(Fetch({{{server.port()}}}), Outcome{bad.status});
    }
    EXPECT_THAT(NewLog(), HasSubstr(bad.line));
    // The comparison serves as the number of elements: one "first" for most failures, none after
    // an UnpackError, which comes when the old content has already been cleared away.
    EXPECT_EQ(Unpacked(), std::vector<std::string>(bad.status != UnpackError, "first\r\n"));
    // A missing temporary file counts as 0 bytes; a leftover may not hold the bulk of a download.
    EXPECT_LT(sys::FileSize(Path("spam.zip.tmp")).value_or(0), 200u);

    Publish(sound, kLaterStamp, good);
    // The failed tries were offered this same stamp. Had one of them recorded it, the answer here
    // would be UpToDate.
    EXPECT_EQ(Fetch({{{sound.port()}}}), Outcome{Downloaded});
    EXPECT_THAT(Unpacked(), ElementsAre("second"));
  }
  UPDL_SetSizeLimit(kSizeLimit);
}

TEST_F(UpdfetchTest, AFileThatCannotTakeItsPlaceLeavesNoVersion) {
  const WebServer server;
  Publish(server);
  // A folder with something in it cannot be replaced by a file, so the finished archive fails at
  // its last step. The version file must then be missing, or the next check would take the archive
  // for current.
  std::filesystem::create_directories(Path("spam.zip/in the way"));
  EXPECT_EQ(Fetch({{{server.port()}}}), Outcome{OtherError});
  EXPECT_FALSE(sys::FileExists(Path("spam.txt")));

  std::filesystem::create_directories(Path("rev.tmp/in the way"));
  EXPECT_EQ(Fetch({{{server.port()}}, "rev"}, UPDL_DownloadFile), Outcome{OtherError});
  EXPECT_THAT(NewLog(), HasSubstr("Failed to create '" + Path("rev.tmp")));
}

TEST_F(UpdfetchTest, ASingleFileNeedsNoVersionAndIsTestedOnlyAsAnArchive) {
  const WebServer server;
  Publish(server);
  // The space and the # must be escaped to reach the server as part of the name. The capital ZIP
  // shows that the ending is recognised in either case, and its content is no archive.
  for (const char* name : {"rev 1#", "rev.ZIP"}) server.Publish(std::string("quillon/") + name, "text");
  EXPECT_EQ(Fetch({{{server.port()}}, "rev 1#"}, UPDL_DownloadFile), Outcome{Downloaded});
  EXPECT_THAT(testing_support::FilesIn(TestOrder::folder()), ElementsAre("text"));
  EXPECT_EQ(Fetch({{{server.port()}}, "rev.ZIP"}, UPDL_DownloadFile), Outcome{ArchiveCorrupt});
  EXPECT_EQ(Fetch({{{server.port()}}, "missing"}, UPDL_DownloadFile), Outcome{ConnectionError});
  // The full download needs a version file, whose name cannot be formed from a name without an
  // ending.
  EXPECT_EQ(Fetch({{{server.port()}}, "rev 1#"}), Outcome{OtherError});
}

// The lock goes by target and context: a second context is refused the same file but gets another
// one, while the first may repeat its download.
TEST_F(UpdfetchTest, ATargetBelongsToItsContextUntilThatIsReleased) {
  const WebServer server;
  const TestOrder order = {{{server.port()}}};
  Publish(server);
  Context first = NewContext();
  EXPECT_EQ(Fetch(order, UPDL_Download, first), Outcome{Downloaded});
  EXPECT_EQ(Fetch(order), (Outcome{Busy, S_FALSE}));
  EXPECT_EQ(Fetch({order.servers, "index.html"}, UPDL_DownloadFile), Outcome{Downloaded});
  EXPECT_EQ(Fetch(order, UPDL_Download, first), Outcome{UpToDate});
  // Released on another thread on purpose, since the lock must not depend on the thread that took
  // it.
  sys::Thread([&] { first.reset(); }).Join();
  EXPECT_EQ(Fetch(order), Outcome{UpToDate});
}

TEST_F(UpdfetchTest, NoFailureLeavesTheStatusOfASuccess) {
  for (const auto call : {UPDL_Download, UPDL_DownloadFile}) {
    EXPECT_EQ(Fetch({}, call), Outcome{OtherError});
    EXPECT_THAT(NewLog(), HasSubstr("No update server is named"));
    EXPECT_EQ(Fetch({}, call, nullptr).result, E_POINTER);
    EXPECT_EQ(Fetch({.servers = {}, .source = 2}, call).result, E_INVALIDARG);
    // One port without a server makes the lists uneven, which reading the configuration rejects
    // with E_FAIL. The first call below does not get that far, as its argument 1 is refused with
    // E_INVALIDARG.
    const updconfig::Config uneven = TestOrder().NewConfig();
    UPDL_AddList(uneven.get(), UPTL_LISTID_PORT);
    LONG status = 0;
    EXPECT_EQ(call(uneven.get(), NewContext().get(), nullptr, 0, 0, 1, 0, &status), E_INVALIDARG);
    EXPECT_EQ(call(uneven.get(), NewContext().get(), nullptr, 0, 0, 0, 0, &status), E_FAIL);
    EXPECT_EQ(status, OtherError);
  }
  EXPECT_EQ(Fetch({.servers = {{1}}, .source = UPTL_SOURCE_FTP}, UPDL_DownloadFile), (Outcome{OtherError, E_FAIL}));
}

}  // namespace
}  // namespace updfetch
