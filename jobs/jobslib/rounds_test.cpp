// Rounds between servers that mean well.
#include "jobs/jobslib/archive_checks.h"
#include "jobs/jobslib/archive_job.h"
#include "jobs/jobslib/key_jobs.h"
#include "jobs/jobslib/lists.h"
#include "jobs/jobslib/small_jobs.h"
#include "jobs/jobslib/transfer_jobs.h"
#include "jobs/jobslib/updates_file.h"
#include "jobs/testing/group.h"
#include "modules/teaching/teaching.h"
#include "platform/ado/saved_recordset.h"
#include "platform/testing/full_disk.h"

namespace {

using namespace jobs;
using namespace jobs_testing;
using namespace testing;

using Rounds = Group;

class TestJob final : public CAbstractJob {
 public:
  explicit TestJob(std::function<bool(CJobParameters&)> run) : CAbstractJob("TestJob", "test"), run_(std::move(run)) {}

 private:
  bool Run(CJobParameters& parameters) override { return run_(parameters); }
  const std::function<bool(CJobParameters&)> run_;
};

// A factory of a chain with this one job.
auto Chain(std::function<bool(CJobParameters&)> run) {
  return [=] {
    auto* const manager = new CJobManager;
    manager->SetParameters(std::make_unique<CJobParameters>());
    manager->Add(std::make_unique<TestJob>(run));
    return manager;
  };
}

TEST_F(Rounds, OneBringsEverythingToAllAndMoreChangeNothing) {
  one_.Block("('o''neil@example.net', 5, 'Of one'), ('both@example.net', 1, 'Of one'), ('Ж@example.net', 5, NULL)");
  two_.Block("('BOTH@example.net', 1, 'Of two'), ('both@example.net', 3, 'Two\n\"lines\"'), ('ж@example.net', 5, '')");
  two_.Allow("('ann@example.org', 5, 'A friend')");
  one_.Count("('bob@example.org', 5), ('eve@example.org', 9), ('new@example.org', 1)");
  two_.Count("('BOB@example.org', 9), ('eve@example.org', 5)");
  one_.LearnSpam(3, 0);
  two_.LearnSpam(4, 10);
  Round();

  EXPECT_THAT(one_.Blocked(), ElementsAre("o'neil@example.net|5|Of one", "both@example.net|1|Of one",
                                          "Ж@example.net|5|", "both@example.net|3|Two\n\"lines\""));
  EXPECT_THAT(two_.Blocked(), ElementsAre("BOTH@example.net|1|Of two", "both@example.net|3|Two\n\"lines\"",
                                          "ж@example.net|5|", "o'neil@example.net|5|Of one"));
  EXPECT_THAT(one_.Allowed(), ElementsAre("ann@example.org|5|A friend"));
  EXPECT_THAT(one_.Counted(), ElementsAre("bob@example.org|9", "eve@example.org|9", "new@example.org|1"));
  EXPECT_THAT(two_.Counted(), ElementsAre("BOB@example.org|9", "eve@example.org|9", "new@example.org|1"));
  EXPECT_THAT(master_.Blocked(), IsEmpty());
  EXPECT_THAT(master_.Published(), ElementsAre(one_.Setting(u"last_download_id") + ".zip", "updates.txt"));
  EXPECT_THAT(one_.Setting(u"last_update"), MatchesRegex("../../20.., ..:.. hrs"));
  EXPECT_EQ(one_.Setting(u"current_transfer_guid"), "");
  EXPECT_EQ(Shell("unzip -t " + master_.Path("Data/published/*.zip")).exit_code, 0);

  const auto settled = std::pair(one_.Lists(), two_.Lists());
  for (int i = 0; i < 5; ++i) Round();
  EXPECT_EQ(std::pair(one_.Lists(), two_.Lists()), settled);
  EXPECT_EQ(one_.KnownSpam(), 7u);
  EXPECT_EQ(two_.KnownSpam(), 7u);
  EXPECT_THAT(one_.Download(), AllOf(HasSubstr("job id's equal"), Not(HasSubstr("creating job"))));
  EXPECT_THAT(one_.LogOf(), Not(HasSubstr(kPassword)));
}

TEST_F(Rounds, WhomOneServerBlocksNoneHasLearnt) {
  one_.Block("('eve@example.net', 1, ''), ('*@example.org', 5, '')");
  two_.Count("('Eve@example.net', 3), ('ann@example.org', 2)");
  Round();
  for (Server* server : {&one_, &two_}) EXPECT_THAT(server->Counted(), ElementsAre("ann@example.org|2"));
}

TEST_F(Rounds, OfBlockingAndAllowingTheLaterDecisionCounts) {
  const text::Address eve(u"Eve@example.net");
  const auto block = [&](Server& server) {  // as users do
    server.Enter();
    const com::Ptr<_Connection> lists = ado::OpenFile(server.Path("config.mdb"));
    teaching::RemoveEntriesOfSender(lists, teaching::kWhitelist, eve);
    teaching::AddEntry(lists, {teaching::kBlacklist, eve});
  };
  const auto expect = [&](const std::vector<std::string>& blocked, const std::vector<std::string>& allowed) {
    for (Server* server : {&one_, &two_}) {
      EXPECT_EQ(server->Blocked(), blocked);
      EXPECT_EQ(server->Allowed(), allowed);
    }
  };
  const std::string list = "*@example.net|5|", customer = "eve@example.net|5|A customer";
  one_.Block("('*@example.net', 5, '')");
  two_.Allow("('*@example.net', 0, 'Recipients'), ('eve@example.net', 5, 'A customer')");
  two_.Sql("config.mdb", "UPDATE antispam2_whitelist SET decided = '2999'");  // its clock was wrong
  Round();
  expect({list}, {"*@example.net|0|Recipients", customer});
  block(one_);
  Round();
  expect({list, "Eve@example.net|1|"}, {"*@example.net|0|Recipients"});

  two_.Allow("('eve@example.net', 5, 'A customer')");
  Uploads();
  block(one_);  // the others don't know that yet
  MergeAndDownloads();
  EXPECT_THAT(one_.Allowed(), SizeIs(1));
  EXPECT_THAT(two_.Allowed(), SizeIs(2));
  Round();
  expect({list, "Eve@example.net|1|"}, {"*@example.net|0|Recipients"});
  two_.Allow("('eve@example.net', 5, 'A customer')");
  Round();
  expect({list}, {"*@example.net|0|Recipients", customer});

  // Its clock was a day ahead when it allowed him, and is right now.
  two_.Sql("config.mdb", "UPDATE antispam2_whitelist SET decided = '2999' WHERE type = 5");
  block(one_);
  Round();
  expect({list, "Eve@example.net|1|"}, {"*@example.net|0|Recipients"});
}

// That is, of those of an older build.
TEST_F(Rounds, TheFilesOfServersThatKnowNoTimesAreUnderstood) {
  one_.Block("('eve@example.net', 5, 'Eve')");
  const auto read = [&](CJobParameters& parameters) {
    const std::string file = one_.Path("old.xml");
    ado::SaveRecordset(parameters.config->Execute(u"SELECT entry, type, description FROM antispam2_blacklist"), file);
    const std::vector<Row> rows = ReadExchangeFile(kBlacklist, file);
    return rows.size() == 1 && rows[0].entry == u"eve@example.net" && rows[0].decided.empty();
  };
  EXPECT_THAT(one_.Run(Chain(read)), Completes());
}

TEST_F(Rounds, WhatIsLearntBetweenUploadAndDownloadStays) {
  two_.LearnSpam(4, 10);
  Uploads();
  one_.LearnSpam(3, 0);
  one_.Block("('late@example.net', 5, '')");
  MergeAndDownloads();
  one_.Enter();
  spamcore_testing::MakeWeights();  // as the filter does when the file has changed
  EXPECT_EQ(one_.KnownSpam(), 7u);
  EXPECT_THAT(one_.Blocked(), SizeIs(1));
}

TEST_F(Rounds, TheMasterWaitsForEverySlave) {
  for (int i = 0; i < 3; ++i) two_.Upload();
  sys::ReplaceFile(master_.Path("Data/published/mx_left.over"), "");
  EXPECT_THAT(master_.Merge(), FailsAt("check_archives"));
  EXPECT_THAT(master_.Published(), ElementsAre(StartsWith("mx_2_"), "mx_left.over"));
  EXPECT_THAT(master_.Command("").text, HasSubstr("missing: mx\n"));
  one_.Upload();
  MergeAndDownloads();
}

TEST_F(Rounds, ARemovedEntryStaysAwayAfterAMergeThatFailed) {
  one_.Allow("('gone@example.org', 5, '')");
  Round();
  Uploads();
  master_.Set("bspfile = 'nowhere/weights.bsp'");
  EXPECT_THAT(master_.Merge(), FailsAt("bspmerge"));
  EXPECT_THAT(master_.Published(), IsSupersetOf({"whitelist.xml", "updates.txt"}));  // the merge before is still there
  master_.Set("bspfile = 'weights.bsp'");

  for (Server* slave : {&one_, &two_}) slave->Sql("config.mdb", "DELETE FROM antispam2_whitelist");
  Round();
  EXPECT_THAT(one_.Allowed(), IsEmpty());
}

TEST_F(Rounds, AnUpdatesFileThatNoSlaveCouldReadIsNotWritten) {
  Uploads();
  const auto uploads = master_.Published();
  const std::string sound = "%n%d<id>%s</id><downloadfile>%s</downloadfile>%s";
  for (const std::string& format : {std::string(150, ' ') + sound, std::string("<id>%s</id>")}) {
    master_.Set("remote_updatesfile_format = '" + format + "'");
    EXPECT_THAT(master_.Merge(), FailsAt("xmlupdatesfile"));
    EXPECT_EQ(master_.Published(), uploads);
  }
  master_.Set("remote_updatesfile_format = '" + sound + "'");
  MergeAndDownloads();
}

TEST_F(Rounds, ArchivesThatArriveDuringAMergeAreLeftForTheNext) {
  Uploads();
  const auto merge = [&](CJobParameters& parameters) {
    EXPECT_TRUE(CFilterArchivesJob("filter").Execute(&parameters));
    for (const char* name : {"mx_late.zip", "stranger_1.zip"})
      sys::ReplaceFile(master_.Path("Data/published/") + name, "?");
    return CArchiveJob("unpack", CArchiveJob::kUncompress, CArchiveJob::kMaster).Execute(&parameters) &&
           CArchiveJob("pack", CArchiveJob::kCompress, CArchiveJob::kMaster).Execute(&parameters) &&
           CGenerateXMLFileJob("publish").Execute(&parameters);
  };
  EXPECT_THAT(master_.Run(Chain(merge)), Completes());
  EXPECT_THAT(master_.Published(), AllOf(SizeIs(4), Contains("mx_late.zip"), Contains("stranger_1.zip")));
}

TEST_F(Rounds, NoFolderWithOtherFilesIsEmptied) {
  std::filesystem::create_directory_symlink(one_.folder(), one_.Path("link"));
  for (const char* folder : {"", ".", "Data", "Data/transfer/..", "Data/published/", "../elsewhere", "link"}) {
    one_.Set(text::Format("workingdir = '%s'", folder));
    EXPECT_THAT(one_.Upload(), FailsAt("clean_workdir")) << folder;
  }
  one_.Set("workingdir = 'new.d/files', blacklistxmlfile = 'blacklist'");
  EXPECT_THAT(one_.Upload(), Completes());
  EXPECT_TRUE(sys::FileExists(one_.Path("new.d/files/blacklist_mx")));

  for (const std::string& folder : {std::string(), master_.folder(), master_.Path("Data/")}) {
    master_.Set("remote_virtualdir = '" + folder + "'");
    EXPECT_THAT(master_.Merge(), HasSubstr("remote_virtualdir is not")) << folder;
  }
}

TEST_F(Rounds, SettingsAreReadStrictly) {
  one_.Sql(kSettingsDatabase, "INSERT INTO jobsvc (id) VALUES (0)");
  one_.Set("last_download_id = NULL, current_transfer_guid = NULL");
  Round();
  EXPECT_NE(one_.Setting(u"last_download_id"), "");

  one_.Set("slave_enabled = -1");
  EXPECT_THAT(one_.Upload(), AllOf(FailsAt("slave_check"), HasSubstr("refresh global context...success")));
  one_.Set("username = NULL");
  EXPECT_THAT(one_.Upload(), HasSubstr("Initialising parameters...failed!"));
  two_.Enter();
  ConfigKey().SetText(kServerName, u"../mx");
  EXPECT_THAT(two_.Upload(), FailsAt("blacklist_export"));
}

TEST_F(Rounds, AFullDiskOnlyDelaysARound) {
  one_.FillLists(0, 3000);
  one_.LearnSpam(3, 0);
  const auto with_room = [](rlim_t bytes, auto step) {
    const testing_support::FullDisk disk(bytes);
    step();
  };
  with_room(100'000, [&] { one_.Upload(); });
  EXPECT_THAT(master_.Published(), IsEmpty());
  Uploads();
  with_room(100'000, [&] { master_.Merge(); });
  EXPECT_THAT(master_.Merge(), Completes());
  for (const rlim_t bytes : {10'000, 100'000, 350'000}) {
    with_room(bytes, [&] { two_.Download(); });
    EXPECT_EQ(two_.Setting(u"last_download_id"), "");
  }
  EXPECT_THAT(two_.Download(), Completes());
  EXPECT_EQ(two_.Lists(), one_.Lists());
  EXPECT_EQ(two_.KnownSpam(), 3u);
}

TEST_F(Rounds, AStopEndsALongImport) {
  one_.FillLists(0, 20'000);
  Uploads();
  master_.Merge();
  const auto stop = [&](CJobManager& manager) {
    two_.Within([&] { return !two_.Sql("config.mdb", "SELECT TOP 1 id FROM antispam2_blacklist", {u"id"}).empty(); });
    EXPECT_TRUE(manager.Stop());
    EXPECT_FALSE(manager.IsRunning());
  };
  EXPECT_THAT(two_.Run(DownloadJobMgrFactory, stop), Not(Completes()));
  EXPECT_THAT(two_.Download(), Completes());
  EXPECT_TRUE(two_.Lists() == one_.Lists());
}

TEST_F(Rounds, AManagerRunsOnceAtATimeAndAgainAfterAStop) {
  const auto dummy = [](CJobParameters& parameters) { return CDummyJob("dummy").Execute(&parameters); };
  const auto meanwhile = [](CJobManager& manager) {
    EXPECT_FALSE(manager.Start());
    EXPECT_EQ(manager.GetExitCode(), CJobManager::kStillActive);
    EXPECT_TRUE(manager.Stop() && manager.Start() && manager.IsRunning() && manager.Stop());
  };
  EXPECT_THAT(one_.Run(Chain(dummy), meanwhile), Not(HasSubstr("Execute 9")));
}

TEST_F(Rounds, AWrongKeyCostsOnlyItsOwnServersFiles) {
  const auto write_key = [&](Server& slave, const char16_t* key) {
    slave.Run(Chain([&](CJobParameters& parameters) {
      parameters.work_dir = master_.Path("Data/published");
      parameters.key_file_name = "key.xml";
      parameters.key_file_format = u"<key>%s</key>";
      parameters.key_to_write = key;
      return CGenerateXMLKeyJob("key").Execute(&parameters);
    }));
  };
  Uploads();
  write_key(one_, u"wrong");
  write_key(two_, u"right");
  for (const char* name : {"key_.xml", "key_*.xml"}) {
    std::filesystem::copy(master_.Path("Data/published/key_mx.xml"), master_.Path("Data/published/") + name);
  }
  const auto check = [](CJobParameters& parameters) {
    parameters.key_to_expect = u"right";
    return CProcessXMLKeysJob("keys").Execute(&parameters);
  };
  EXPECT_THAT(master_.Run(Chain(check)), Completes());
  EXPECT_THAT(master_.Published(), ElementsAre("key_*.xml", "key_.xml", "key_mx_2.xml", StartsWith("mx_2_")));
}

TEST_F(Rounds, ASuspendedTransferIsFoundOnlyInItsOwnRun) {
  const auto suspend = [](CJobParameters& parameters) {
    GUID id;
    com::Ptr<IBackgroundCopyJob> transfer;
    parameters.transfers->CreateJob(u"a.zip", BG_JOB_TYPE_UPLOAD, &id, transfer.Out());
    parameters.current_transfer_guid = sys::GuidText(id);
    CSuspendedJob job("look");
    return parameters.WriteCurrentJobGuidInDB() && job.Execute(&parameters) &&
           job.GetSuspendedJobType() == BG_JOB_TYPE_UPLOAD && job.CancelSuspendedJob();
  };
  EXPECT_THAT(one_.Run(Chain(suspend)), Completes());
  EXPECT_THAT(one_.Run(Chain([](auto& parameters) { return CSuspendedJob("look").Execute(&parameters); })),
              FailsAt("test"));
  EXPECT_EQ(one_.Setting(u"current_transfer_guid"), "");
}

}  // namespace
