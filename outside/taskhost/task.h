// The contract between the task host and its plug-ins. A task is a subkey of Tasks below the product's key, whose value
// Library names the plug-in:
//
//   [SOFTWARE\Orvel\QL15\Tasks\phishupdate]
//   Library = "phishupdate.dll"
//
// The host gives each task a thread. There it calls ProcessInit and, after a result of 0, ProcessMain. A task that
// fails or throws leaves a line in the host's log, and the others run on. Once the stop event is set, all tasks
// together have four seconds to return.
//
// No task is started while config.mdb is locked. After a failed ProcessInit the host asks for a new instance every half
// minute.
#pragma once

#include "platform/system/wait.h"
#include "platform/text/types.h"

extern "C" {

// Makes the task's object and stores it in `*task`, or null after a failure. The texts stay the host's: the product's
// key, the installation folder, and the task's own key, both keys with their whole path below HKEY_LOCAL_MACHINE.
PLATFORM_API LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                              const char16_t* plugin_key);

// Runs the task until `stop` is set, which stays set, and destroys its object. 0, or one of the two results below.
PLATFORM_API LONG ProcessMain(sys::Event* stop, void** task);
}

namespace taskhost {

constexpr char16_t kService[] = u"Orvel Quillon Legacy Attendant Service";
constexpr char16_t kTasksKey[] = u"\\Tasks";  // behind the product's key
constexpr char16_t kLibraryValue[] = u"Library";

// A number in a task's own key, for tests: the milliseconds that stand for one tick of its loop.
constexpr char16_t kTickValue[] = u"Tick";

constexpr LONG kNoTaskVariable = -5;
constexpr LONG kNoTask = -6;  // the variable holds null

}  // namespace taskhost
