// Key files, with which a slave can vouch for its archives. None of the library's own chains has these jobs.
#pragma once

#include "jobs/jobslib/job.h"

namespace jobs {

// Writes this server's into the working folder.
class PLATFORM_API CGenerateXMLKeyJob final : public CAbstractJob {
 public:
  explicit CGenerateXMLKeyJob(std::string name) : CAbstractJob("CGenerateXMLKeyJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Deletes the files of each slave whose key is wrong. It succeeds when any key is right.
class PLATFORM_API CProcessXMLKeysJob final : public CAbstractJob {
 public:
  explicit CProcessXMLKeysJob(std::string name) : CAbstractJob("CProcessXMLKeysJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

}  // namespace jobs
