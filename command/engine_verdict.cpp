/*
 * Looks in the monitor's log for the line that an engine wrote about one mail, and takes its
 * result and text. FindVerdict reads the whole file again at each look until FindIn succeeds or
 * the looks run out.
 */
#include "command/engine_verdict.h"

#include <sstream>

#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace {

// The engine writes its lines a moment after its answer.
constexpr int kMostLooks = 25;
// With 25 looks there are 24 pauses, so a missing line costs about 480 milliseconds besides the
// reading.
constexpr DWORD kPause = 20;

// The fields of a line, which tabs part.
enum Field { kSource, kKind, kUniqueId, kResult, kTime, kText, kFieldCount };
constexpr char kNothingFound[] = "1";

std::optional<EngineVerdict> FindIn(const std::string& lines, const std::string& start) {
  // The search runs from the end, so the latest line about the mail counts.
  const size_t at = lines.rfind(start);
  // The match must begin a line: the start for source 1 is also found inside a line of source 11.
  if (at == lines.npos || (at > 0 && lines[at - 1] != '\n')) return std::nullopt;
  std::istringstream line(lines.substr(at));
  std::string fields[kFieldCount];
  for (std::string& field : fields) std::getline(line, field, '\t');
  std::string& text = fields[kText];
  // A line without its text yet counts as not found, and the caller looks again.
  if (text.empty()) return std::nullopt;
  text[0] = text::ToLowerAscii(text[0]);
  return EngineVerdict{fields[kResult] == kNothingFound, text};
}

}  // namespace

std::optional<EngineVerdict> FindVerdict(EngineId source, const std::string& unique_email_id) {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), "ORVELMON/monitor.log");
  const std::string start = text::Format("%lu\t2\t%s\t", source, unique_email_id);
  for (int i = 0; i < kMostLooks; ++i) {
    if (i > 0) sys::Sleep(kPause);
    if (auto verdict = FindIn(sys::ReadWholeFile(file).value_or(""), start)) return verdict;
  }
  return std::nullopt;
}
