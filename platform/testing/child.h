// A process that a test starts beside itself. What runs in it is a function of the test.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "platform/system/break_off.h"

namespace testing_support {

// Killed at the end of its scope if it still runs. Start it before the test has threads.
class Child {
 public:
  explicit Child(const std::function<bool()>& run) : id_(fork()) {
    if (id_ == 0) sys::BreakOff(run() ? 0 : 1);  // the pool's threads may be there still
  }
  ~Child() { Kill(); }
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  void Kill() {
    if (id_ > 0) kill(id_, SIGKILL);
    Succeeds();
  }
  // Waits for its end; true when its function returned true.
  bool Succeeds() {
    int status = -1;
    if (id_ > 0) waitpid(id_, &status, 0);
    id_ = -1;
    return status == 0;
  }

 private:
  pid_t id_;
};

}  // namespace testing_support
