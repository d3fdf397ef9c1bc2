/*
 * Implements the short steps of a job chain, each reporting by its result whether it succeeded or
 * its condition holds. The steps share no state of their own: flags, the working folder and the
 * database markers are all reached through the CJobParameters passed to Run.
 */
#include "jobs/jobslib/small_jobs.h"

#include <filesystem>

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "platform/system/clock.h"
#include "platform/system/threads.h"

namespace jobs {

bool CSlaveModeCheck::Run(CJobParameters& parameters) {
  LogInfo("CSlaveModeCheck::Execute - slave mode %senabled on this machine", parameters.slave_enabled ? "" : "not ");
  return parameters.slave_enabled;
}

bool CMasterModeCheck::Run(CJobParameters& parameters) {
  LogInfo("CMasterModeCheck::Execute - master mode %senabled on this machine", parameters.master_enabled ? "" : "not ");
  return parameters.master_enabled;
}

bool CCleanWorkingDirJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.WorkingFolder();
  LogInfo("CCleanWorkingDirJob::Execute - directory command [%s*.*]", folder);
  // An existing folder is no error here, but a real failure throws
  // std::filesystem::filesystem_error and never gets to the LogError below.
  std::filesystem::create_directories(folder);
  if (!DeleteFiles(folder, "*.*")) {
    return LogError("CCleanWorkingDirJob::Execute - Error: failed to initialize working directory! : 0X%x",
                    sys::LastError());
  }
  LogInfo("CCleanWorkingDirJob::Execute - initialized working directory");
  return true;
}

bool CClearJobGuidInDbJob::Run(CJobParameters& parameters) {
  if (!parameters.ClearJobGuidInDB())
    return LogError("CClearJobGuidInDbJob::Execute - Error: failed to clear job guid!");
  LogInfo("CClearJobGuidInDbJob::Execute - job guid cleared");
  return true;
}

bool CWriteJobIdInDbJob::Run(CJobParameters& parameters) {
  if (!parameters.WriteCurrentJobIdInDB()) {
    return LogError("CWriteJobIdInDbJob::Execute - Error: failed to write job id in db!");
  }
  LogInfo("CWriteJobIdInDbJob::Execute - job id written to db");
  return true;
}

bool CWriteTimeStampInDbJob::Run(CJobParameters& parameters) {
  const text::DateTime now = sys::LocalTime();
  // Local time with the day before the month, padded with zeros: five past nine becomes "09:05
  // hrs".
  const std::u16string stamp =
      text::Format(u"%02d/%02d/%04d, %02d:%02d hrs", now.day, now.month, now.year, now.hour, now.minute);
  parameters.WriteMarker(u"last_update", stamp);
  LogInfo("CWriteTimeStampInDbJob::Execute - last update set at [%S]", stamp);
  return true;
}

bool CDummyJob::Run(CJobParameters& parameters) {
  sys::Event second(false);
  // Declared after the event, so it is destroyed first, as its callback refers to the event.
  sys::TimerQueue timers;
  timers.Add([&] { second.Set(); }, 1000, 1000);
  for (int i = 0; i < 10 && !parameters.IsStopEventSignalled(); ++i) {
    LogInfo("CDummyJob[%s]::Execute %d", GetName(), i);
    // Waiting for the stop event as well ends a pause early. A stopped run still returns true.
    sys::WaitForAny({&parameters.GetStopEvent(), &second});
  }
  return true;
}

}  // namespace jobs
