// quillon-attendant: the service that moves the data log's records from its caches into the logging databases.
#include <list>

#include "outside/attendant/attendant.h"
#include "outside/attendant/chore.h"
#include "platform/com/described.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"

namespace {

constexpr char16_t kService[] = u"quillon-attendant";

// The keys below Datalog, each of which is named by the number of its instance.
std::vector<std::u16string> InstanceKeys() {
  sys::RegKey datalog;
  datalog.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Datalog");
  std::vector<std::u16string> keys;
  for (std::u16string name; datalog.EnumKey(DWORD(keys.size()), &name) == ERROR_SUCCESS;) keys.push_back(name);
  return keys;
}

}  // namespace

int main() {
  sys::Event stop(true);
  sys::ServiceHost host(kService, [&](DWORD control) {
    if (control == SERVICE_CONTROL_STOP) stop.Set();
  });
  if (!host.is_valid()) return int(sys::LastError());

  const logging::ComponentLog log("attendant");
  log.SetLevel(2);
  std::list<attendant::Attendant> attendants;
  for (const std::u16string& key : InstanceKeys()) {
    try {
      attendants.emplace_back(log, com::Variant(key).Number());
    } catch (const _com_error& error) {
      log.Error("The records of instance %S are not transferred: %S", key, com::ReasonOf(error));
    }
  }
  host.Report({.state = SERVICE_RUNNING});
  sys::WaitFor(stop);
  host.Report({.state = SERVICE_STOP_PENDING});
  for (attendant::Attendant& each : attendants) each.Stop();
  return 0;
}
