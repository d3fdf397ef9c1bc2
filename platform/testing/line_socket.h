// A connection on which both sides talk in lines that end in CR LF.
#pragma once

#include <sys/socket.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <string_view>

#include "platform/system/wait.h"

namespace testing_support {

class LineSocket : public sys::Waitable {
 public:
  explicit LineSocket(int descriptor) : descriptor_(descriptor) {}
  ~LineSocket() override { close(descriptor_); }
  LineSocket(const LineSocket&) = delete;
  LineSocket& operator=(const LineSocket&) = delete;

  int descriptor() const override { return descriptor_; }
  bool Take() override { return true; }

  // Nothing when the other side has gone, or `end` is signalled first.
  std::optional<std::string> ReadLine(sys::Waitable* end = nullptr) {
    size_t size;
    while ((size = input_.find("\r\n")) == input_.npos) {
      if (end && sys::WaitForAny({end, this}) == 0) return std::nullopt;
      if (!Receive()) return std::nullopt;
    }
    std::string line = input_.substr(0, size);
    input_.erase(0, size + 2);
    return line;
  }

  // Fewer bytes when the other side has gone.
  std::string Read(size_t size) {
    while (input_.size() < size && Receive()) {
    }
    std::string bytes = input_.substr(0, size);
    input_.erase(0, size);
    return bytes;
  }

  bool Write(std::string_view bytes) {
    while (!bytes.empty()) {
      const ssize_t count = Send(bytes);
      if (count <= 0) return false;
      bytes.remove_prefix(count);
    }
    return true;
  }

 protected:
  virtual ssize_t Receive(void* piece, size_t size) { return recv(descriptor_, piece, size, 0); }
  virtual ssize_t Send(std::string_view bytes) { return send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

 private:
  bool Receive() {
    char piece[16 * 1024];
    const ssize_t count = Receive(piece, sizeof piece);
    if (count > 0) input_.append(piece, count);
    return count > 0;
  }

  const int descriptor_;
  std::string input_;
};

}  // namespace testing_support
