#include "modules/framework/file_version.h"

#include <dlfcn.h>

#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/text/format.h"

namespace framework {
namespace {

// This code is part of the module, so its own address tells which library that is.
std::string OwnLibrary() {
  static const char here = 0;
  Dl_info info;
  return dladdr(&here, &info) ? sys::FileNameOf(info.dli_fname) : "";
}

}  // namespace

CModuleFileVersion::CModuleFileVersion() {
  const sys::Module library = sys::Module::Load(OwnLibrary());
  if (const WORD* const version = library.Version()) std::copy_n(version, std::size(numbers_), numbers_);
}

std::u16string CModuleFileVersion::ToString() const {
  return text::Format(u"%d.%d.%d.%d", numbers_[0], numbers_[1], numbers_[2], numbers_[3]);
}

}  // namespace framework
