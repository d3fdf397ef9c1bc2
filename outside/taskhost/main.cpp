// quillon-tasks: the service that runs the suite's background tasks, each on a thread of its own.
#include <list>

#include "common/log/component_log.h"
#include "outside/taskhost/task.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/loader.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "platform/system/threads.h"
#include "platform/text/format.h"

namespace taskhost {
namespace {

// Also the command timeout of each probe of the database, so one probe should not hold up a stop
// for long.
constexpr DWORD kLookPeriod = 500;  // milliseconds
constexpr DWORD kRestartPeriod = 30'000;

// The names are read once, at the start of the service, so a task added later is not seen by this
// run.
std::vector<std::u16string> TaskNames(const std::u16string& product_key) {
  sys::RegKey tasks;
  tasks.Open(sys::RegRoot::kLocalMachine, product_key + kTasksKey);
  std::vector<std::u16string> names;
  // The count of names found so far is the index of the next subkey. The first result other than
  // ERROR_SUCCESS ends the list.
  for (std::u16string name; tasks.EnumKey(DWORD(names.size()), &name) == ERROR_SUCCESS;) names.push_back(name);
  return names;
}

// Each failure is thrown with its reason, which Task::Run turns into the line in the log.
sys::Module LoadPlugIn(const std::u16string& task_key) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, task_key);
  // A missing value and an empty one are treated alike.
  const std::u16string library = key.Text(kLibraryValue).value_or(u"");
  if (library.empty()) throw std::runtime_error("its key names no library");
  std::string error;
  const sys::Module plug_in = sys::Module::Load(text::ToUtf8(library), &error);
  if (!plug_in.is_loaded()) throw std::runtime_error(error);
  return plug_in;
}

// Tries the real thing: it opens the database and drops the result at once. Only a LockedError
// counts as locked.
bool AreSettingsLocked() {
  try {
    ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase),
                  {.command_timeout = std::chrono::milliseconds(kLookPeriod)});
    return false;
  } catch (const ado::LockedError&) {
    return true;
  } catch (const _com_error&) {
    return false;  // waiting mends no other fault, and each task tells it in its own log
  }
}

// Until they can be read, or the stop.
void WaitForSettings(const logging::ComponentLog& log, const std::u16string& name, sys::Event& stop) {
  if (!AreSettingsLocked()) return;
  log.Alert("The task %S waits: %s is locked", name, sys::kConfigDatabase);
  // The wait comes first, so a stop ends the loop without another probe. The alert above is
  // written once, however long the lock lasts.
  while (!sys::WaitFor(stop, kLookPeriod) && AreSettingsLocked()) {
  }
}

void TellWhyNot(const logging::ComponentLog& log, const std::u16string& name, const std::u16string& reason) {
  log.Error("The task %S does not run: %S", name, reason);
}

void RunPlugIn(const logging::ComponentLog& log, const std::u16string& product_key, const std::u16string& name,
               sys::Event& stop) {
  // For the task phishupdate this is the product's key followed by \Tasks\phishupdate.
  const std::u16string task_key = product_key + kTasksKey + u'\\' + name;
  // Has to stay in scope until `run` has returned, since `init` and `run` point into this library.
  const sys::Module plug_in = LoadPlugIn(task_key);
  const auto init = plug_in.Find<decltype(ProcessInit)>("ProcessInit");
  const auto run = plug_in.Find<decltype(ProcessMain)>("ProcessMain");
  if (!init || !run) throw std::runtime_error(plug_in.path() + " is no task plug-in");

  void* task = nullptr;
  const std::u16string folder = text::FromUtf8(sys::InstallationFolder());
  // The last result logged. It starts as 0, which no failed start has, so the first failure to get
  // this far is told. Of the results -1, -1, -2 after the silent first attempt, only the first and
  // the last leave a line.
  LONG told = 0;
  // The lock that has failed a start may be gone before it is looked for, so the second attempt comes at once.
  for (bool is_first = true;; is_first = false) {
    WaitForSettings(log, name, stop);
    // WaitForSettings also returns for a stop, so this check keeps a task from being started after
    // it.
    if (sys::WaitFor(stop, 0)) return;
    const LONG result = init(&task, product_key.c_str(), folder.c_str(), task_key.c_str());
    if (result == 0) break;
    if (is_first) continue;
    if (std::exchange(told, result) != result) {
      TellWhyNot(log, name, text::Format(u"it could not start (%#x); its own log tells why. It tries again", result));
    }
    if (sys::WaitFor(stop, kRestartPeriod)) return;
  }
  // Blocks for the task's whole life. A result of 0 ends the thread without a line in the log.
  if (const LONG result = run(&stop, &task)) throw std::runtime_error(text::Format("it ended with %#x", result));
}

class Task {
 public:
  // The thread gets copies of both texts but only a reference to the log, so the log must outlive
  // the task. It also holds `this`, so a Task must not change its address.
  Task(const logging::ComponentLog& log, const std::u16string& product_key, const std::u16string& name)
      : thread_([=, this, &log] { Run(log, product_key, name); }) {}

  void Stop() { stop_.Set(); }

 private:
  // The last stop for exceptions: each becomes a line in the log, so that one failing task does
  // not disturb the others.
  void Run(const logging::ComponentLog& log, const std::u16string& product_key, const std::u16string& name) {
    const auto tell = [&](const std::u16string& reason) { TellWhyNot(log, name, reason); };
    try {
      RunPlugIn(log, product_key, name, stop_);
    } catch (const _com_error& error) {
      tell(com::ReasonOf(error));
    } catch (const std::exception& error) {
      tell(text::FromUtf8(error.what()));
    } catch (...) {
      tell(u"it raised an unknown exception");
    }
  }

  // Stands before `thread_`, so the event exists when the thread starts and is destroyed after the
  // thread's object. It has to stay set, as both the host's loop and the plug-in wait for it,
  // partly more than once.
  sys::Event stop_{true};
  sys::Thread thread_;
};

}  // namespace
}  // namespace taskhost

int main() {
  sys::Event stop(true);
  sys::ServiceHost host(taskhost::kService, [&](DWORD control) {
    if (control == SERVICE_CONTROL_STOP) stop.Set();
  });
  if (!host.is_valid()) return int(sys::LastError());

  const logging::ComponentLog log("taskhost");
  const std::u16string product_key = sys::ProductKey();
  // A list keeps its elements where they are, which the running threads need. It is declared after
  // `log` and so destroyed before it.
  std::list<taskhost::Task> tasks;
  for (const std::u16string& name : taskhost::TaskNames(product_key)) tasks.emplace_back(log, product_key, name);
  host.Report({.state = SERVICE_RUNNING});
  sys::WaitFor(stop);
  host.Report({.state = SERVICE_STOP_PENDING});
  // All events are set before the first task is destroyed, so the tasks wind down side by side and
  // share the time they have.
  for (taskhost::Task& task : tasks) task.Stop();
  return 0;
}
