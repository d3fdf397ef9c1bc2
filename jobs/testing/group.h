// A master and two slaves whose chains run in the test's own process. Only the web server is a real service.
#pragma once

#include "jobs/jobslib/jobslib.h"
#include "jobs/testing/server.h"
#include "outside/spamcore/testing/training.h"
#include "scanhost/testing/program_installation.h"

namespace jobs_testing {

class Server : public BasicServer<scanhost_testing::ProgramInstallation> {
 public:
  // They give what the run has logged.
  std::string Upload() { return Run(jobs::UploadJobMgrFactory); }
  std::string Merge() { return Run(jobs::MergeJobMgrFactory); }
  std::string Download() { return Run(jobs::DownloadJobMgrFactory); }

  // `meanwhile` gets the manager after its start.
  std::string Run(const std::function<jobs::CJobManager*()>& factory,
                  const std::function<void(jobs::CJobManager&)>& meanwhile = {}) {
    Enter();
    const size_t start = LogOf().size();
    {
      const jobs::LibraryLog log;
      const std::unique_ptr<jobs::CJobManager> manager(factory());
      if (manager->Start() && meanwhile) meanwhile(*manager);
      manager->WaitForCompletion();
    }
    const std::string log = LogOf();
    return log.substr(std::min(start, log.size()));
  }

  void LearnSpam(int count, int first) {
    using namespace spamcore_testing;
    Enter();
    EXPECT_EQ(Teach(Files().spam, Texts(SpamText, count, first)), S_OK);
    EXPECT_EQ(MakeWeights(), S_OK);
  }
  // By its weights file, which must be whole.
  DWORD KnownSpam() {
    Enter();
    DWORD filterable, spam, good, tokens;
    EXPECT_EQ(SpamcoreLW::FilterableWeightsFile(Path("Data/weights.bsp").c_str(), &filterable, &spam, &good, &tokens),
              S_OK);
    return spam;
  }
};

MATCHER(Completes, "") {
  return arg.find(kCompleted) != std::string::npos;
}
MATCHER_P(FailsAt, job, "") {
  return arg.find(std::string("Job [") + job + "] failed") != std::string::npos;
}

// One slave's name begins the other's.
class Group : public testing::Test {
 protected:
  Group() {
    master_.BecomeMaster("mx MX_2");
    one_.BecomeSlave(master_.address(), "mx");
    two_.BecomeSlave(master_.address(), "mx_2");
  }

  void Uploads() {
    EXPECT_THAT(one_.Upload(), Completes());
    EXPECT_THAT(two_.Upload(), Completes());
  }
  void MergeAndDownloads() {
    EXPECT_THAT(master_.Merge(), Completes());
    EXPECT_THAT(one_.Download(), Completes());
    EXPECT_THAT(two_.Download(), Completes());
  }
  void Round() { Uploads(), MergeAndDownloads(); }

  Server master_, one_, two_;
};

}  // namespace jobs_testing
