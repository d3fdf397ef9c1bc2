#include "jobs/jobslib/notify_callback.h"

#include "jobs/jobslib/log.h"

namespace jobs {

HRESULT CJobNotifyCallback::JobTransferred(IBackgroundCopyJob* job) {
  LogInfo("CJobNotifyCallback::JobTransferred() - IBackgroundCopyJob [0x%X]", job);
  news_.Set();
  return S_OK;
}

HRESULT CJobNotifyCallback::JobError(IBackgroundCopyJob* job, IBackgroundCopyError* error) {
  std::u16string name, description;
  if (SUCCEEDED(job->GetDisplayName(&name)) && SUCCEEDED(error->GetErrorDescription(kEnglish, &description))) {
    LogError("CJobNotifyCallback::JobError - Error on job [%S]:[%S]", name, description);
  }
  news_.Set();
  return S_OK;
}

}  // namespace jobs
