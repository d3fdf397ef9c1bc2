#include "update/frame/worker.h"

#include <future>

#include "platform/system/threads.h"

namespace update {

bool RunWorker(const Log& log, sys::Waitable& stop, const std::function<void()>& work,
               const std::function<void()>& cancel) {
  std::packaged_task<void()> job(work);
  std::future<void> end = job.get_future();
  sys::Thread worker([&] { job(); });
  const bool is_stopped = sys::WaitForAny({&stop, &worker}) == 0u;
  if (is_stopped) {
    log.Info("Stop requested");
    cancel();
  }
  worker.Join();
  log.Info(is_stopped ? "worker thread exited" : "worker thread completed");
  end.get();
  return !is_stopped;
}

}  // namespace update
