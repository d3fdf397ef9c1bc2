/*
 * Carries a block list from its file to the thread of the messages in two steps. A load, queued by
 * QueueLoad() or started by the timer, reads the file without holding `swap_lock_` and publishes
 * the result as `pending_`. TakeStore() then makes it `current_` when the next mail asks. A load
 * that fails leaves both as they are, so mails go on with the list they had.
 */
#include "modules/phishcheck/blocklist_loader.h"

#include "common/blocklist/file_lock.h"
#include "common/util/shared_handle.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace phishcheck {
namespace {

constexpr DWORD kLookPeriod = 1000;  // milliseconds

// One load at a time, in all processes.
CSharedHandle<sys::NamedMutex> OpenAsyncLoadLock() {
  return std::make_shared<sys::NamedMutex>(u"QL_BLOCKLIST_ASYNC_LOCK_MUTEX");
}

const void* AddressOf(const CStoreRef& store) {
  return store.get();
}

}  // namespace

BlocklistLoader::BlocklistLoader(const framework::CModuleContext& context) : context_(context) {
  timers_.Add([this] { LookForNewFile(); }, kLookPeriod, kLookPeriod);
}

// The first mail behind a new list is to meet it.
void BlocklistLoader::LookForNewFile() {
  FileState file;
  {
    const std::lock_guard hold(swap_lock_);
    file = {path_, sys::LastWriteTime(path_)};
    // A file that could not be read is not tried again each second, but only once its path or time
    // has changed. A load that gave way to another one leaves no such mark, so the next look
    // repeats it.
    if (!file.written || file == loaded_file_ || file == illegible_file_) return;
  }
  LoaderThreadProc(file.path);
}

void BlocklistLoader::QueueLoad(const std::string& path) {
  {
    const std::lock_guard hold(swap_lock_);
    path_ = path;
  }
  if (loads_.Queue([this, path] { LoaderThreadProc(path); })) return;
  // Now the caller does the work and has to wait for it. An exception reaches the caller too, as
  // LoaderThreadProc() is not in between.
  LogWarning(context_, u"Failed to queue loading thred ... executing directly");
  LoadBlocklistData(path);
}

void BlocklistLoader::LoaderThreadProc(const std::string& path) {
  // Runs on the threads of the queue and the timer, where nobody could catch an exception, so it
  // ends here as a log entry.
  const HRESULT result = com::Guard([&] {
    LoadBlocklistData(path);
    return S_OK;
  });
  if (FAILED(result)) LogError(context_, u"Failed to load anti-phish data (0x%X)", result);
}

void BlocklistLoader::LoadBlocklistData(const std::string& path) {
  LogInfo(context_, u"Preparing to load Antiphishing data ...");
  // The time is taken before the file is read. If the file changes meanwhile, the recorded time is
  // already outdated, and the next look loads it again; taken afterwards, it would hide the
  // change.
  const FileState file = {path, sys::LastWriteTime(path)};
  if (IsUpToDate(file)) return LogInfo(context_, u"Anti-Phishing data is up-to-date");

  const CSharedHandle<sys::NamedMutex> load_lock = OpenAsyncLoadLock();
  // Does not wait: whoever holds the mutex may be in another process, and the timer will look
  // again.
  if (!load_lock->Lock(0)) {
    return LogInfo(context_, u"Another thread is already loading the data, exiting gracefully (%d)", sys::LastError());
  }
  // The mutex is already held, so the guard only takes over its release, on each way out.
  const std::lock_guard hold(*load_lock, std::adopt_lock);
  LogInfo(context_, u"Obtaining lock on blocklist datastore ...");
  orvelBerkelyDB::libORVELBDBds file_lock;
  if (FAILED(file_lock._lock(path, is_ending_))) return;
  if (CStoreRef store = ReadFile(path)) return Publish(std::move(store), file);
  const std::lock_guard swap(swap_lock_);
  illegible_file_ = file;
}

bool BlocklistLoader::IsUpToDate(const FileState& file) {
  const std::lock_guard hold(swap_lock_);
  // An empty list never counts as up to date, so a queued load reads the file again even if it has
  // not changed.
  return pending_ && pending_->size() > 0 && loaded_file_ == file;
}

// Empty when it fails. An installation has no file until its first update, so that is no error.
CStoreRef BlocklistLoader::ReadFile(const std::string& path) const {
  LogInfo(context_, u"Loading anti-phish data from %s", text::FromUtf8(path));
  auto store = std::make_shared<orvelBerkelyDB::orvelBDB>();
  if (!store->Load(path, is_ending_)) return nullptr;
  LogInfo(context_, u"Blocklist file loaded; releasing lock");
  return store;
}

void BlocklistLoader::Publish(CStoreRef store, const FileState& file) {
  const std::lock_guard hold(swap_lock_);
  // The swap leaves the former list in the parameter, which outlives `hold`. If no mail has taken
  // that list over, it is thus freed after the lock is released.
  pending_.swap(store);
  loaded_file_ = file;
  LogInfo(context_, u"Loader, Current blocklist ptr [0x%X]", AddressOf(current_));
  LogInfo(context_, u"Loader, New blocklist ptr [0x%X]", AddressOf(pending_));
}

// The caller reads through the reference without the lock. That works because only this method
// changes `current_`, and only the thread of the messages calls it: the list stays in place until
// that thread's next call.
const CStoreRef& BlocklistLoader::TakeStore() {
  const std::lock_guard hold(swap_lock_);
  if (current_ == pending_) return current_;
  LogInfo(context_, u"DB Swap required ... ");
  LogInfo(context_, u"ProcessMessage, Current blocklist ptr [0x%X]", AddressOf(current_));
  LogInfo(context_, u"ProcessMessage, New blocklist ptr [0x%X]", AddressOf(pending_));
  loads_.Queue([old = std::exchange(current_, pending_)] {});  // to free a million entries takes its time
  LogInfo(context_, u"ProcessMessage, Final blocklist ptr [0x%X]", AddressOf(current_));
  return current_;
}

}  // namespace phishcheck
