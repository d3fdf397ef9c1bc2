/*
 * Tries the database server that the settings name by opening one connection, and gives the reason
 * as UTF-8 text when that fails.
 */
#include "datalog/records_server.h"

#include "datalog/backend_settings.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace datalog {

std::string FaultOfRecordsServer() {
  CDatalogLogContext log;
  const std::string settings = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  if (!log.ReadSettings(text::FromUtf8(settings).c_str(), u"datalogacquire", 1, 1)) return "";
  const std::optional<BackendSettings> backend = GetBackendDBSettings(log, 1);
  // Settings without a backend count as no fault, like a file: only a connection that was tried
  // can give a reason.
  if (!backend || backend->kind != BackendKind::kServer) return "";
  try {
    ado::NewConnection(ReadTimeouts(log))->Open(backend->ConnectionString());
    return "";
  } catch (const _com_error& error) {
    return text::ToUtf8(text::Trim(com::ReasonOf(error)));
  }
}

}  // namespace datalog
