// Sockets through which the installation's processes speak to each other. Whoever may enter the folder of a socket's
// file may use it.
#pragma once

#include <unistd.h>

#include <string>
#include <utility>

#include "platform/text/types.h"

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

PLATFORM_API Socket NewLocalSocket(int type);  // SOCK_STREAM or SOCK_SEQPACKET

// The path may have any length. False, with errno, when they fail.
PLATFORM_API bool ConnectTo(const Socket& socket, const std::string& path);
PLATFORM_API bool ListenAt(const Socket& socket, const std::string& path);  // in place of a killed process's file

}  // namespace sys
