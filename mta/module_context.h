// What all engines of the process share: the settings of the installation, the debug log, and the connection to the
// monitor. The log is open as long as anybody holds a reference.
#pragma once

#include "common/context/line_log.h"
#include "mta/monitor.h"
#include "platform/com/error.h"
#include "platform/com/interfaces.h"

class CModuleContextEx {
 public:
  CModuleContextEx();
  ~CModuleContextEx();

  // The settings by the names of common/context/module_settings.h.
  HRESULT GetProperty(const char16_t* name, VARIANT* value);
  std::u16string Text(const char16_t* name);  // empty for one that is missing

  // The first reference reads the settings and opens the log. A failure leaves nothing behind: the next call tries
  // everything again.
  bool initContext();
  void uninitContext();

  // The level that the registry asks for, when it is another one than before. It is read once a second at most.
  std::optional<DWORD> ReadDebugLevel();
  void SetDebugLevel(DWORD level);

  LineLog log;
  Monitor monitor;

 private:
  void SetProperty(const char16_t* name, com::Variant value);
  bool InitModule();
  bool OpenLog();
  bool ReadConfig();
  void WriteStartBanner();
  void OpenMonitor();

  const DWORD module_handle_;
  com::Ptr<IPropertyBag> settings_;
  DWORD log_megabytes_ = 0;  // 0 until the settings have been read

  std::mutex references_lock_;
  DWORD references_ = 0;
  std::atomic<DWORD> debug_level_ = 0;
  std::atomic<DWORD> level_read_at_ = 0;
};

CModuleContextEx& ModuleContext();

// A file of an engine's own in the log folder. Its name is the engine's registry key.
std::string EngineLogPath(std::u16string_view engine_path, std::string_view extension);

namespace MTA_HLPS {

// Frames a banner in the debug log.
constexpr std::u16string_view kStarLine =
    u"***************************************************************************************";
static_assert(kStarLine.size() == 87);

void CoLogError(const _com_error& error);

}  // namespace MTA_HLPS
