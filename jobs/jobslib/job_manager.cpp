/*
 * Runs a linked chain of jobs on a background thread and keeps the parameters that the jobs share.
 * A start clears the stop event, loads the parameters and launches the thread, which takes the
 * jobs in order until one fails, a stop is signalled or the chain ends. The thread then triggers
 * the global refresh and unloads the parameters itself. It uses the jobs and the parameters
 * without a lock, so neither may be replaced during a run.
 */
#include "jobs/jobslib/job_manager.h"

#include <unistd.h>

#include <system_error>

#include "jobs/jobslib/job.h"
#include "jobs/jobslib/log.h"

namespace jobs {

CJobManager::CJobManager() {
  LogInfo("CJobManager created [0x%X]", this);
}

CJobManager::~CJobManager() {
  LogInfo("CJobManager - destroying... [0x%X]", this);
  // The thread works with this object, its jobs and its parameters, so it must have ended before
  // they are freed below.
  if (IsRunning()) {
    LogInfo("Destroying CJobManager - signalling stop event");
    Stop();
  }
  LogInfo("Destroying CJobManager - clearing job chain");
  ResetJobChain();
  parameters_.reset();
  LogInfo("CJobManager - destroying...done [0x%X]", this);
}

void CJobManager::Add(std::unique_ptr<CAbstractJob> job) {
  LogInfo("CJobManager::Add - adding job [%s][0x%X] to chain", job->GetName(), job.get());
  CAbstractJob* last = first_job_.get();
  while (last && last->GetNext()) last = last->GetNext();
  // Both branches have to be void for the conditional to compile, hence the cast.
  last ? last->SetNext(std::move(job)) : void(first_job_ = std::move(job));
}

bool CJobManager::SetParameters(std::unique_ptr<CJobParameters> parameters) {
  if (!parameters) return false;
  LogInfo("CJobManager::SetParameters - parameters object [0x%X]", parameters.get());
  parameters_ = std::move(parameters);
  return true;
}

void CJobManager::ResetJobChain() {
  const Trace trace("CJobManager::ResetJobChain() [0x%X]", this);
  first_job_.reset();
}

bool CJobManager::Start() {
  const Trace trace("CJobManager::Start [0x%X]", this);
  if (IsRunning()) {
    LogInfo("CJobManager::Start - already running");
    return false;
  }
  if (!parameters_) return LogError("CJobManager::Start - no Parameters set!");
  LogInfo("CJobManager::Start - resetting stop event");
  // This comes before loading, because the load itself watches the stop flag, and a flag left from
  // an earlier Stop would also end the chain before its first job.
  parameters_->ResetStopEvent();
  LogInfo("CJobManager::Start - Initialising parameters...");
  if (!parameters_->Initialize(true)) return LogError("CJobManager::Start - Initialising parameters...failed!");
  LogInfo("CJobManager::Start - Initialising parameters...done");
  LogInfo("CJobManager::Start - starting job thread...");
  try {
    thread_.emplace([this] { ExecuteJobs(); });
    return true;
  } catch (const std::system_error&) {
    thread_id_ = kNoThread;
    // A running thread unloads the parameters at its end; with none started, it has to be done
    // here.
    parameters_->Initialize(false);
    return LogError("CJobManager::Start - starting job thread...ERROR: unable to start job thread");
  }
}

bool CJobManager::Stop() {
  const Trace trace("CJobManager::Stop");
  if (!IsRunning()) {
    LogInfo("CJobManager::Stop - not running!");
    return true;
  }
  // The signal must precede the reset, which waits for the thread: otherwise the wait would last
  // until the chain ended by itself.
  parameters_->SignalStopEvent();
  LogInfo("CJobManager::Stop - waiting for thread to stop...");
  thread_.reset();
  LogInfo("CJobManager::Stop - waiting for thread to stop...stopped!");
  thread_id_ = kNoThread;
  return true;
}

void CJobManager::WaitForCompletion() {
  const Trace trace("CJobManager::WaitForCompletion()");
  if (thread_) thread_->Join();
}

bool CJobManager::IsRunning() const {
  // thread_ stays filled after a chain has ended by itself, so having a thread object is not
  // enough to count as running.
  const bool is_running = thread_ && !sys::WaitFor(*thread_, 1);
  LogInfo("CJobManager::IsRunning - %s [0x%X]", is_running ? "TRUE" : "FALSE", this);
  return is_running;
}

bool CJobManager::IsStopEventSignalled() const {
  return parameters_ && parameters_->IsStopEventSignalled();
}

void CJobManager::ExecuteJobs() {
  // Set by the new thread, so right after Start GetThreadID may still give the earlier value, such
  // as 0 for a new manager.
  thread_id_ = gettid();
  const Trace trace("CJobManager::ExecuteJobs [0x%X]", this);
  RunChain();
  // The refresh has to come before Initialize(false), which shuts down the object that performs
  // it.
  const bool is_refreshed = SUCCEEDED(parameters_->TriggerGlobalRefresh());
  LogInfo("CJobManager::ExecuteJobs() - refresh global context...%s", is_refreshed ? "success" : "failed!");
  parameters_->Initialize(false);
  LogInfo("CJobManager::ExecuteJobs() - parameters uninitialized");
}

// The stop event is checked between jobs only; a job under way has to watch it itself. If the
// second of three jobs returns false, the third is not run.
void CJobManager::RunChain() {
  for (CAbstractJob* job = first_job_.get(); job; job = job->GetNext()) {
    if (IsStopEventSignalled()) {
      return LogInfo("CJobManager::ExecuteJobs [0x%X] - stop event signalled while executing job chain!", this);
    }
    LogInfo("CJobManager::ExecuteJobs [0x%X] - executing job [%s]", this, job->GetName());
    if (!job->Execute(parameters_.get())) {
      return LogWarning(
          "CJobManager::ExecuteJobs [0x%X] - Error! Job [%s] failed to execute properly! Chain execution interrupted.",
          this, job->GetName());
    }
    LogInfo("CJobManager::ExecuteJobs [0x%X] - execution successful, retrieving next job in chain...", this);
  }
  LogInfo("CJobManager::ExecuteJobs [0x%X] - no more jobs in chain!", this);
}

}  // namespace jobs
