// The jobs for the Bayesian filter's weights file. It keeps each server's learning apart, so however often it travels,
// each mail counts once.
#pragma once

#include "jobs/jobslib/job.h"

namespace jobs {

// A server that has no such file yet exports an empty one.
class CBSPExportJob final : public CAbstractJob {
 public:
  explicit CBSPExportJob(std::string name) : CAbstractJob("CBSPExportJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// A damaged file changes nothing. What the server has learnt since its upload is put back by the filter.
class CBSPImportJob final : public CAbstractJob {
 public:
  explicit CBSPImportJob(std::string name) : CAbstractJob("CBSPImportJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

class CBSPMergeJob final : public CAbstractJob {
 public:
  explicit CBSPMergeJob(std::string name) : CAbstractJob("CBSPMergeJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

}  // namespace jobs
