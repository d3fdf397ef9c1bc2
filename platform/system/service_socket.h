// How a running service is spoken to: a request and its answer through a socket in run/.
#pragma once

#include <unistd.h>

#include <string_view>
#include <utility>

#include "platform/system/error.h"
#include "platform/system/service.h"

namespace sys {

class Socket {
 public:
  explicit Socket(int descriptor = -1) : descriptor_(descriptor) {}
  Socket(Socket&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  Socket& operator=(Socket&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }
  ~Socket() {
    if (descriptor_ >= 0) close(descriptor_);
  }
  int descriptor() const { return descriptor_; }
  bool is_open() const { return descriptor_ >= 0; }

 private:
  int descriptor_;
};

// A request is one number: a control, or this for the status alone.
constexpr DWORD kAskStatus = 0;

struct ServiceAnswer {
  DWORD error = ERROR_SUCCESS;
  ServiceStatus status;
};

// The error is 1062 when the service doesn't run.
ServiceAnswer AskService(std::u16string_view name, DWORD request);

// The socket that a service listens on. The file is left for RemoveServiceSocket.
Socket ListenAsService(std::u16string_view name);
void RemoveServiceSocket(std::u16string_view name);

}  // namespace sys
