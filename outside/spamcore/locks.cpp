/*
 * Takes and gives back named mutexes that other processes can wait for as well. The work is done
 * in TakeLock, which throws, and the filter's methods turn its failures into result codes and a
 * last error. A caller waits about ten seconds at most.
 */
#include "outside/spamcore/locks.h"

#include "outside/spamcore/failure.h"
#include "outside/spamcore/token_file.h"
#include "platform/system/clock.h"

namespace Spamcore {
namespace {

constexpr DWORD kPatienceMilliseconds = 10'000;
constexpr DWORD kAttemptMilliseconds = 50;  // between two looks at the clock

bool WaitFor(sys::NamedMutex& mutex) {
  const DWORD start = sys::TickCount();
  while (!mutex.Lock(kAttemptMilliseconds)) {
    // The unsigned difference stays right when the tick count wraps: from 0xFFFFFFF0 to 0x10 it is
    // 32.
    if (sys::TickCount() - start >= kPatienceMilliseconds) return false;
  }
  return true;
}

}  // namespace

LockHandle TakeLock(const std::string& name) {
  if (name.empty()) throw Failure{HRESULT_FROM_WIN32(ERROR_INVALID_PARAMETER), name, "is no name for a lock"};
  // A slash or dot makes the name a path, which is resolved first so that the lock goes by the
  // file and not by the spelling. Other names are used as they are.
  const bool is_path = name.find_first_of("/.") != name.npos;
  auto mutex = std::make_unique<sys::NamedMutex>(u"spamcore " + text::FromUtf8(is_path ? RealPath(name) : name));
  if (!mutex->is_valid() || !WaitFor(*mutex)) throw SystemFailure(name, "cannot be locked");
  return LockHandle(mutex.release());
}

HRESULT CSpamFilter::_lock(std::u16string_view name, LockHandle* handle) {
  if (!handle) return E_POINTER;
  // What the handle held before is given up first, even if the new lock is then not to be had.
  handle->reset();
  const HRESULT result = Guard("_lock", [&] {
    *handle = TakeLock(text::ToUtf8(name));
    return S_OK;
  });
  // The low half of such a result is the system's error code: 0x80070057 gives 87.
  if (FAILED(result)) sys::SetLastError(DWORD(result) & 0xFFFF);  // the log has had its own since
  return result;
}

HRESULT CSpamFilter::_lock(std::string_view name, LockHandle* handle) {
  return _lock(text::FromAnsi(name), handle);
}

HRESULT CSpamFilter::_unlock(LockHandle* handle) {
  if (!handle || !*handle || !(*handle)->Unlock()) return HRESULT_FROM_WIN32(ERROR_INVALID_HANDLE);
  // Reached only after a successful unlock. When that fails, the handle keeps its mutex.
  delete handle->release();
  return S_OK;
}

}  // namespace Spamcore
