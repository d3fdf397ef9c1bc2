// The log of a content server: a CSV file in the product's log folder, to which each call appends one line. The file is
// opened and closed for each line, so several processes can write the same one.
//
// Texts may be narrow (ANSI) or UTF-16. Results are true for success. A null log means the process's own, which writes
// nothing until it is opened.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "common/util/text_arg.h"
#include "platform/text/format.h"

enum CsvLogLevel : int { kCsvLogError = 0, kCsvLogWarning = 1, kCsvLogInfo = 2 };

class CCsvFileLog;

// Opens a file in the log folder of the product. Its registry key is the one given; else the one that registrykey.ini
// in `folder` names; else, without a folder, that of this installation or of the environment variable ORVEL_USEKEY.
// Without `log` the process's own log is opened. `locking` lets several threads use one log.
bool CsvLogOpen(const util::TextArg& source, bool locking, const util::TextArg& file_name,
                const util::TextArg& registry_key, const util::TextArg& folder, CCsvFileLog** log = nullptr);
bool CsvLogOpenPath(const util::TextArg& source, bool locking, const util::TextArg& path, CCsvFileLog** log = nullptr);
void CsvLogClose(CCsvFileLog* log);

// Level 0 lets only errors through. Refreshing takes it from the product's "Debug" setting, as opening does.
void CsvLogSetLevel(int level, CCsvFileLog* log);
void CsvLogRefresh(CCsvFileLog* log);

bool CsvLogWants(CCsvFileLog* log, int level);
bool CsvLogWriteArgs(CCsvFileLog* log, int level, std::string_view format, text::Args values);
bool CsvLogWriteArgs(CCsvFileLog* log, int level, std::u16string_view format, text::Args values);

// A line that the level holds back costs nothing and is a success.
template <util::TextLike Format, class... T>
bool CsvLogWrite(CCsvFileLog* log, int level, const Format& format, const T&... values) {
  if (!CsvLogWants(log, level)) return true;
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  return CsvLogWriteArgs(log, level, util::AsView(format), text::Args(args, sizeof...(T)));
}
