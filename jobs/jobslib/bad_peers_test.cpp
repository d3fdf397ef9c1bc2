// Servers that are down, or send what they should not.
#include "jobs/testing/group.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/web_server.h"
#include "platform/zip/testing.h"

namespace {

using namespace jobs_testing;
using namespace testing;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;
using zipfile::TestEntry;
using zipfile::Zipped;

// With all columns as text, so that any value gets as far as the jobs.
std::string ListFile(const std::string& rows) {
  std::string file = R"(<xml xmlns:s='uuid:BDC6E3F0-6DA3-11d1-A2A3-00AA00C14882' xmlns:z='#RowsetSchema'
    xmlns:rs='urn:schemas-microsoft-com:rowset'><s:Schema><s:ElementType name='row'>)";
  for (const std::string name : {"entry", "type", "description", "ccounter"})
    file += "<s:AttributeType name='" + name + "'/>";
  return file + "</s:ElementType></s:Schema><rs:data>" + rows + "</rs:data></xml>";
}

// Sound in itself, so that its entry turns up in a blacklist as soon as anything of a refused
// archive is used.
const std::string kPoison = ListFile("<z:row entry='poison' type='5' ccounter='1'/>");
// The rows fail one by one: no entry, a type and a counter that are no numbers, a fraction with a
// counter of 2 to the 32nd, and no type at all. Only "sound", which stands inside rs:insert, may
// come through.
const std::string kBadRows = ListFile(
    "<z:row type='5' ccounter='5'/><z:row entry='a' type='1 OR 1=1' ccounter='x'/><z:row entry='b' type='1.5' "
    "ccounter='4294967296'/><z:row entry='c'/><rs:insert><z:row entry='sound' type='5' ccounter='5'/></rs:insert>");

// All of them hold a list that is sound in itself.
std::vector<std::string> DamagedArchives(const std::string& list_name) {
  const TestEntry list = {list_name, kPoison};
  const std::string whole = Zipped({list});
  // An empty file, an archive without entries and one cut short come first, then names that are
  // paths, envelopes or hidden, a link, and a wrong size and checksum. In most cases the list
  // comes before the fault, so code that extracts while it tests would let the list through.
  return {"",
          Zipped({}),
          whole.substr(0, whole.size() - 10),
          Zipped({list, {"../weights.bsp", "x"}}),
          Zipped({list, {"/tmp/x", "x"}}),
          Zipped({list, {"mx_planted.zip", whole}}),
          Zipped({list, {"updates.txt", "x"}}),
          Zipped({list, {".incoming", "x"}}),
          Zipped({list, {"link", "../qlstrx.mdb", S_IFLNK}}),
          Zipped({list, {.name = "x", .content = "xyz", .size_error = -1}, {"last", "x"}}),
          Zipped({list, {.name = "x", .content = "xyz", .checksum_error = 1}, {"last", "x"}})};
}

// The fixture gives one_ a single blocked sender. Where the tests find that entry on two_, a whole
// exchange has worked.
class BadPeers : public Group {
 protected:
  BadPeers() { one_.Block("('good@example.net', 5, '')"); }

  void Put(const std::string& name, const std::string& content) {
    ASSERT_TRUE(sys::ReplaceFile(master_.Path("Data/published/" + name), content));
  }
  // As if the master had merged it.
  void Publish(const std::string& archive, const std::string& name = "merged.zip") {
    // The archive is in place before the updates file that announces it. A test can announce
    // another name than the one stored, to see how a wrong name is handled.
    Put("merged.zip", archive);
    Put("updates.txt", "<id>1</id><downloadfile>" + name + "</downloadfile>");
  }
};

TEST_F(BadPeers, TheLogTellsAWrongPasswordFromAMasterThatIsDown) {
  Uploads();
  master_.Merge();
  // Only the password changes here, so the failure must differ in the log from that of the stopped
  // service below.
  two_.Command("slave http://" + master_.address(), "wrong");
  EXPECT_THAT(two_.Upload(), AllOf(FailsAt("up_trx"), HasSubstr("password is wrong")));
  EXPECT_THAT(two_.Download(), AllOf(FailsAt("xml_proc"), HasSubstr("password is wrong")));
  two_.BecomeSlave(master_.address(), "mx_2");

  master_.EndService(publisher::kService, SIGTERM);
  EXPECT_THAT(two_.Upload(), AllOf(FailsAt("up_trx"), ContainsRegex("Description: .*onnect")));
  EXPECT_THAT(two_.Download(), AllOf(FailsAt("xml_proc"), ContainsRegex("occured: .*onnect")));
  // A failed upload must leave no transfer behind in the settings, and the round below must work
  // without any repair.
  EXPECT_EQ(two_.Setting(u"current_transfer_guid"), "");
  EXPECT_THAT(two_.Blocked(), IsEmpty());

  master_.StartService(publisher::kService);
  Round();
  EXPECT_THAT(two_.Blocked(), SizeIs(1));
}

