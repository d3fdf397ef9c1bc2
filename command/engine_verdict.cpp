#include "command/engine_verdict.h"

#include <sstream>

#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/format.h"

namespace {

// The engine writes its lines a moment after its answer.
constexpr int kMostLooks = 25;
constexpr DWORD kPause = 20;

constexpr size_t kFieldOfVerdict = 5;

std::string FindIn(const std::string& lines, const std::string& start) {
  const size_t at = lines.rfind("\n" + start);
  if (at == lines.npos && !lines.starts_with(start)) return "";
  std::istringstream line(lines.substr(at == lines.npos ? 0 : at + 1));
  std::string field;
  for (size_t i = 0; i <= kFieldOfVerdict; ++i) std::getline(line, field, '\t');
  return field;
}

}  // namespace

std::string FindVerdict(EngineId source, const std::string& unique_email_id) {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), "ORVELMON/monitor.log");
  const std::string start = text::Format("%lu\t2\t%s\t", source, unique_email_id);
  for (int i = 0; i < kMostLooks; ++i) {
    if (i > 0) sys::Sleep(kPause);
    std::string verdict = FindIn(sys::ReadWholeFile(file).value_or(""), start);
    if (!verdict.empty()) return verdict;
  }
  return "";
}
