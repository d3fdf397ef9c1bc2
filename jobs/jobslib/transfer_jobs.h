// The way of an archive between a slave's working folder and the master.
#pragma once

#include "jobs/jobslib/job.h"

namespace jobs {

// Transfers the archive that an earlier job has named. The first error ends it, and the next run begins anew. A
// download fails when the master has nothing new: that is how its chain ends.
class CTransferJob final : public CAbstractJob {
 public:
  CTransferJob(std::string name, BG_JOB_TYPE type) : CAbstractJob("CTransferJob", std::move(name)), type_(type) {}

 private:
  bool Run(CJobParameters& parameters) override;
  com::Ptr<IBackgroundCopyJob> Create(CJobParameters& parameters) const;

  const BG_JOB_TYPE type_;
};

// Looks for the transfer that current_transfer_guid names, and clears that when it is not a suspended one.
class PLATFORM_API CSuspendedJob final : public CAbstractJob {
 public:
  explicit CSuspendedJob(std::string name) : CAbstractJob("CSuspendedJob", std::move(name)) {}

  IBackgroundCopyJob* GetSuspendedJobPtr() const { return job_.get(); }
  BG_JOB_TYPE GetSuspendedJobType() const { return type_; }
  bool CancelSuspendedJob();

 private:
  bool Run(CJobParameters& parameters) override;

  com::Ptr<IBackgroundCopyJob> job_;
  BG_JOB_TYPE type_ = BG_JOB_TYPE_DOWNLOAD;
};

}  // namespace jobs
