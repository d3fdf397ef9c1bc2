// The updates file, by which a master tells its slaves the id and the name of its newest archive.
#pragma once

#include <optional>

#include "jobs/jobslib/job.h"

namespace jobs {

// The archive that an updates file names. Nothing when it names none, or what is not the bare name of one; the log
// then has an error line of `method`.
std::optional<std::string> ArchiveNamedIn(std::string_view updates, const char* method);

// Fetches it from the master.
class CProcessXMLFileJob final : public CAbstractJob {
 public:
  explicit CProcessXMLFileJob(std::string name) : CAbstractJob("CProcessXMLFileJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

// Publishes the merged archive. Only then are the slaves' archives deleted that went into it.
class CGenerateXMLFileJob final : public CAbstractJob {
 public:
  explicit CGenerateXMLFileJob(std::string name) : CAbstractJob("CGenerateXMLFileJob", std::move(name)) {}

 private:
  bool Run(CJobParameters& parameters) override;
};

}  // namespace jobs
