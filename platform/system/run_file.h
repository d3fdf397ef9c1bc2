// The files in run/ that stand for named things of the installation: locks, events and services. Accounts of the group
// can put links there, and root uses the folder too: sys::File follows none there, and other code opens with
// O_NOFOLLOW.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// Path of the file that stands for `name`, which can be any text. The file's name is short, and shows the end of `name`
// to whoever looks into the folder. Makes the folder when it is missing.
PLATFORM_API std::string RunFilePath(std::string_view kind, std::u16string_view name);

// An installation has one space of names: "Global\X" is "X".
inline std::u16string_view WithoutGlobal(std::u16string_view name) {
  constexpr std::u16string_view kGlobal = u"Global\\";
  return name.starts_with(kGlobal) ? name.substr(kGlobal.size()) : name;
}

}  // namespace sys
