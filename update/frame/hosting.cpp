// An update task as a plug-in of the task host.
#include "platform/com/activation.h"
#include "platform/system/registry.h"
#include "update/frame/update_task.h"

namespace update {
namespace {

constexpr LONG kStartFailed = -1;
constexpr LONG kNoCom = -3;
constexpr DWORD kMinute = 60'000;

// What the host's task variable points to.
struct HostedTask {
  ~HostedTask() {
    // The task may hold COM objects, which must be released before COM is closed. Left to the
    // member's own destruction, it would go only after this body.
    task.reset();
    if (has_com) CoUninitialize();
  }

  std::unique_ptr<UpdateTask> task;
  DWORD minute = kMinute;
  bool has_com = false;
};

}  // namespace

// The host gets the task only when all steps have succeeded. On an early return `hosted` destroys
// it, and the host's variable stays null.
LONG InitTask(void** variable, const char16_t* plugin_key, const std::function<std::unique_ptr<UpdateTask>()>& make) {
  if (!variable) return kStartFailed;
  *variable = nullptr;
  auto hosted = std::make_unique<HostedTask>();
  hosted->task = make();
  UpdateTask& task = *hosted->task;
  // S_FALSE, for COM already initialized on this thread, counts as success and needs its
  // CoUninitialize too.
  hosted->has_com = SUCCEEDED(CoInitializeEx(nullptr, COINIT_MULTITHREADED));
  if (!hosted->has_com) {
    task.log().Error("could not initialize COM");
    return kNoCom;
  }
  if (!task.OpenConfigDb() || !task.ReadAll() || !task.CreatePickupSubmitter()) return kStartFailed;
  task.OpenStringTable();  // without it there are updates, but no mails

  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, text::View(plugin_key));
  hosted->minute = key.Number(taskhost::kTickValue).value_or(kMinute);
  *variable = hosted.release();
  return 0;
}

LONG RunTask(sys::Event* stop, void** variable) {
  if (!variable) return taskhost::kNoTaskVariable;
  if (!*variable) return taskhost::kNoTask;
  // Takes the task out of the host's variable, so it is destroyed on return and a second call
  // gives kNoTask.
  const std::unique_ptr<HostedTask> hosted(static_cast<HostedTask*>(std::exchange(*variable, nullptr)));
  hosted->task->Run(*stop, hosted->minute);
  hosted->task->LogEnd();
  return 0;
}

}  // namespace update
