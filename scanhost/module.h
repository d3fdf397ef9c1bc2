// The scan host as a process: it offers the two classes until its last client has gone or, as a service, until it is
// stopped. Then it takes no new scans and gives those that run thirty seconds.
#pragma once

#include <memory>

#include "platform/system/guid.h"
#include "platform/system/service.h"
#include "platform/text/types.h"

class CScanHostModule {
 public:
  // With a place it serves only those who name that (com::CreateInServer), and is no service.
  explicit CScanHostModule(const GUID& place = {}) : place_(place) {}

  // To be called once. The result is an error number, 0 for success.
  DWORD Start();

 private:
  DWORD ServiceMain();
  DWORD Run();
  void Report(DWORD state);
  void LogEvent(const char* text) const;

  const GUID place_;
  bool run_as_service_ = false;
  std::unique_ptr<sys::ServiceHost> service_;
  sys::ServiceStatus status_;
};
