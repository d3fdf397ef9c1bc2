#include "platform/system/folder_flush.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/system/error.h"

namespace sys {
namespace {

DWORD FlushNow(const std::string& folder) {
  const int descriptor = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  const bool is_done = (descriptor >= 0 && fsync(descriptor) == 0) || FailWithErrno(folder);
  if (descriptor >= 0) close(descriptor);
  return is_done ? ERROR_SUCCESS : LastError();
}

class Flushes {
 public:
  DWORD Join(const std::string& folder);

 private:
  struct Flush {
    bool has_begun = false;
    std::optional<DWORD> error;  // once it has ended
    std::condition_variable ended;
  };

  std::mutex lock_;
  std::map<std::string, std::shared_ptr<Flush>> latest_;  // of each folder, until it has ended
};

// A flush that has begun may have missed the caller's change. The first who finds one does the next, for all who come
// until that begins.
DWORD Flushes::Join(const std::string& folder) {
  std::unique_lock hold(lock_);
  const std::shared_ptr<Flush> found = latest_[folder];
  const bool leads = !found || found->has_begun;
  const std::shared_ptr<Flush> own = leads ? latest_[folder] = std::make_shared<Flush>() : found;
  if (found) found->ended.wait(hold, [&] { return found->error.has_value(); });
  if (!leads) return *own->error;

  own->has_begun = true;
  hold.unlock();
  const DWORD error = FlushNow(folder);
  hold.lock();
  own->error = error;
  own->ended.notify_all();
  if (latest_[folder] == own) latest_.erase(folder);
  return error;
}

// Never destroyed. A forked process must not wait for its parent's threads, and begins anew.
Flushes& TheFlushes() {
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
