// A task for the host's tests. Its name says how it behaves, and files of that name in temp/ tell how far it has come.
#include "outside/taskhost/task.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

LONG ProcessInit(void** task, const char16_t*, const char16_t*, const char16_t* plugin_key) {
  const std::string key = text::ToUtf8(plugin_key);
  const std::string name = key.substr(key.rfind('\\') + 1);
  if (name == "refusing") return -1;
  static bool has_failed = false;
  if (name == "unlucky" && !std::exchange(has_failed, true)) return -1;
  *task = new std::string(name);
  return 0;
}

LONG ProcessMain(sys::Event* stop, void** task) {
  const std::unique_ptr<std::string> name(static_cast<std::string*>(*task));
  if (*name == "throwing") throw std::runtime_error("out of luck");
  sys::ReplaceFile(sys::JoinPath(sys::TempFolder(), *name), "runs");
  sys::WaitFor(*stop);
  sys::ReplaceFile(sys::JoinPath(sys::TempFolder(), *name), sys::WaitFor(*stop, 0) ? "stopped" : "stop was reset");
  return 0;
}
