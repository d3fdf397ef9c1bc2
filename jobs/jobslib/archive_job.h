// Packs and unpacks the archives in which everything travels: a slave in its working folder, the master in the
// published one.
#pragma once

#include <optional>

#include "jobs/jobslib/job.h"
#include "platform/zip/archive.h"

namespace jobs {

// Has read all of it. An archive that is damaged is deleted; nothing then, and when it cannot be read now. `method` is
// what the lines of the log begin with.
std::optional<zipfile::Archive> OpenIntactArchive(const std::string& path, const std::string& method,
                                                  CJobParameters& parameters);

class CArchiveJob final : public CAbstractJob {
 public:
  enum ARCHIVE_CMD { kCompress, kUncompress };
  enum EXEC_MODE { kSlave, kMaster };

  CArchiveJob(std::string name, ARCHIVE_CMD command, EXEC_MODE mode);

 private:
  bool Run(CJobParameters& parameters) override;
  bool Execute_SlaveMode(CJobParameters& parameters) const;
  bool Execute_MasterMode(CJobParameters& parameters) const;
  bool UnpackUploads(CJobParameters& parameters) const;

  bool Pack(const std::string& folder, CJobParameters& parameters) const;
  // Nothing of a damaged archive is used.
  bool Unpack(const std::string& path, CJobParameters& parameters) const;

  const ARCHIVE_CMD command_;
  const EXEC_MODE mode_;
  const std::string method_;  // what its lines of the log begin with
};

}  // namespace jobs
