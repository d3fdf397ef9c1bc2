/*
 * Runs compactions for callers in several threads, on the calling thread or on a worker for which
 * the caller waits. Both ways meet under files_lock_, which lets one compaction at a time work on
 * the files, while state_lock_ guards the log, the current run and the workers and is not held
 * during a compaction. A worker reports its end through events. Calls need a log from `init` and
 * keep a share of it, so `uninit` cannot take it from under them.
 */
#include "jetstore/maint/jet_man.h"

#include "jetstore/maint/compaction.h"

namespace jetmaint {
namespace {

constexpr context::ModuleNames kNames = {u"software\\orvel\\contentsecurity", "jetman.log", u"JETMAN", "jetman"};

}  // namespace

HRESULT CJetMan::init(BSTR) {
  return com::Guard([&] {
    const Log log = std::make_shared<context::CModuleContext>(kNames);
    if (!log->Init()) return E_FAIL;
    const std::lock_guard lock(state_lock_);
    log_ = log;
    return S_OK;
  });
}

HRESULT CJetMan::uninit() {
  // Declared before the lock and so destroyed after the lock is released. A worker takes the same
  // lock at its end, and a join under it would never return.
  std::vector<std::unique_ptr<sys::Thread>> workers;  // joined when they go, without the lock
  const std::lock_guard lock(state_lock_);
  AbandonRun();
  workers.swap(workers_);
  return std::exchange(log_, nullptr) ? S_OK : S_FALSE;
}

CJetMan::Log CJetMan::GetLog() {
  const std::lock_guard lock(state_lock_);
  return log_;
}

HRESULT CJetMan::compact(BSTR provider, BSTR database_path) {
  const Log log = GetLog();
  if (!log) return E_UNEXPECTED;
  return com::Guard([&] { return Compact(log, com::View(provider), com::View(database_path), nullptr); });
}

HRESULT CJetMan::Compact(const Log& log, std::u16string_view provider, std::u16string_view path,
                         std::atomic<bool>* abandoned) {
  const std::lock_guard lock(files_lock_);
  return Compaction(*log, provider, path).Run(abandoned);
}

HRESULT CJetMan::startCompact(BSTR provider, BSTR database_path) {
  const Log log = GetLog();
  if (!log) return E_UNEXPECTED;
  return com::Guard([&] {
    log->Trace(u"CJetMan::startCompact...");
    // The worker gets its own copies of the texts, since it can outlive this call when the run is
    // abandoned.
    const std::shared_ptr<Run> run =
        StartRun(log, std::u16string(com::View(provider)), std::u16string(com::View(database_path)));
    const HRESULT result = run ? WaitForRun(log, *run) : E_FAIL;
    if (FAILED(result)) {
      log->Error(u"CJetMan::startCompact...FAILED[0x%X]", result);
    } else {
      log->Trace(u"CJetMan::startCompact...ok");
    }
    return result;
  });
}

// Null when one is running or no thread can be had.
std::shared_ptr<CJetMan::Run> CJetMan::StartRun(const Log& log, const std::u16string& provider,
                                                const std::u16string& path) {
  const std::lock_guard lock(state_lock_);
  if (run_) return nullptr;
  std::erase_if(workers_, [](const auto& worker) { return sys::WaitFor(*worker, 0); });
  try {
    const auto run = std::make_shared<Run>();
    workers_.push_back(std::make_unique<sys::Thread>([=, this] { Work(log, *run, provider, path); }));
    // The lock is still held, so even a worker that ends at once finds run_ set before it compares
    // and clears it.
    return run_ = run;
  } catch (const std::system_error&) {
    log->Error(u"CJetMan::startCompact,CreateThread...FAILED");
    return nullptr;
  }
}

void CJetMan::Work(const Log& log, Run& run, std::u16string_view provider, std::u16string_view path) {
  log->Trace(u"CJetMan::asynchCompact...");
  log->Trace(u"CJetMan::asynchCompact,compact...");
  const HRESULT result = com::Guard([&] { return Compact(log, provider, path, &run.is_abandoned); });
  log->Trace(u"CJetMan::asynchCompact,compact...ok");
  log->Trace(u"CJetMan::asynchCompact...ok");

  const std::lock_guard lock(state_lock_);
  // After an abandonment run_ is empty or already belongs to a later run, which must stay. It is
  // cleared before the event is set, so a caller woken by the event can start the next run at
  // once.
  if (run_.get() == &run) run_.reset();
  (FAILED(result) ? run.failed : run.succeeded).Set();
}

HRESULT CJetMan::WaitForRun(const Log& log, Run& run) {
  log->Trace(u"CJetMan::startCompact,WaitForMultipleObjects...");
  const std::optional<size_t> event = sys::WaitForAny({&run.abandoned, &run.failed, &run.succeeded});
  log->Trace(u"CJetMan::startCompact,WaitForMultipleObjects...ok");
  if (event == 0) {
    log->Warning(u"CJetMan::startCompact,CompactAbandoned event received.");
    return S_FALSE;
  }
  if (event == 1) {
    log->Error(u"CJetMan::startCompact,CompactFailed event received.");
    return E_FAIL;
  }
  log->Trace(u"CJetMan::startCompact,CompactSucceeded event received.");
  return S_OK;
}

HRESULT CJetMan::terminateCompact() {
  const Log log = GetLog();
  if (!log) return E_UNEXPECTED;
  log->Trace(u"CJetMan::terminateCompact...");
  {
    const std::lock_guard lock(state_lock_);
    AbandonRun();
  }
  log->Trace(u"CJetMan::terminateCompact...ok");
  return S_OK;
}

// With the state locked. The worker cleans up and ends by itself; the next one waits for that.
void CJetMan::AbandonRun() {
  if (!run_) return;
  // The flag is for the compaction in the worker, the event for the caller in WaitForRun. Both
  // still hold the Run, so letting go of it here just makes room for the next.
  run_->is_abandoned = true;
  run_->abandoned.Set();
  run_.reset();
}

}  // namespace jetmaint
