/*
 * Holds the monitor's log and the string table open for as long as the logger lives, and writes
 * texts from the one into the other. Failures here do not stop the service: they go to the debug
 * log, or into the text itself.
 */
#include "pullsvc/monitor_logger.h"

#include "outside/scanmon/scanmon.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

// Without the registry key or its PATH value the installation folder takes the place of PATH;
// ORVELMON is appended in both cases.
std::string MonitorFolder(const CScheme& scheme) {
  sys::RegKey product;
  std::optional<std::u16string> folder;
  if (product.Open(sys::RegRoot::kLocalMachine, scheme.registry_root()) != ERROR_SUCCESS) {
    DebugLog(kAlways, "CPOP3DownLogger::CPOP3DownLogger: could not open registry key");
  } else if (!(folder = product.Text(u"PATH"))) {
    DebugLog(kAlways, "CPOP3DownLogger::CPOP3DownLogger: could not read registry key QL7\\PATH");
  }
  return sys::JoinPath(folder ? text::ToUtf8(*folder) : sys::InstallationFolder(), "ORVELMON");
}

CPOP3DownLogger::CPOP3DownLogger(const CScheme& scheme, const CDownConf& configuration)
    : configuration_(configuration) {
  if (MonitorOpen(text::FromUtf8(MonitorFolder(scheme)).c_str()) != 0) DebugLog(kAlways, "Could not init log monitor");
  VeskInitW(&texts_, u"m_pullsvc", text::FromUtf8(sys::InstallationFolder()).c_str());
}

CPOP3DownLogger::~CPOP3DownLogger() {
  VeskUninit(texts_);
  MonitorClose();
}

void CPOP3DownLogger::Log(const std::u16string& text) const {
  // Callers do not learn of a failure, since Log returns nothing.
  if (MonitorWrite(text.c_str(), kMonitorText) != 0) DebugLog(kAlways, "Could not write log to monitor");
}

std::u16string CPOP3DownLogger::LoadLogText(const char16_t* id) const {
  char16_t text[2048];
  if (VeskLoadStringW(texts_, id, text, std::size(text))) return text;
  // Names the id, so that a message whose text is missing can still be recognized in the log.
  return text::Format(u"<<ERROR: Log string with id \"%s\" could not be retrieved.>>", id);
}

}  // namespace pullsvc
