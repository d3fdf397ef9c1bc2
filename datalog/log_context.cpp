/*
 * Reads the settings of an instance from the ini file and the registry, opens its log, and gives
 * access to the instance's registry values. ReadSettings comes first: it fixes the instance key,
 * which the registry methods open anew on each call, and the log that messages go to. A missing
 * key or value shows up as an empty optional.
 */
#include "datalog/log_context.h"

#include "common/log/com_error_lines.h"
#include "platform/system/ini_file.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

constexpr DWORD kLogSizeLimit = 5242880;

// One that could not be opened has no values.
sys::RegKey OpenKey(const std::u16string& path) {
  sys::RegKey key;
  // The instance key is empty for instance 0, and an empty path would mean the root itself.
  if (!path.empty()) key.Open(sys::RegRoot::kLocalMachine, path);
  return key;
}

std::u16string WithSeparator(std::u16string folder) {
  return folder.ends_with(u'/') ? folder : folder + u'/';
}

}  // namespace

CDatalogLogContext::~CDatalogLogContext() {
  CloseLog();
}

void CDatalogLogContext::CloseLog() {
  // The pointer is cleared as it is handed over, so a second call, as by the destructor, closes
  // nothing twice.
  if (log_) LogClose(std::exchange(log_, nullptr));
  logs_everything_ = false;
}

bool CDatalogLogContext::ReadSettings(const char16_t* ini_path, const char16_t* log_name, LONG instance,
                                      LONG log_number) {
  // An object may be set up again; if that fails below, it has no log.
  CloseLog();
  instance_ = instance;
  const std::u16string product_key =
      text::FromUtf8(sys::ReadIniValue(text::ToUtf8(ini_path), "registrykey", "usekey").value_or(""));
  const std::u16string config_key = product_key + u"\\CONFIG";
  // Set before the checks below, so it holds even when they return false.
  instance_key_ = instance > 0 ? text::Format(u"%s\\Datalog\\%d", product_key, instance) : u"";

  const sys::RegKey config = OpenKey(config_key);
  const std::optional<std::u16string> product_path = OpenKey(product_key).Text(u"PATH");
  const std::optional<std::u16string> log_folder = config.Text(u"LOGDIR");
  const std::optional<DWORD> debug = config.Number(u"DEBUG");
  if (!product_path || !log_folder || !debug) return false;
  product_path_ = WithSeparator(*product_path);

  const std::u16string source = text::Format(u"%s%d", log_name, log_number);
  const std::u16string log_path = WithSeparator(*log_folder) + source;
  LogContext* log = nullptr;
  if (!LogInitExW(source.c_str(), (u"path://" + log_path).c_str(), kLogToFile, 3, kLogSizeLimit, nullptr, 1, &log)) {
    return false;
  }
  log_ = log;
  // Only a DEBUG value of exactly 1 raises the level from 2 to 3.
  logs_everything_ = debug == 1u;
  LogSetLevel(log_, logs_everything_ ? 3 : 2);

  Info(u"Settings retreived from the registry");
  Info(u"Product Main key [%s]", product_key);
  Info(u"Product Config Key [%s]", config_key);
  if (instance > 0) Info(u"Datalog Instance key [%s]", instance_key_);
  Info(u"Log File [%s]", log_path);
  Info(u"m_szProdPath [%s]", product_path_);
  return true;
}

void CDatalogLogContext::LogComError(const _com_error& error) const {
  logging::WriteComError(*this, error);
}

std::optional<std::u16string> CDatalogLogContext::ReadRegistryString(const char16_t* name) const {
  return OpenKey(instance_key_).Text(name);
}

std::optional<DWORD> CDatalogLogContext::ReadRegistryDword(const char16_t* name) const {
  return OpenKey(instance_key_).Number(name);
}

bool CDatalogLogContext::WriteRegistryDword(const char16_t* name, DWORD value) const {
  const DWORD error = OpenKey(instance_key_).SetNumber(name, value);
  if (error) Warning(u"%s", _com_error(HRESULT_FROM_WIN32(error)).ErrorMessage());
  return !error;
}

}  // namespace datalog
