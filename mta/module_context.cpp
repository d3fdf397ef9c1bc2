/*
 * Holds what the engines of a process share: the settings in a property holder, the log and the
 * monitor, all in the one object that ModuleContext returns. The first initContext reads the
 * settings, opens the log, checks the configuration and starts the monitor, in this order, because
 * the log needs its path and size from the settings and the later steps report to the log. Further
 * calls only count, and the last uninitContext closes both. While the log is open, ReadDebugLevel
 * finds a changed level in the registry and SetDebugLevel applies it.
 */
#include "mta/module_context.h"

#include "common/context/module_settings.h"
#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/handles.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/read_error.h"
#include "platform/system/trace.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

using MTA_HLPS::kStarLine;

namespace {

constexpr char16_t kDefaultProductKey[] = u"software\\orvel\\ql15";
constexpr char kFallbackLog[] = "mta.log";
constexpr DWORD kLeastLogMegabytes = 5;
// OpenLog turns this into bytes in a DWORD: 1000 megabytes are 1,048,576,000 and fit, while 4096
// would wrap to 0.
constexpr DWORD kMostLogMegabytes = 1000;
constexpr DWORD kMegabyte = 1 << 20;
constexpr DWORD kMostDetailedLevel = 3;
constexpr DWORD kLevelPeriod = 1000;

// Errors are logged whatever the setting "debug" says.
DWORD LevelOfDebugMode(DWORD debug_mode) {
  return debug_mode != 0 ? 2 : 1;
}

}  // namespace

CModuleContextEx::CModuleContextEx() : module_handle_(com::PutHandle(this)) {
  com::Check(CreatePropertyHolder(settings_.Out()));
}

CModuleContextEx::~CModuleContextEx() {
  com::RemoveHandle(module_handle_);
}

HRESULT CModuleContextEx::GetProperty(const char16_t* name, VARIANT* value) {
  return settings_->Read(name, value, nullptr);
}

// Unlike GetProperty, this returns no result to look at: a failed write goes to com::Check.
void CModuleContextEx::SetProperty(const char16_t* name, com::Variant value) {
  com::Check(settings_->Write(name, &value));
}

std::u16string CModuleContextEx::Text(const char16_t* name) {
  com::Variant value;
  // A property that cannot be read gives an empty text, so callers cannot tell it from one that is
  // empty.
  return SUCCEEDED(GetProperty(name, &value)) ? value.Text() : u"";
}

bool CModuleContextEx::initContext() {
  // Held during the whole start, so a second caller waits until the log and the monitor are ready
  // instead of finding them half open.
  const std::lock_guard hold(references_lock_);
  if (references_ == 0) {
    if (!InitModule() || !OpenLog()) return false;
    if (!ReadConfig()) {
      // The count is still 0 here, so no uninitContext would close the log. The next initContext
      // starts from the beginning.
      log.Close();
      return false;
    }
    WriteStartBanner();
    // Returns nothing, because a monitor that cannot be opened does not stop the start.
    OpenMonitor();
  }
  ++references_;
  return true;
}

void CModuleContextEx::uninitContext() {
  const std::lock_guard hold(references_lock_);
  // A call too many finds 0 and returns before the count could wrap. Otherwise only the step from
  // 1 to 0 goes on to close.
  if (references_ == 0 || --references_ > 0) return;
  monitor.Close();
  log.Close();
  debug_level_ = 0;
}

// The settings that are there before any log is open. They are read once for an installation.
bool CModuleContextEx::InitModule() {
  // Once read, the size is at least 5, so 0 means that nothing has been read yet. The folder is
  // compared too, so that a changed installation has its settings read anew.
  if (log_megabytes_ != 0 && Text(MCXPROP_MODULEDIR) == text::FromUtf8(sys::InstallationFolder())) return true;
  context::ModuleSettings settings;
  if (!context::ReadModuleSettings(module_handle_, kDefaultProductKey, kFallbackLog, &settings)) return false;
  for (const auto& [name, value] : settings) SetProperty(name.c_str(), value);
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, Text(MCXPROP_CONFIGREGKEY));
  // A missing value gives 5, 2 is raised to 5 and 5000 is cut to 1000. A key that cannot be opened
  // goes unreported here, as there is no log yet; ReadConfig opens the same key again and reports
  // it.
  log_megabytes_ =
      std::clamp(config.Number(u"extlogsize").value_or(kLeastLogMegabytes), kLeastLogMegabytes, kMostLogMegabytes);
  return true;
}

