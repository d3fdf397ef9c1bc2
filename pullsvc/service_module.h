// The running service: a round at its start, one in every period, and one for each request, until it is stopped.
#pragma once

#include <memory>

#include "platform/system/service.h"
#include "pullsvc/download_manager.h"

namespace pullsvc {

class CServiceModule {
 public:
  explicit CServiceModule(const CScheme& scheme) : service_(scheme), manager_(service_) {}

  // Returns the exit code when the service has ended.
  int Start();

 private:
  void Handler(DWORD control);
  void Prepare();
  void Run();
  void TimerProc();
  void ClearRequest(const char16_t* name) const;
  bool TakeRequest(const char16_t* name, const char* function) const;
  void Report(DWORD state);
  void WriteEvent(const char16_t* id) const;

  ServiceContext service_;
  CDownloadManager manager_;
  sys::Event has_host_{true};  // a signal can call the handler while the host is still being made
  std::unique_ptr<sys::ServiceHost> host_;
};

}  // namespace pullsvc
