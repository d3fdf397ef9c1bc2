/*
 * Init reads the settings first, since they tell the folder and level of the debug log that it
 * opens next. After that, messages pass through log_, which drops what the level excludes.
 */
#include "common/context/module_context.h"

#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace context {
namespace {

constexpr DWORD kLogSize = 0x140000;
constexpr size_t kLineLength = 87;

}  // namespace

bool CModuleContext::Init() {
  if (!ReadModuleSettings(0, names_.base_key, names_.fallback_log, &settings_)) return false;
  const std::string path = sys::JoinPath(text::ToUtf8(Text(MCXPROP_MODULEDEBUGLOGDIR)), names_.log);
  // Any value but "0" gives level 2, which lets warnings and traces through; level 1 leaves the
  // errors.
  const bool logs_everything = Text(MCXPROP_DEBUGMODE) != u"0";
  if (log_.Open(names_.source, path, kLogSize, logs_everything ? 2 : 1)) WriteStartBanner();
  return true;
}

// Throws std::out_of_range for a name that was not stored, and so for each name before Init.
std::u16string CModuleContext::Text(const char16_t* name) const {
  return settings_.at(name).Text();
}

void CModuleContext::CoLogError(const _com_error& error) {
  log_.WriteError(error, std::u16string(kLineLength, u'#'), std::u16string(kLineLength, u'-'));
}

// Written with Trace, so it appears only at level 2.
void CModuleContext::WriteStartBanner() {
  const std::u16string frame(kLineLength, u'=');
  Trace(frame);
  Trace(u"MCXPROP_MODULEDIR: ........... [%s]", Text(MCXPROP_MODULEDIR));
  Trace(u"MCXPROP_BASEREGKEY: .......... [%s]", Text(MCXPROP_BASEREGKEY));
  Trace(u"MCXPROP_CONFIGREGKEY: ........ [%s]", Text(MCXPROP_CONFIGREGKEY));
  Trace(u"MCXPROP_DEBUGMODE: ........... [%s]", Text(MCXPROP_DEBUGMODE));
  Trace(u"MCXPROP_MODULEDEBUGLOGDIR: ... [%s]", Text(MCXPROP_MODULEDEBUGLOGDIR));
  Trace(frame);
}

}  // namespace context
