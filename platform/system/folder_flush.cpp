/*
 * Flushes a folder to disk, with one SharedFlush for each folder path, so that threads that ask
 * for the same folder meet in the same object while the map's lock is free.
 */
#include "platform/system/folder_flush.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "platform/system/error.h"
#include "platform/system/shared_flush.h"

namespace sys {
namespace {

DWORD FlushNow(const std::string& folder) {
  const int descriptor = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  // The error is recorded before close, which may change errno.
  const bool is_done = (descriptor >= 0 && fsync(descriptor) == 0) || FailWithErrno(folder);
  if (descriptor >= 0) close(descriptor);
  return is_done ? ERROR_SUCCESS : LastError();
}

class Flushes {
 public:
  DWORD Join(const std::string& folder) {
    std::unique_lock hold(lock_);
    std::shared_ptr<SharedFlush>& known = flushes_[folder];
    if (!known) known = std::make_shared<SharedFlush>();
    // This copy keeps the object alive once the lock is released, when the reference into the map
    // must no longer be used.
    const std::shared_ptr<SharedFlush> flush = known;
    hold.unlock();
    const DWORD error = flush->Join([&] { return FlushNow(folder); });
    hold.lock();
    // Two owners are the map and this thread. `flush` is destroyed before `hold` unlocks, so the
    // last thread to leave sees 2.
    if (flush.use_count() == 2) flushes_.erase(folder);  // nobody else has it
    return error;
  }

 private:
  std::mutex lock_;
  std::map<std::string, std::shared_ptr<SharedFlush>> flushes_;  // of the folders that somebody waits for
};

// Never destroyed. A forked process must not wait for its parent's threads, and begins anew.
Flushes& TheFlushes() {
  // The child's copy of the old lock may be held by a thread that does not exist there, so the
  // child gets a fresh element at the back.
  static std::list<Flushes>& all = *[] {
    static auto* const made = new std::list<Flushes>(1);
    pthread_atfork(nullptr, nullptr, [] { made->emplace_back(); });
    return made;
  }();
  return all.back();
}

}  // namespace

bool FlushFolder(const std::string& folder) {
  const DWORD error = TheFlushes().Join(folder);
  if (error != ERROR_SUCCESS) SetLastError(error);
  return error == ERROR_SUCCESS;
}

}  // namespace sys
