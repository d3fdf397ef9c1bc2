/*
 * Loads the service's timer settings in two steps: the registry gives the installation's folder,
 * and the database below it gives the values. Each failure is logged where it happens and turned
 * into an empty or false result, so a _com_error from the database does not reach the caller.
 */
#include "jobs/jobslib/svc_parameters.h"

#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/system/product_key.h"

namespace jobs {

std::optional<std::string> ReadBaseDir(const char* method) {
  const std::u16string product_key = sys::ProductKey();
  sys::RegKey key;
  if (product_key.empty()) {
    LogError("%s - cannot read ini file!", method);
  } else if (key.Open(sys::RegRoot::kLocalMachine, product_key) != ERROR_SUCCESS) {
    LogError("%s - cannot open Base registry key!", method);
  } else if (const std::string path = text::ToUtf8(key.Text(u"Path").value_or(u"")); path.empty()) {
    LogError("%s - cannot initialise basedir!", method);
  } else {
    LogInfo("%s - basedir [%s]", method, path);
    return path;
  }
  return std::nullopt;
}

bool CSvcParameters::Initialize(bool load) {
  const Trace trace("CSvcParameters::Initialize");
  LogInfo("CSvcParameters::Initialize [%s]", load ? "true" : "false");
  *this = {};
  // All members are back at their defaults by now, so a failure further down leaves the service
  // disabled with zero periods, not with old values.
  if (!load) return true;
  const std::optional<std::string> base_dir = ReadBaseDir("CSvcParameters::InitBaseDir");
  if (!base_dir) return LogError("CSvcParameters::Initialize - unable to initialise basedir!");
  try {
    // All four fields are read before the assignment, so an exception halfway cannot leave a
    // mixture. For autotrx_enabled only the number 1 means on.
    const com::Ptr<_Recordset> row = SettingsRow(ado::OpenFile(sys::JoinPath(*base_dir, kSettingsDatabase)));
    *this = {row->Field(u"autotrx_enabled").Number() == 1, row->Field(u"upload_period_hrs").Number(),
             row->Field(u"download_period_hrs").Number(), row->Field(u"merge_period_mins").Number()};
  } catch (const _com_error& error) {
    return LogError("CSvcParameters::Initialize [true] - Exception! [0x%X][%S][%S]", error.Error(),
                    error.ErrorMessage(), error.Description());
  }
  LogInfo("CSvcParameters::Initialize - AutoTrx [%s]", autotrx_enabled ? "true" : "false");
  LogInfo("CSvcParameters::Initialize - Upload period, hours [%d]", upload_period_hrs);
  LogInfo("CSvcParameters::Initialize - Download period, hours [%d]", download_period_hrs);
  LogInfo("CSvcParameters::Initialize - Merge period, mins [%d]", merge_period_mins);
  return true;
}

}  // namespace jobs
