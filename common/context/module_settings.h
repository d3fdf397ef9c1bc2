// What a component of the suite finds out about itself when it starts: its folder, its registry keys, whether it logs
// everything, and where.
#pragma once

#include <map>
#include <string>

#include "platform/com/interfaces.h"
#include "platform/com/variant.h"
#include "platform/text/format.h"

// The root of the settings' names, and the names that components share. The values are texts where nothing else is
// said.
#define MODULE_SETTING(name) u"http://schemas.quillon/context/" name
constexpr char16_t ContextNamespace[] = MODULE_SETTING("");
constexpr char16_t MCXPROP_MODULEHANDLE[] = MODULE_SETTING("module_handle");  // VT_UI4, a handle's id
constexpr char16_t MCXPROP_MODULEDIR[] = MODULE_SETTING("module_directory");
constexpr char16_t MCXPROP_BASEREGKEY[] = MODULE_SETTING("module_baseregkey");      // below HKEY_LOCAL_MACHINE
constexpr char16_t MCXPROP_CONFIGREGKEY[] = MODULE_SETTING("module_configregkey");  // its subkey "config"
constexpr char16_t MCXPROP_DEBUGMODE[] = MODULE_SETTING("debug_mode");              // VT_UI4, 0 for errors only
constexpr char16_t MCXPROP_MODULEDEBUGLOGDIR[] = MODULE_SETTING("module_debugdirectory");
constexpr char16_t MCXPROP_MODULEDEBUGLOGFILE[] = MODULE_SETTING("module_debuglogfile");
constexpr char16_t MCXPROP_ARCHIVEFAILEDITEMS[] = MODULE_SETTING("archive_failed_items");  // VT_UI4
constexpr char16_t MCXPROP_USERMODE[] = MODULE_SETTING("user_mode");
#undef MODULE_SETTING

namespace context {

using ModuleSettings = std::map<std::u16string, com::Variant>;

// Adds the first six settings. `base_key` serves when registrykey.ini names none. What is missing is
// told in the fallback log; false when the config key cannot be opened.
bool ReadModuleSettings(DWORD module_handle, std::u16string_view base_key, const std::string& fallback_log,
                        ModuleSettings* settings);

// For what happens before a component's own log is open: appends a line to a file of that name in the log folder. False
// when it cannot be written.
bool LogToFallbackFile(const std::string& name, std::string_view line);

}  // namespace context
