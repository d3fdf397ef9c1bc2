// What the master does about the archives in its folder before it unpacks them. An upload may arrive at any moment.
#pragma once

#include "jobs/jobslib/job.h"

namespace jobs {

// Fails unless every registered slave has delivered. Of each one's archives only the newest is kept.
class CCheckArchivesJob final : public CAbstractJob {
 public:
  explicit CCheckArchivesJob(std::string name) : CAbstractJob("CCheckArchivesJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Removes the last merged archive, and the updates file.
class CDeleteOldArchiveJob final : public CAbstractJob {
 public:
  explicit CDeleteOldArchiveJob(std::string name) : CAbstractJob("CDeleteOldArchiveJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Leaves the newest archive of each registered slave for the merge, and deletes the others.
class CFilterArchivesJob final : public CAbstractJob {
 public:
  explicit CFilterArchivesJob(std::string name) : CAbstractJob("CFilterArchivesJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

}  // namespace jobs