TEST_F(BadPeers, ADamagedUploadIsDeletedAndCostsNoOtherOne) {
  one_.Upload();
  // The state of the master's data before the damaged uploads. It is compared after all of them,
  // so a file written outside the published folder would show.
  const auto data = testing_support::FilesIn(master_.Path("Data"));
  for (const std::string& archive : DamagedArchives("blacklist_mx_2.xml")) {
    Put("mx_2_1.zip", archive);
    // Each merge stops at unpacking, so the sound upload of one_ stays in the folder and serves
    // for the next case.
    EXPECT_THAT(master_.Merge(), FailsAt("archive_uncompress")) << archive;
    // The upload of mx has a random number behind its "_", which may begin with 2.
    EXPECT_THAT(master_.Published(), Not(Contains(ContainsRegex("mx_2[_.]")))) << archive;
  }
  EXPECT_TRUE(testing_support::FilesIn(master_.Path("Data")) == data);

  two_.Upload();
  // This upload is newer than the sound one of two_. The filter has to open it, drop it and fall
  // back on the older one, so the merge completes.
  Put("mx_2_1.zip", Zipped({}));  // the sound one before it is merged
  MergeAndDownloads();
  EXPECT_THAT(two_.Blocked(), ElementsAre("good@example.net|5|"));
}

TEST_F(BadPeers, StrangersAreNeverMerged) {
  Uploads();
  // An unregistered server, a mere beginning of a registered name, a name without the part behind
  // "_", and an empty server name.
  for (const char* name : {"mx_3_1.zip", "m_1.zip", "mx.zip", "_1.zip"})
    Put(name, Zipped({{"blacklist_x.xml", kPoison}}));
  MergeAndDownloads();
  EXPECT_THAT(two_.Blocked(), ElementsAre("good@example.net|5|"));
  // What remains is the merged archive and the updates file; the strangers' archives are gone.
  EXPECT_THAT(master_.Published(), SizeIs(2));
}

TEST_F(BadPeers, TheMergeSkipsBadListFilesAndRows) {
  one_.Upload();
  // The blacklist has lost its last three characters and is skipped as a whole, while the two
  // other lists lose just their bad rows. The entry of one_ shows that its blacklist was merged
  // all the same.
  Put("mx_2_1.zip", Zipped({{"blacklist_z.xml", kPoison.substr(0, kPoison.size() - 3)},
                            {"whitelist_z.xml", kBadRows},
                            {"autoallow_a.xml", kBadRows}}));
  MergeAndDownloads();
  EXPECT_THAT(two_.Lists(),
              ElementsAre(ElementsAre("good@example.net|5|"), ElementsAre("sound|5|"), ElementsAre("sound|5")));
}

TEST_F(BadPeers, ASlaveTakesNothingOfADamagedArchive) {
  for (const std::string& archive : DamagedArchives("blacklist.xml")) {
    Publish(archive);
    EXPECT_THAT(two_.Download(), FailsAt("archive_uncompress")) << archive;
    // The folder must be empty after every case, so that no part of a refused archive waits for a
    // later import.
    EXPECT_THAT(testing_support::FilesIn(two_.Path("Data/transfer")), IsEmpty());
  }
  // The entry "../weights.bsp", unpacked in Data/transfer, would have landed exactly here.
  EXPECT_FALSE(sys::FileExists(two_.Path("Data/weights.bsp")));
}

TEST_F(BadPeers, ASlaveSkipsBadRowsAndKeepsItsTokens) {
  two_.LearnSpam(3, 0);
  const std::string weights = *sys::ReadWholeFile(two_.Path("Data/weights.bsp"));
  // Half a weights file fails at its own import, after the lists have gone in. The tokens learned
  // before must survive.
  Publish(Zipped({{"blacklist.xml", ListFile("")},
                  {"whitelist.xml", kBadRows},
                  {"autoallow.xml", kBadRows},
                  {"weights.bsp", weights.substr(0, weights.size() / 2)}}));
  EXPECT_THAT(two_.Download(), FailsAt("bsp_import"));
  EXPECT_THAT(two_.Lists(), ElementsAre(IsEmpty(), ElementsAre("sound|5|"), ElementsAre("sound|5")));
  EXPECT_EQ(two_.KnownSpam(), 3u);
  // The download is not recorded as taken, because one of its parts has failed.
  EXPECT_EQ(two_.Setting(u"last_download_id"), "");
}