bool CModuleContextEx::OpenLog() {
  const std::string path = sys::JoinPath(text::ToUtf8(Text(MCXPROP_MODULEDEBUGLOGDIR)), "mta");
  SetProperty(MCXPROP_MODULEDEBUGLOGFILE, com::Variant(text::FromUtf8(path)));
  com::Variant debug_mode;
  com::Check(GetProperty(MCXPROP_DEBUGMODE, &debug_mode));
  sys::Trace(text::Format("MTA: Setting debug log file size to: %dMB", log_megabytes_));
  // The start goes by the debug switch alone. MTADebugLevel counts from the first ReadDebugLevel
  // on.
  debug_level_ = LevelOfDebugMode(debug_mode.ulVal);
  return log.Open(u"QL_MTA", path, log_megabytes_ * kMegabyte, debug_level_);
}

bool CModuleContextEx::ReadConfig() {
  const std::u16string path = Text(MCXPROP_CONFIGREGKEY);
  sys::RegKey config;
  const auto error = [this]<class... T>(std::u16string_view format, const T&... values) {
    log.Write(kLogError, 1, format, values...);
  };
  if (const DWORD result = config.Open(sys::RegRoot::kLocalMachine, path); result != ERROR_SUCCESS) {
    error(u"RegOpenKeyEx FAILED opening registry key [%s], winerr[%li]", path, result);
    error(u"MODULE INITIALIZATION FAILED DUE TO A CRITICAL FAILURE.");
    return false;
  }

  constexpr char16_t kArchiveFails[] = u"archive_mta_fails", kUserMode[] = u"usermode";
  const auto archive_fails = config.Number(kArchiveFails);
  if (!archive_fails) {
    error(u"RegQueryValueEx FAILED querying registry value [%s], winerr[%li]", kArchiveFails,
          sys::ReadError(config, kArchiveFails));
    log.Write(kLogWarning, 2, u"DEFAULTING TO NOT STREAMING FAILED ITEMS TO DISK.");
  }
  // A missing value is logged but not fatal: 0 takes its place. Without "usermode" below, the
  // start fails.
  SetProperty(MCXPROP_ARCHIVEFAILEDITEMS, com::Variant(archive_fails.value_or(0)));

  const auto user_mode = config.Text(kUserMode);
  if (!user_mode) {
    error(u"RegQueryValueEx FAILED querying registry value [%s], winerr[%li]", kUserMode,
          sys::ReadError(config, kUserMode));
    error(u"MODULE INITIALIZATION FAILED DUE TO A CRITICAL FAILURE.");
    return false;
  }
  SetProperty(MCXPROP_USERMODE, com::Variant(*user_mode));
  return true;
}

void CModuleContextEx::WriteStartBanner() {
  const auto write = [this]<class... T>(std::u16string_view format, const T&... values) {
    log.Write(kLogInfo, 2, format, values...);
  };
  const auto setting = [&](std::u16string_view format, const char16_t* name) { write(format, Text(name)); };
  static constexpr WORD kNoVersion[4] = {};
  const sys::Module library = sys::Module::Load("mta");
  // A library without version data is shown as 0.0.0.0.
  const WORD* const version = library.Version() ? library.Version() : kNoVersion;

  write(kStarLine);
  write(u"**  LOGGING SESSION STARTED SUCCESSFULLY");
  write(kStarLine);
  write(u"**  [%s] [v%li.%li.%li.%li]", u"mta", version[0], version[1], version[2], version[3]);
  write(kStarLine);
  setting(u"**  MCXPROP_BASEREGKEY........... : [%s]", MCXPROP_BASEREGKEY);
  setting(u"**  MCXPROP_MODULEDIR............ : [%s]", MCXPROP_MODULEDIR);
  setting(u"**  MCXPROP_MODULEDEBUGLOGDIR.... : [%s]", MCXPROP_MODULEDEBUGLOGDIR);
  setting(u"**  MCXPROP_MODULEDEBUGLOGFILE... : [%s]", MCXPROP_MODULEDEBUGLOGFILE);
  setting(u"**  MCXPROP_DEBUGMODE............ : [%s]", MCXPROP_DEBUGMODE);
  setting(u"**  MCXPROP_USERMODE............. : [%s]", MCXPROP_USERMODE);
  setting(u"**  MCXPROP_ARCHIVEFAILEDITEMS... : [%s]", MCXPROP_ARCHIVEFAILEDITEMS);
  write(kStarLine);
}

