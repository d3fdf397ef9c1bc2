#include "platform/system/run_file.h"

#include <sys/stat.h>

#include <charconv>

#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/types.h"

namespace sys {
namespace {

constexpr size_t kShownUnits = 32;

// FNV-1a: the same in every process, whatever it was built with.
ULONGLONG HashOf(std::u16string_view name) {
  ULONGLONG hash = 0xCBF29CE484222325;
  for (const char16_t unit : name) {
    hash = (hash ^ (unit & 0xFF)) * 0x100000001B3;
    hash = (hash ^ (unit >> 8)) * 0x100000001B3;
  }
  return hash;
}

bool IsPlain(char16_t unit) {
  return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9') ||
         unit == u'-' || unit == u'.';
}

}  // namespace

std::string RunFilePath(std::string_view kind, std::u16string_view name) {
  char digits[16];
  char* const end = std::to_chars(digits, digits + sizeof digits, HashOf(name), 16).ptr;
  std::string file(kind);
  file.append(1, '-').append(digits + 0, end).append(1, '-');
  for (const char16_t unit : name.substr(name.size() - std::min(name.size(), kShownUnits))) {
    file += IsPlain(unit) ? char(unit) : '_';
  }
  const std::string folder = RunFolder();
  mkdir(folder.c_str(), 0770);  // as open as the files in it; whoever opens one notices a failure
  return JoinPath(folder, file);
}

}  // namespace sys
