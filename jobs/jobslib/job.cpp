/*
 * Links jobs into a chain by ownership and turns the exceptions of a job's Run into a logged
 * failure.
 */
#include "jobs/jobslib/job.h"

#include "jobs/jobslib/log.h"
#include "platform/com/error.h"

namespace jobs {

CAbstractJob::CAbstractJob(std::string kind, std::string name) : kind_(std::move(kind)), name_(std::move(name)) {
  LogInfo("%s [%s] created [0x%X]", kind_, name_, this);
}

// next_ is destroyed after this body, so the log shows a chain going from first to last.
CAbstractJob::~CAbstractJob() {
  LogInfo("%s [%s] destroyed [0x%X]", kind_, name_, this);
}

// Replacing a successor destroys the old one with all that follows it.
void CAbstractJob::SetNext(std::unique_ptr<CAbstractJob> next) {
  if (next) next_ = std::move(next);
}

bool CAbstractJob::Execute(CJobParameters* parameters) {
  const Trace trace("%s::Execute [%s]", kind_, name_);
  try {
    return Run(*parameters);
  } catch (const _com_error& error) {
    return LogError("%s::Execute [%s] - exception! [%S][%S]", kind_, name_, error.ErrorMessage(), error.Description());
  } catch (const std::exception& error) {
    return LogError("%s::Execute [%s] - Error: %s", kind_, name_, error.what());
  }
}

}  // namespace jobs
