#include "msgobjects/msgtools/debug_log.h"

#include "common/context/module_settings.h"
#include "common/log/log.h"
#include "platform/com/error.h"
#include "platform/com/handles.h"
#include "platform/system/path.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace msgtools {
namespace {

constexpr DWORD kSizeLimit = 0x280000;
constexpr DWORD kEntryLevel = 1;

class DebugLog {
 public:
  DebugLog() {
    const HRESULT result = com::Guard([&] { return Open(); });
    if (FAILED(result)) sys::Trace(text::Format("msgtools has no debug log: 0x%08X", result));
  }
  ~DebugLog() {
    if (context_) LogClose(context_);
    com::RemoveHandle(module_);
  }

  void Write(const char* line) {
    if (context_) LogWriteA(context_, kLogInfo, kEntryLevel, nullptr, 0, "%s", line);
  }

 private:
  HRESULT Open();
  void WriteSettings(const context::ModuleSettings& settings);

  const DWORD module_ = com::PutHandle(this);
  LogContext* context_ = nullptr;
};

HRESULT DebugLog::Open() {
  context::ModuleSettings settings;
  if (!context::ReadModuleSettings(module_, u"software\\orvel\\ql10", "msgtools.log", &settings)) return E_FAIL;
  const std::string folder = text::ToUtf8(settings.at(MCXPROP_MODULEDEBUGLOGDIR).Text());
  const std::u16string path = text::FromUtf8(sys::JoinPath(folder, "msgtools"));
  const DWORD level = settings.at(MCXPROP_DEBUGMODE).ulVal;
  if (!LogInitW(&context_, u"%Source; %Output Type; %Log Level; %CSV Log Path; %Locking; %CSV Limit", u"QL_MSGTOOLS",
                kLogToFile, level, path, 1, kSizeLimit)) {
    return E_FAIL;
  }
  LogSetLevel(context_, level);
  WriteSettings(settings);
  return S_OK;
}

void DebugLog::WriteSettings(const context::ModuleSettings& settings) {
  const std::string frame(87, '=');
  const auto write = [&](const char* format, const char16_t* name) {
    Write(text::Format(format, settings.at(name).Text()).c_str());
  };
  Write(frame.c_str());
  write("MCXPROP_MODULEDIR: [%S]", MCXPROP_MODULEDIR);
  write("MCXPROP_BASEREGKEY: [%S]", MCXPROP_BASEREGKEY);
  write("MCXPROP_CONFIGREGKEY: [%S]", MCXPROP_CONFIGREGKEY);
  write("MCXPROP_DEBUGMODE: [%S]", MCXPROP_DEBUGMODE);
  write("MCXPROP_MODULEDEBUGLOGDIR: [%S]", MCXPROP_MODULEDEBUGLOGDIR);
  Write(frame.c_str());
}

DebugLog debug_log;

}  // namespace

void LogLine(const char* line) {
  debug_log.Write(line);
}

}  // namespace msgtools
