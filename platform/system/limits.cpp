#include "platform/system/limits.h"

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

namespace sys {
namespace {

constexpr ULONGLONG kNone = ~0ull;

ULONGLONG NumberIn(const std::string& path) {
  ULONGLONG number = 0;
  return std::ifstream(path) >> number ? number : kNone;  // there may be no such file, or "max" in it
}

// The least of the control groups in which the process is. A line such as 8:pids:/system.slice/quillon.service names
// one; where all kinds of limits share their groups, the middle is empty.
ULONGLONG GroupLimit(const std::string& name) {
  ULONGLONG least = kNone;
  std::ifstream groups("/proc/self/cgroup");
  for (std::string number, kinds, group; std::getline(groups, number, ':');) {
    std::getline(groups, kinds, ':');
    std::getline(groups, group);
    for (; !group.empty(); group.resize(group.rfind('/'))) {
      least = std::min(least, NumberIn("/sys/fs/cgroup/" + kinds + group + "/" + name));
    }
    least = std::min(least, NumberIn("/sys/fs/cgroup/" + kinds + "/" + name));
  }
  return least;
}

ULONGLONG OwnLimit(decltype(RLIMIT_NPROC) resource) {
  rlimit limit = {};
  getrlimit(resource, &limit);
  return limit.rlim_cur;
}

}  // namespace

ULONGLONG MostThreads() {
  return std::min({NumberIn("/proc/sys/kernel/threads-max"), OwnLimit(RLIMIT_NPROC), GroupLimit("pids.max")});
}

ULONGLONG MostMemory() {
  const ULONGLONG machine = ULONGLONG(sysconf(_SC_PHYS_PAGES)) * ULONGLONG(sysconf(_SC_PAGESIZE));
  return std::min({machine, GroupLimit("memory.max"), GroupLimit("memory.limit_in_bytes")});
}

ULONGLONG MostFiles() {
  return OwnLimit(RLIMIT_NOFILE);
}

}  // namespace sys
