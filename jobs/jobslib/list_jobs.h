// The way of a list: out of a slave's table, through the master's merge, into the tables of all slaves. Case does not
// count in entries. Lists only grow: no job changes a description or lowers a count, and a row is deleted only when a
// later decision has put its entry on the opposite list.
#pragma once

#include "jobs/jobslib/job.h"
#include "jobs/jobslib/lists.h"

namespace jobs {

class CListJob : public CAbstractJob {
 protected:
  CListJob(const char* kind, std::string name, const List& list);

  // With a line in the log when it is.
  bool IsStopped(const CJobParameters& parameters) const;

  const List& list_;
};

class CListExportJob final : public CListJob {
 public:
  CListExportJob(std::string name, const List& list) : CListJob("ExportJob", std::move(name), list) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// The rows that it has added stay when it fails or is stopped.
class CListImportJob final : public CListJob {
 public:
  CListImportJob(std::string name, const List& list) : CListJob("ImportJob", std::move(name), list) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Takes the slaves' files from the last to the first, and deletes them. One that cannot be read is skipped.
class CListMergeJob final : public CListJob {
 public:
  CListMergeJob(std::string name, const List& list) : CListJob("MergeJob", std::move(name), list) {}

 private:
  bool Run(CJobParameters& parameters) override;
  std::optional<std::vector<Row>> TakeFile(const std::string& path) const;
};

}  // namespace jobs
