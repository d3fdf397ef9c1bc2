// The end of a process whose threads are still at work, past all that waits for them or would miss their joining, such
// as the sanitizers.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

namespace sys {

[[noreturn]] inline void BreakOff(int status) {
  syscall(SYS_exit_group, status);
  _exit(status);
}

}  // namespace sys
