// One lock file a name. The kernel frees it when its process dies; threads of one process share the open file and
// exclude each other by an ordinary mutex.
#include "platform/system/named_mutex.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/run_file.h"

namespace sys {
namespace {

using SteadyClock = std::chrono::steady_clock;
using std::chrono::microseconds;

// A wait with a time-out looks at the lock again after such a pause, which doubles each time.
constexpr microseconds kFirstPause{20};
constexpr microseconds kLongestPause{2000};

// Reading is all that a lock needs, so services of one group share the file whatever their umask.
int OpenLockFile(const std::string& path) {
  return open(path.c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, kGroupFile);
}

bool LockFile(int file, int operation) {
  int result;
  do {
    result = flock(file, operation);
  } while (result != 0 && errno == EINTR);
  return result == 0;
}

// An address that no other living thread has.
const void* ThisThread() {
  static thread_local const char mark = 0;
  return &mark;
}

}  // namespace

// The lock as all handles of its name in this process share it.
struct NamedMutex::State : std::enable_shared_from_this<State> {
  State(std::string lock_path, int lock_file) : path(std::move(lock_path)), file(lock_file) {}
  ~State();

  bool Lock(DWORD milliseconds);
  bool LockWithin(std::chrono::milliseconds time);
  void Free();

  const std::string path;  // empty for a lock without a name
  int file;
  std::mutex threads;  // held by the owner
  std::atomic<const void*> owner = nullptr;
  DWORD depth = 0;  // the owner's
};

namespace {

using Lock = NamedMutex::State;

// The named locks that this process has open.
class OpenLocks {
 public:
  static OpenLocks& Get();
  std::shared_ptr<Lock> Open(const std::string& path);
  void Close(const Lock& lock);

 private:
  void LeaveToParent();

  std::mutex guard_;
  std::map<std::string, std::weak_ptr<Lock>> locks_;
};

OpenLocks& OpenLocks::Get() {
  static OpenLocks* const open_locks = [] {
    static OpenLocks* const made = new OpenLocks;  // locks are used until the very end of the process
    pthread_atfork([] { made->guard_.lock(); }, [] { made->guard_.unlock(); },
                   [] {
                     made->LeaveToParent();
                     made->guard_.unlock();
                   });
    return made;
  }();
  return *open_locks;
}

std::shared_ptr<Lock> OpenLocks::Open(const std::string& path) {
  const std::lock_guard hold(guard_);
  std::weak_ptr<Lock>& entry = locks_[path];
  std::shared_ptr<Lock> lock = entry.lock();
  if (lock) return lock;
  const int file = OpenLockFile(path);
  if (file < 0) {
    SetLastError(ErrorOfErrno(errno, path));
    locks_.erase(path);
    return nullptr;
  }
  lock = std::make_shared<Lock>(path, file);
  entry = lock;
  return lock;
}

void OpenLocks::Close(const Lock& lock) {
  const std::lock_guard hold(guard_);
  LockFile(lock.file, LOCK_UN);  // a child process that is just being started may still hold a copy of the file
  close(lock.file);
  const auto entry = locks_.find(lock.path);
  if (entry != locks_.end() && entry->second.expired()) locks_.erase(entry);
}

// A forked process owns nothing. It shares its parent's open files, and with them the parent's locks, until it opens
// them anew.
void OpenLocks::LeaveToParent() {
  for (const auto& [path, entry] : locks_) {
    const std::shared_ptr<Lock> lock = entry.lock();
    if (!lock) continue;
    close(lock->file);
    lock->file = OpenLockFile(path);
    lock->owner = nullptr;
    new (&lock->threads) std::mutex;
  }
}

// The locks that a thread owns: its end frees them.
struct OwnedLocks {
  std::vector<std::weak_ptr<Lock>> locks;

  ~OwnedLocks();
  void Add(Lock& lock) { locks.push_back(lock.weak_from_this()); }
  void Remove(const Lock& lock) {
    std::erase_if(locks, [&](const std::weak_ptr<Lock>& owned) { return owned.lock().get() == &lock; });
  }
};

// Objects that outlive the thread's own, such as the program's static ones, still use locks.
thread_local bool thread_has_ended = false;
thread_local OwnedLocks owned_locks;

OwnedLocks::~OwnedLocks() {
  thread_has_ended = true;
  for (const std::weak_ptr<Lock>& owned : locks) {
    const std::shared_ptr<Lock> lock = owned.lock();
    if (lock && lock->owner == ThisThread()) lock->Free();
  }
}

}  // namespace

NamedMutex::State::~State() {
  if (owner == ThisThread()) threads.unlock();
  if (!path.empty()) OpenLocks::Get().Close(*this);
}

bool NamedMutex::State::Lock(DWORD milliseconds) {
  if (owner == ThisThread()) {
    ++depth;
    return true;
  }
  if (milliseconds != kInfinite) {
    if (!LockWithin(std::chrono::milliseconds(milliseconds))) return false;
  } else {
    threads.lock();
    if (!path.empty() && !LockFile(file, LOCK_EX)) {
      SetLastError(ErrorOfErrno(errno));
      threads.unlock();
      return false;
    }
  }
  owner = ThisThread();
  depth = 1;
  if (!thread_has_ended) owned_locks.Add(*this);
  return true;
}

bool NamedMutex::State::LockWithin(std::chrono::milliseconds time) {
  const SteadyClock::time_point start = SteadyClock::now();
  for (microseconds pause = kFirstPause;; pause = std::min(pause * 2, kLongestPause)) {
    if (threads.try_lock()) {
      if (path.empty() || LockFile(file, LOCK_EX | LOCK_NB)) return true;
      threads.unlock();
    }
    const auto left = time - (SteadyClock::now() - start);
    if (left <= left.zero()) {
      SetLastError(ERROR_TIMEOUT);
      return false;
    }
    std::this_thread::sleep_for(std::min<SteadyClock::duration>(left, pause));
  }
}

void NamedMutex::State::Free() {
  owner = nullptr;
  if (!path.empty()) LockFile(file, LOCK_UN);
  threads.unlock();
}

NamedMutex::NamedMutex(std::u16string_view name, bool initially_owned) {
  name = WithoutGlobal(name);
  state_ = name.empty() ? std::make_shared<State>(std::string(), -1) : OpenLocks::Get().Open(RunFilePath("lock", name));
  if (initially_owned) Lock(0);
}

NamedMutex::~NamedMutex() = default;

bool NamedMutex::Lock(DWORD milliseconds) {
  if (state_) return state_->Lock(milliseconds);
  SetLastError(ERROR_INVALID_HANDLE);
  return false;
}

bool NamedMutex::Unlock() {
  if (!state_ || state_->owner != ThisThread()) return false;
  if (--state_->depth != 0) return true;
  if (!thread_has_ended) owned_locks.Remove(*state_);
  state_->Free();
  return true;
}

}  // namespace sys
