// The task that keeps the scoring engine's rules up to date, as a plug-in of the task host.
#include "modules/framework/guard.h"
#include "outside/taskhost/task.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "update/engineupdate/auto_update_context.h"

using engineupdate::AutoUpdateContext;

// The context reaches the host through *task, and ProcessMain takes it back. release() comes last,
// so a failed start destroys the context and leaves *task as it was.
LONG ProcessInit(void** task, const char16_t*, const char16_t*, const char16_t* plugin_key) {
  if (!task) return E_FAIL;
  const HRESULT result = com::Guard([&] {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, text::View(plugin_key));
    auto context = std::make_unique<AutoUpdateContext>();
    const DWORD tick = key.Number(taskhost::kTickValue).value_or(engineupdate::kSecondsPerTick * 1000);
    // Guard logs the failure and returns it as a code; Check throws it again, so that the outer
    // Guard sees it.
    com::Check(framework::Guard(engineupdate::FailureLog(), u"ProcessInit", [&] { context->Start(tick); }));
    *task = context.release();
    return S_OK;
  });
  return FAILED(result) ? E_FAIL : 0;
}

LONG ProcessMain(sys::Event* stop, void** task) {
  if (!task) return taskhost::kNoTaskVariable;
  if (!*task) return taskhost::kNoTask;
  // The exchange empties the host's pointer, so a second call gets kNoTask and not a destroyed
  // context.
  const std::unique_ptr<AutoUpdateContext> context(static_cast<AutoUpdateContext*>(std::exchange(*task, nullptr)));
  context->Run(*stop);
  return 0;
}
