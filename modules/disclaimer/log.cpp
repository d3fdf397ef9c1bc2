/*
 * Keeps the module's base key, configuration and log per installation and writes log lines through
 * them. The constructor of the shared globals finds the registry key, then reads the configuration
 * below it, then opens the log, and each step uses what the earlier ones stored. A Log object
 * holds just its owner's address: it asks the globals whether a level is due, and only then is the
 * line formatted and handed on. Without an open log, lines go to the fallback file.
 */
#include "modules/disclaimer/log.h"

#include "common/context/line_log.h"
#include "common/context/module_settings.h"
#include "platform/system/clock.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/per_installation.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace disclaimer {
namespace {

constexpr char kDefaultKey[] = "SOFTWARE\\Orvel\\QL12";
constexpr char kLibrary[] = "Disclaimer.dll";
constexpr char kLogName[] = "disclaimer";
constexpr char kFallbackLog[] = "disclaimer.log";
constexpr char16_t kSource[] = u"QL_Disclaimer";
constexpr DWORD kLogSize = 0x280000;
constexpr DWORD kHighestLevel = 3;
constexpr DWORD kLevelPeriod = 1000;  // milliseconds

// The module's own value wins even when it is 0: with DisclaimerDebugLevel 0 and debug 3 the
// result is 0, because presence is tested and not the number. Empty when neither value exists.
std::optional<DWORD> ReadDebugLevel(const sys::RegKey& config) {
  const std::optional<DWORD> own = config.Number(u"DisclaimerDebugLevel");
  return own ? own : config.Number(u"debug");
}

// For all engines of a process.
struct Globals {
  Globals() {
    ReadBaseKey();
    ReadConfig();
    StartModuleLog();
  }

  void ReadBaseKey() {
    const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
    const std::optional<std::string> named = sys::ReadIniValue(file, "registrykey", "usekey");
    base_key = text::FromUtf8(named.value_or(kDefaultKey));
    if (named) return;
    context::LogToFallbackFile(kFallbackLog, "Failed to obtain base registry key from registrykey.ini");
    context::LogToFallbackFile(kFallbackLog, text::Format("Defaulting base key to HKLM\\%s", kDefaultKey));
  }

  // Without the key the members keep their initial values: the highest debug level, the
  // installation folder for the log and no local domain.
  void ReadConfig() {
    sys::RegKey config;
    if (config.Open(sys::RegRoot::kLocalMachine, base_key + u"\\config") != ERROR_SUCCESS) {
      context::LogToFallbackFile(kFallbackLog, "Failed to open \"config\" registry key");
      return;
    }
    debug_level = ReadDebugLevel(config).value_or(kHighestLevel);
    local_domain = config.Text(u"LocalDomain").value_or(u"");
    if (const auto folder = config.Text(u"logdir")) {
      log_folder = text::ToUtf8(*folder);
    } else {
      context::LogToFallbackFile(kFallbackLog,
                                 "Failed to obtain \"logdir\" value from \"config\" registry key. Defaulting log "
                                 "directory to module directory.");
    }
  }

  // The file takes lines of all levels; the debug level decides which reach it.
  void StartModuleLog() {
    const std::string path = sys::JoinPath(log_folder, kLogName);
    const bool is_regular = log.Open(kSource, path, kLogSize, kHighestLevel);
    // The second attempt alone decides is_open. The level goes to the highest whatever the
    // registry says, so an emergency log withholds nothing and the return below is not taken.
    if (!is_regular) {
      is_open = log.Open(kSource, sys::JoinPath(sys::LogFolder(), kLogName), kLogSize, kHighestLevel);
      debug_level = kHighestLevel;
    }
    // Write does not look at the debug level, so without this return the banner would appear in a
    // log that is switched off.
    if (debug_level == 0) return;

    const std::u16string stars = Ruler(u'*');
    const std::u16string started = is_regular ? u"SUCCESSFULLY" : u"IN EMERGENCY DEFAULT MODE";
    for (const std::u16string& line : {stars, u"**  LOGGING SESSION STARTED " + started, stars}) {
      Write(is_regular ? kLogInfo : kLogWarning, 1, line);
    }
    WORD version[4] = {};
    if (const sys::Module own = sys::Module::Load(kLibrary); own.Version()) std::copy_n(own.Version(), 4, version);
    for (const std::u16string& line : {
             text::Format(u"**  Disclaimer v%li.%li.%li.%li", version[0], version[1], version[2], version[3]),
             stars,
             text::Format(u"g_class.m_sbasekey       : %s", base_key),
             text::Format(u"g_class.m_smoduledir     : %S", sys::InstallationFolder()),
             text::Format(u"g_class.m_slogdir        : %S", log_folder),
             text::Format(u"g_class.m_slogfile       : path://%S", path),
             text::Format(u"g_class.m_ldebuglevel    : %li", debug_level.load()),
             text::Format(u"g_class_2.m_slocaldomain : %s", local_domain),
             stars,
         }) {
      Write(kLogInfo, 1, line);
    }
  }

