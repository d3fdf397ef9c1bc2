// Hears of the end of a transfer, on the transfer's thread: it logs, and wakes the job that follows the transfer.
#pragma once

#include "platform/net/background_transfer.h"
#include "platform/system/wait.h"

namespace jobs {

class CJobNotifyCallback final : public com::Object<IBackgroundCopyCallback> {
 public:
  HRESULT JobTransferred(IBackgroundCopyJob* job) override;
  HRESULT JobError(IBackgroundCopyJob* job, IBackgroundCopyError* error) override;
  HRESULT JobModification(IBackgroundCopyJob*, DWORD) override { return S_OK; }  // no job asks for it

  sys::Event& news() { return news_; }

 private:
  sys::Event news_{false};
};

constexpr DWORD kEnglish = 1033;

}  // namespace jobs