void CModuleContextEx::OpenMonitor() {
  log.Write(kLogInfo, 2, u"CModuleContextEx::initContext,Initializing Orvel Monitor...");
  const LONG result = monitor.Open(sys::JoinPath(sys::InstallationFolder(), "ORVELMON"));
  if (result == 0) {
    log.Write(kLogInfo, 2, u"CModuleContextEx::initContext,Initializing Orvel Monitor...ok");
    return;
  }
  log.Write(kLogError, 1, u"lMonInit[%li]", result);
  log.Write(kLogError, 1, u"CModuleContextEx::initContext,Initializing Orvel Monitor...FAILED");
  log.Write(kLogError, 1, u"CModuleContextEx::initContext,InitLogInterface returned [%lu]", result);
  log.Write(kLogWarning, 2, u"ORVEL MONITOR DISABLED");
}

std::optional<DWORD> CModuleContextEx::ReadDebugLevel() {
  const DWORD now = sys::TickCount();
  // The unsigned difference stays right when the counter wraps: from 0xFFFFFF00 to 0x300 it is
  // 0x400, that is 1024, and the period is over.
  if (now - level_read_at_ < kLevelPeriod) return std::nullopt;
  // Noted before the key is opened, so that a failed look also waits a full period before the next
  // one.
  level_read_at_ = now;
  sys::RegKey config;
  if (config.Open(sys::RegRoot::kLocalMachine, Text(MCXPROP_CONFIGREGKEY)) != ERROR_SUCCESS) return std::nullopt;
  std::optional<DWORD> level = config.Number(u"MTADebugLevel");
  // The switch is asked only when MTADebugLevel is absent. An MTADebugLevel that is too high does
  // not fall back to it.
  if (const auto debug_mode = level ? std::nullopt : config.Number(u"debug")) level = LevelOfDebugMode(*debug_mode);
  // A value is returned only when there is something to change. At level 2, a setting of 1 is
  // returned, while 2 and 7 give nothing and the level stays.
  return level && *level != debug_level_ && *level <= kMostDetailedLevel ? level : std::nullopt;
}

void CModuleContextEx::SetDebugLevel(DWORD level) {
  // Kept in step with the log, since ReadDebugLevel compares the setting with this field.
  debug_level_ = level;
  log.SetLevel(level);
}

CModuleContextEx& ModuleContext() {
  // Made at the first call, and by one thread only, even when several come at once.
  static CModuleContextEx context;
  return context;
}

std::string EngineLogPath(std::u16string_view engine_path, std::string_view extension) {
  std::string name = text::ToUtf8(text::ToLower(engine_path));
  for (char& c : name) {
    // Without its separators the registry path is a single file name: "SOFTWARE\Orvel\QL15" with
    // ".log" becomes "software_orvel_ql15.log". Paths that differ only in case or in these
    // characters share one file.
    if (std::string_view(" \"/:<>\\|").find(c) != std::string_view::npos) c = '_';
  }
  return sys::JoinPath(text::ToUtf8(ModuleContext().Text(MCXPROP_MODULEDEBUGLOGDIR)), name.append(extension));
}

void MTA_HLPS::CoLogError(const _com_error& error) {
  ModuleContext().log.WriteError(error, u"##########################################################",
                                 u"# ---------------");
}
