/*
 * Lets one process at a time work on a block list, by a named mutex that _lock takes and _unlock
 * gives back. Its name comes from the path, so all sides must spell the path alike, except for
 * case.
 */
#include "common/blocklist/file_lock.h"

#include "platform/system/error.h"
#include "platform/system/trace.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace orvelBerkelyDB {
namespace {

constexpr size_t kLongestName = 510;
constexpr DWORD kStopTime = 50;  // after which a wait notices that it is to end

}  // namespace

std::string MutexNameFromPath(std::string_view path) {
  std::string name = text::ToLowerAscii(path.substr(0, kLongestName));
  // "/a/b" and "/a:b" both become "!a!b" and so share one mutex.
  std::ranges::replace_if(
      name, [](char c) { return std::string_view("/:@\\|").find(c) != std::string_view::npos; }, '!');
  return name;
}

HRESULT libORVELBDBds::_lock(const std::string& path, const std::atomic<bool>& stop) {
  if (!mutex_.emplace(text::FromUtf8(MutexNameFromPath(path))).is_valid()) {
    sys::Trace(
        text::Format("[libORVELBDBds::_lock] Failed to get lock on file MUTEX (%s) (0x%X)", path, sys::LastError()));
    return E_POINTER;
  }
  // The mutex is tried before the flag is read, so a free one is taken even when stop is already
  // set.
  while (!mutex_->Lock(kStopTime)) {
    if (stop) return E_ABORT;
  }
  return S_OK;
}

HRESULT libORVELBDBds::_unlock() {
  if (!mutex_ || !mutex_->Unlock()) return E_FAIL;
  mutex_.reset();
  return S_OK;
}

}  // namespace orvelBerkelyDB
