/*
 * Raises a counter in the registry by one: the folder leads to the product's key, and a named
 * mutex spans the read and the write, so that two processes cannot both write the same next
 * number.
 */
#include "outside/relayproxy/relayproxy.h"

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

using namespace relayproxy;

constexpr DWORD kLockMilliseconds = 10'000;

void CTriggerRefresh::init(std::u16string_view product_folder) {
  product_folder_ = text::ToUtf8(product_folder);
}

HRESULT CTriggerRefresh::triggerGlobalRefresh() const {
  const std::string folder = product_folder_.empty() ? sys::InstallationFolder() : product_folder_;
  const std::u16string product_key = sys::ProductKey(folder);
  if (product_key.empty()) return HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
  sys::RegKey key;
  const DWORD error = key.Open(sys::RegRoot::kLocalMachine, product_key + kRefreshKey);
  if (error != ERROR_SUCCESS) return HRESULT_FROM_WIN32(error);

  sys::NamedMutex counter_lock(u"refresh counter");
  if (!counter_lock.Lock(kLockMilliseconds)) return HRESULT_FROM_WIN32(sys::LastError());
  // Takes over the lock that Lock has already gained, so that it is released on return.
  const std::lock_guard hold(counter_lock, std::adopt_lock);
  // A missing counter counts as 0, so the first raise writes 1.
  return HRESULT_FROM_WIN32(key.SetNumber(kRefreshCounter, key.Number(kRefreshCounter).value_or(0) + 1));
}
