#include "common/util/system.h"

#include <cstdio>

#include "common/util/path.h"
#include "platform/system/installation.h"
#include "platform/text/format.h"

namespace util {

int HlpIsWindowsNT(DWORD* major, DWORD* minor, DWORD* build) {
  const sys::PlatformVersion version;
  if (major) *major = version.major;
  if (minor) *minor = version.minor;
  if (build) *build = version.build;
  return 1;
}

int HlpGetOsKind(const sys::PlatformVersion& version) {
  if (version.major < 5) return 1;
  return version.minor == 0 ? 5 : version.minor == 1 ? 6 : 8;
}

void HlpAssertBox(bool condition, const TextArg& condition_text, const TextArg& source, DWORD line, const TextArg& date,
                  const TextArg& time) {
  if (condition) return;
  const std::string text = text::Format(
      "Debug assertion failure. Condition (%s) failed in module '%s' at line number '%lu' of source file '%s'\n\n"
      "Compilation date/time: %s %s\n\n"
      "Press Abort to exit the offending application, any other button continues execution (unpredictable behavior may "
      "occur)\n",
      condition_text.Native(), HlpFileNamePart(sys::ProgramPath()), line, HlpFileNamePart(source.Native()),
      date.Native(), time.Native());
  std::fputs(text.c_str(), stderr);
}

}  // namespace util