  // The constructor calls this directly, for a Log would ask Module() while its object is still
  // being built. The line travels as a value of "%s", so a percent sign in it is not taken for a
  // format.
  void Write(DWORD type, DWORD level, std::u16string_view line) {
    if (is_open) {
      log.Write(type, level, u"%s", line);
    } else {
      context::LogToFallbackFile(kFallbackLog, text::ToUtf8(line));
    }
  }

  std::u16string base_key;
  std::string log_folder = sys::InstallationFolder();
  std::u16string local_domain;
  // Threads that write lines read this while FollowDebugLevel may be changing it, hence atomic.
  std::atomic<DWORD> debug_level = kHighestLevel;
  std::atomic<DWORD> level_read_at = sys::TickCount();
  LineLog log;
  bool is_open = true;
};

Globals& Module() {
  static sys::PerInstallation<Globals> globals;
  return *globals;
}

}  // namespace

const std::u16string& BaseKey() {
  return Module().base_key;
}

std::u16string Ruler(char16_t sign) {
  return std::u16string(87, sign);
}

// Level 0 passes at any setting, since the numbers are unsigned. That is how errors get through
// when the debug level is 0.
bool Log::LogsLevel(DWORD level) {
  return level <= Module().debug_level.load(std::memory_order_relaxed);
}

void Log::WriteArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) const {
  const std::u16string owner = owner_ ? text::Format(u"this[0x%X],", owner_) : u"";
  Module().Write(type, std::max<DWORD>(level, 1), owner + text::FormatArgs(format, values));
}

void Log::ComError(std::u16string_view line, const _com_error& error) const {
  Error(u"%s", line);
  LogComError(error);
}

// A missing key or value, an unchanged level and a level above 3 all leave the current one in
// force.
void Log::FollowDebugLevel() const {
  sys::RegKey config;
  if (config.Open(sys::RegRoot::kLocalMachine, ConfigKey()) != ERROR_SUCCESS) return;
  const std::optional<DWORD> level = ReadDebugLevel(config);
  if (!level || *level == Module().debug_level || *level > kHighestLevel) return;
  // Announced on both sides of the switch, so that a line gets through whichever way it goes: from
  // 0 to 2 the second is written, from 2 to 0 the first.
  Info(u"CMTAMMessage::IM,Setting ldebuglevel[%lu]...", *level);
  Module().debug_level = *level;
  Info(u"CMTAMMessage::IM,Setting ldebuglevel[%lu]...ok", *level);
}

bool IsDebugLevelDue() {
  const DWORD now = sys::TickCount();
  // The unsigned difference stays right when the tick count wraps: last read at 0xFFFFFF00 and now
  // at 0x300 give 0x400, or 1024 ms, so the level is due.
  if (now - Module().level_read_at < kLevelPeriod) return false;
  Module().level_read_at = now;
  return true;
}

void LogComError(const _com_error& error) {
  const Log log;
  log.Error(Ruler(u'#'));
  log.Error(u"# COM ERROR");
  log.Error(u"# ---------------");
  log.Error(u"# HRESULT       : [0x%X]", error.Error());
  log.Error(u"# Description   : [%s]", error.Description());
  log.Error(u"# Error Message : [%s]", error.ErrorMessage());
  log.Error(Ruler(u'#'));
}

void LogProviderError(const _com_error& error) {
  const Log log;
  log.Error(Ruler(u'#'));
  log.Error(u"# ADO PROVIDER ERROR");
  log.Error(u"# --------------");
  log.Error(u"# Error Number : %d", error.Error());
  log.Error(u"# Description  : %s", error.Description());
  log.Error(u"# --------------");
  log.Error(u"# Source       : %s", error.Source());
  log.Error(Ruler(u'#'));
}

}  // namespace disclaimer
