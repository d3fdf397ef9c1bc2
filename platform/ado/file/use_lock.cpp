/*
 * Keeps users of a database and whoever wants to move it apart by an flock on a separate file,
 * shared for the former and exclusive for the latter. Neither attempt waits.
 */
#include "platform/ado/file/use_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>

#include "platform/ado/ado.h"
#include "platform/system/file.h"
#include "platform/system/run_file.h"
#include "platform/text/convert.h"

namespace ado {

UseLock::UseLock(const std::string& database) {
  std::error_code error;
  // Different spellings of one path must lead to the same lock. The weak form also accepts a file
  // that does not exist yet.
  const std::string path = std::filesystem::weakly_canonical(database, error);
  const std::string lock = sys::RunFilePath("use", text::FromUtf8(error ? database : path));
  descriptor_ = open(lock.c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, sys::kGroupFile);
}

UseLock::~UseLock() {
  if (descriptor_ < 0) return;
  flock(descriptor_, LOCK_UN);  // a child process that is just being started may still hold a copy of the file
  close(descriptor_);
}

bool UseLock::TryShared() {
  return descriptor_ < 0 || flock(descriptor_, LOCK_SH | LOCK_NB) == 0;
}

bool UseLock::TryExclusive() {
  // Without a descriptor nobody can tell whether the file is in use, so exclusive use is refused.
  return descriptor_ >= 0 && flock(descriptor_, LOCK_EX | LOCK_NB) == 0;
}

std::shared_ptr<void> TryExclusiveUse(const std::string& path) {
  const auto lock = std::make_shared<UseLock>(path);
  return lock->TryExclusive() ? lock : nullptr;
}

}  // namespace ado
