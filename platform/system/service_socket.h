// How a running service is spoken to: a request and its answer through a socket in run/.
#pragma once

#include <string_view>

#include "platform/system/error.h"
#include "platform/system/local_socket.h"
#include "platform/system/service.h"

namespace sys {

// A request is one number: a control, or this for the status alone.
constexpr DWORD kAskStatus = 0;

struct ServiceAnswer {
  DWORD error = ERROR_SUCCESS;
  ServiceStatus status;
};

// The error is 1062 when the service doesn't run.
ServiceAnswer AskService(std::u16string_view name, DWORD request);

// For those who ask when the service has stopped.
void KeepExitCode(std::u16string_view name, DWORD exit_code);

// The file is there from a service's start until it is asked to stop, or has ended well.
std::string DutyFilePath(std::u16string_view name);

// The file is there from the beginning of a ServiceBreak until the service starts.
std::string BreakFilePath(std::u16string_view name);

// The socket that a service listens on. The file is left for RemoveServiceSocket.
Socket ListenAsService(std::u16string_view name);
void RemoveServiceSocket(std::u16string_view name);

}  // namespace sys
