// Runs one chain of jobs on a thread of its own. It is used by one thread at a time.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "platform/system/threads.h"

namespace jobs {

class CAbstractJob;
class CJobParameters;

class PLATFORM_API CJobManager {
 public:
  static constexpr DWORD kStillActive = 259;
  static constexpr DWORD kNoThread = 0xFFFFFFFF;

  CJobManager();
  ~CJobManager();  // stops the chain

  // These three are not for a chain that runs.
  void Add(std::unique_ptr<CAbstractJob> job);
  bool SetParameters(std::unique_ptr<CJobParameters> parameters);
  void ResetJobChain();

  // Reads the settings anew, and runs the jobs until one fails. Every run ends with the global refresh. False while a
  // run is under way.
  bool Start();
  // Returns when the thread has ended. Jobs that may take long watch the stop event; no further one begins.
  bool Stop();
  void WaitForCompletion();

  bool IsRunning() const;
  bool IsStopEventSignalled() const;
  DWORD GetThreadID() const { return thread_id_; }
  DWORD GetExitCode() const { return IsRunning() ? kStillActive : 0; }  // whatever the jobs returned

 private:
  void ExecuteJobs();
  void RunChain();

  std::unique_ptr<CAbstractJob> first_job_;
  std::unique_ptr<CJobParameters> parameters_;
  std::atomic<DWORD> thread_id_ = 0;
  mutable std::optional<sys::Thread> thread_;
};

}  // namespace jobs
