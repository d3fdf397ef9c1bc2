#include "common/util/path.h"

#include "platform/system/installation.h"
#include "platform/system/path.h"

namespace util {
namespace {

template <class Char>
int SiblingPath(const Char* file_name, const Char* extension, std::basic_string<Char>& path, const TextArg& module) {
  std::basic_string<Char> sibling;
  const std::string file = module.empty() ? sys::ProgramPath() : sys::ModulePath(module.Native());
  TextOut(&sibling).SetNative(sys::JoinPath(sys::InstallationFolder(), sys::FileNameOf(file)));
  if (!HlpReplacePathParts(sibling, file_name, extension)) return 0;
  path = std::move(sibling);
  return 1;
}

}  // namespace

int GetModuleSiblingPathA(const char* file_name, const char* extension, std::string& path, std::string_view module) {
  return SiblingPath(file_name, extension, path, module);
}
int GetModuleSiblingPathW(const char16_t* file_name, const char16_t* extension, std::u16string& path,
                          std::u16string_view module) {
  return SiblingPath(file_name, extension, path, module);
}

}  // namespace util
