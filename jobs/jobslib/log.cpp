#include "jobs/jobslib/log.h"

#include "jobs/jobslib/jobslib.h"
#include "jobs/jobslib/settings.h"

namespace jobs {
namespace {

std::optional<BannerLog> open_log;

}  // namespace

const BannerLog* OpenLog() {
  return open_log ? &*open_log : nullptr;
}

LibraryLog::LibraryLog() {
  open_log.emplace(kLibraryLog, "JOBSLIB", "Orvel Quillon Transfer Service Library");
}

LibraryLog::~LibraryLog() {
  open_log.reset();
}

}  // namespace jobs
