// The jobs that open and close a chain: the checks of the server's role, the working folder, the markers in the
// settings.
#pragma once

#include "jobs/jobslib/job.h"

namespace jobs {

class CSlaveModeCheck final : public CAbstractJob {
 public:
  explicit CSlaveModeCheck(std::string name) : CAbstractJob("CSlaveModeCheck", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

class CMasterModeCheck final : public CAbstractJob {
 public:
  explicit CMasterModeCheck(std::string name) : CAbstractJob("CMasterModeCheck", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Makes the folder, or deletes the files that lie directly in it.
class CCleanWorkingDirJob final : public CAbstractJob {
 public:
  explicit CCleanWorkingDirJob(std::string name) : CAbstractJob("CCleanWorkingDirJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

class CClearJobGuidInDbJob final : public CAbstractJob {
 public:
  explicit CClearJobGuidInDbJob(std::string name) : CAbstractJob("CClearJobGuidInDbJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// From then on the downloaded archive is nothing new.
class CWriteJobIdInDbJob final : public CAbstractJob {
 public:
  explicit CWriteJobIdInDbJob(std::string name) : CAbstractJob("CWriteJobIdInDbJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

class CWriteTimeStampInDbJob final : public CAbstractJob {
 public:
  explicit CWriteTimeStampInDbJob(std::string name) : CAbstractJob("CWriteTimeStampInDbJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// For trying a chain out: it logs a line each second, ten times or until the stop.
class PLATFORM_API CDummyJob final : public CAbstractJob {
 public:
  explicit CDummyJob(std::string name) : CAbstractJob("CDummyJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

}  // namespace jobs