TEST_F(BadPeers, AListThatIsFarTooLargeIsSkipped) {
  std::string rows;
  // A million rows of eight characters make about 8 MB of XML, and far more if each became an
  // object in memory.
  for (int i = 0; i < 1'000'000; ++i) rows += "<z:row/>";
  one_.Upload();
  two_.Upload();
  const std::string archive = Zipped({{"blacklist_z.xml", ListFile(rows)}, {"weights_z.bsp", ""}});
  Put("mx_2_1.zip", archive);
  testing_support::ForgetPeakMemory();
  // Unused when a sanitizer is on, since the comparison below is then left out.
  [[maybe_unused]] const long before = testing_support::PeakMemory();
  EXPECT_THAT(master_.Merge(), AllOf(Completes(), HasSubstr("blacklist_z.xml] - skipped"), HasSubstr("too large")));
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which take several times as much
  // Peak memory is in kB, so the merge may add up to about 200 MB.
  EXPECT_LT(testing_support::PeakMemory() - before, 200'000);
#endif
  EXPECT_THAT(two_.Download(), Completes());
  EXPECT_THAT(two_.Blocked(), ElementsAre("good@example.net|5|"));
}

TEST_F(BadPeers, ADamagedWeightsFileStopsNobodysLists) {
  one_.LearnSpam(5, 0);
  // The slave's own tokens are damaged here. Its upload still completes, and the merged file with
  // the five of one_ replaces them.
  sys::ReplaceFile(two_.Path("Data/weights.bsp"), "no tokens");
  EXPECT_THAT(two_.Upload(), AllOf(Completes(), HasSubstr("weights.bsp] is damaged")));
  one_.Upload();
  MergeAndDownloads();
  EXPECT_EQ(two_.KnownSpam(), 5u);

  // From a server that does not look.
  one_.Upload();
  // The weights are useless, but the list beside them is sound and must still be merged: the
  // blacklist then has two entries, the good one and the poison.
  Put("mx_2_1.zip", Zipped({{"blacklist_mx_2.xml", kPoison}, {"weights_mx_2.bsp", std::string(100, '\0')}}));
  EXPECT_THAT(master_.Merge(), AllOf(Completes(), HasSubstr("weights_mx_2.bsp] - skipped")));
  EXPECT_THAT(one_.Download(), Completes());
  EXPECT_THAT(one_.Blocked(), SizeIs(2));
  EXPECT_EQ(one_.KnownSpam(), 5u);

  // Now neither server brings usable tokens. The slave must keep the five it has instead of ending
  // up with none.
  for (const char* name : {"mx_1.zip", "mx_2_2.zip"}) {
    Put(name, Zipped({{"blacklist_x.xml", kPoison},
                      {"whitelist_x.xml", kPoison},
                      {"autoallow_x.xml", kPoison},
                      {"weights_x.bsp", "no tokens"}}));
  }
  MergeAndDownloads();
  EXPECT_EQ(two_.KnownSpam(), 5u);
}

TEST_F(BadPeers, AnUpdatesFileNamesNothingButAnArchiveInTheFolder) {
  Uploads();
  sys::ReplaceFile(master_.Path("Data/kept.zip"), "");
  // Two paths that lead upwards, an absolute path, the updates file itself and no name at all. The
  // slave must refuse to fetch them and the master to delete them, which would cost it kept.zip.
  for (const std::string& name : {std::string("../kept.zip"), std::string("../qlstrx.mdb"),
                                  master_.Path("Data/kept.zip"), std::string("updates.txt"), std::string()}) {
    Publish("", name);
    EXPECT_THAT(two_.Download(), FailsAt("xml_proc")) << name;
    EXPECT_THAT(master_.Merge(), FailsAt("delete_oldarchive")) << name;
  }
  EXPECT_TRUE(sys::FileExists(master_.Path("Data/kept.zip")));
}

TEST_F(BadPeers, CredentialsGoOnlyToAServerThatOffersBasic) {
  // Atomic, because the server's handler sets it while the test runs.
  std::atomic<bool> has_seen_them = false;
  const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
    if (request.find("Authorization") != request.npos) has_seen_them = true;
    // Offers NTLM alone. The slave must give up with the 401 and not answer with its password.
    client.Write("HTTP/1.1 401 No\r\nWWW-Authenticate: NTLM\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
  });
  two_.BecomeSlave(server.address(), "mx_2");
  EXPECT_THAT(two_.Download(), AllOf(FailsAt("xml_proc"), HasSubstr("status code [401]")));
  EXPECT_FALSE(has_seen_them);
}

TEST_F(BadPeers, AStopEndsTheWaitForASilentMaster) {
  sys::Event is_asked(false);
  const ScriptedWebServer server([&](const std::string&, LineSocket& client) {
    is_asked.Set();
    while (client.ReadLine()) continue;
  });
  two_.BecomeSlave(server.address(), "mx_2");
  for (const auto factory : {jobs::DownloadJobMgrFactory, jobs::UploadJobMgrFactory}) {
    two_.Run(factory, [&](jobs::CJobManager& manager) {
      // The stop comes after the request has arrived, so it meets a job that is really waiting and
      // not one that has yet to begin.
      ASSERT_TRUE(sys::WaitFor(is_asked, 60'000));
      const auto start = std::chrono::steady_clock::now();
      manager.Stop();
      EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    });
  }
  // The stopped upload must not stay behind as a running transfer.
  EXPECT_EQ(two_.Setting(u"current_transfer_guid"), "");
}

}  // namespace
