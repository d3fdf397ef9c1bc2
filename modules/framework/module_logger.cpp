/*
 * Opens the log when constructed and closes it when destroyed. A null log_ stands for having no
 * file: lines are then dropped and nothing is closed.
 */
#include "modules/framework/module_logger.h"

#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace framework {
namespace {

constexpr DWORD kLogSize = 0x500000;
// Equals the level of WriteInfoF, the highest that the logger's functions use.
constexpr DWORD kEverything = 3;

}  // namespace

CModuleLogger::CModuleLogger(const std::string& folder, const std::string& name, bool is_enabled)
    : is_enabled_(is_enabled) {
  if (folder.empty() || name.empty()) return;
  const std::u16string place = u"path://" + text::FromUtf8(sys::JoinPath(folder, name));
  const std::u16string source = text::FromUtf8(name);
  if (!LogInitExW(source.c_str(), place.c_str(), kLogToFile, kEverything, kLogSize, nullptr, 1, &log_)) {
    log_ = nullptr;
    return;
  }
  LogSetLevel(log_, kEverything);  // the level that was given counts for nothing
}

CModuleLogger::~CModuleLogger() {
  if (log_) LogClose(log_);
}

}  // namespace framework
