// The two exports of a training task.
#pragma once

#include "outside/taskhost/task.h"
#include "tasks/training/commands.h"

namespace training {

// Ties the host's two calls to the life of one CPFCommands: InitTask makes and starts it and gives
// it away through a void pointer, and RunTask takes it back, runs it and destroys it.
template <class Task>
LONG InitTask(void** task, const char16_t* registry_root, const char16_t* application_folder,
              const char16_t* plugin_key) {
  if (!task) return taskhost::kNoTaskVariable;
  *task = nullptr;
  return com::Guard([&] {
    const auto copy = [](const char16_t* text) { return std::u16string(text::View(text)); };
    std::unique_ptr<CPFCommands> made =
        std::make_unique<Task>(HostSettings{copy(registry_root), copy(application_folder), copy(plugin_key)});
    // If this raises, made destroys the task and the host's variable stays null.
    made->Init();
    *task = made.release();
    return S_OK;
  });
}

inline LONG RunTask(sys::Event* stop, void** task) {
  if (!task) return taskhost::kNoTaskVariable;
  if (!*task) return taskhost::kNoTask;
  return com::Guard([&] {
    // Emptied before the run, so a second call gets kNoTask, and the object is destroyed even when
    // Process raises.
    const std::unique_ptr<CPFCommands> running(static_cast<CPFCommands*>(std::exchange(*task, nullptr)));
    running->Process(*stop);
    running->Uninit();
    return S_OK;
  });
}

}  // namespace training
