#include "common/util/module.h"

#include "platform/text/format.h"

namespace util {

int CHlpModule::Attach(const sys::Module& module) {
  if (module_.is_loaded() || !module.is_loaded()) return 0;
  module_ = module;
  return 1;
}

int CHlpModule::LoadA(const TextArg& path) {
  return !module_.is_loaded() && !path.empty() && Attach(sys::Module::Load(path.Native()));
}

int CHlpModule::LoadStringA(DWORD id, std::string& text) const {
  const std::optional<std::string> found = module_.Text(id);
  if (found)
    TextOut(&text).SetNative(*found);
  else if (module_.is_loaded())
    text = text::Format("String resource id '%lu' not found in module '%s'", id, module_.path());
  else
    text = text::Format("No module loaded for resource id '%lu'", id);
  return found.has_value();
}

}  // namespace util
