// The job library keeps several servers in step, by three chains of jobs. A slave uploads its lists and its token file
// to the master, the master merges those of all slaves and publishes the result, and a slave downloads that and takes
// it in. Servers meet through files alone. See docs/servers.md.
#pragma once

#include "jobs/jobslib/job_manager.h"
#include "jobs/jobslib/svc_parameters.h"

namespace jobs {

// The library's log is open while this exists. There is one at a time, and it outlives all other objects.
class PLATFORM_API LibraryLog {
 public:
  LibraryLog();
  ~LibraryLog();
  LibraryLog(const LibraryLog&) = delete;
  LibraryLog& operator=(const LibraryLog&) = delete;
};

// The caller sees to it that only one of the chains runs at a time.
PLATFORM_API CJobManager* UploadJobMgrFactory();
PLATFORM_API CJobManager* DownloadJobMgrFactory();
PLATFORM_API CJobManager* MergeJobMgrFactory();
// Null: a transfer ends with its process, so none is ever left to take up.
PLATFORM_API CJobManager* SuspendedJobMgrFactory();
PLATFORM_API CSvcParameters* SvcParametersFactory();

// Both take null.
PLATFORM_API void JobManagerDestruction(CJobManager* manager);
PLATFORM_API void SvcParametersDestruction(CSvcParameters* parameters);

}  // namespace jobs
