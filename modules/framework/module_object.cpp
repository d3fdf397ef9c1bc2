/*
 * Gives a module its log and its report texts. String tables are opened when a text is first asked
 * for, stay open in sections_, and are closed by the destructor while the logger still exists to
 * take warnings.
 */
#include "modules/framework/module_object.h"

#include "modules/framework/reg_config.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace framework {

// Without a log folder in the settings the installation folder serves. A missing Debug value
// counts as 1 and turns logging on; 0 turns it off.
CModuleLogger CreateLogger(const std::string& name) {
  const OrvelRegConfig config;
  const auto folder = config.ReadLogDir();
  const LONG debug = LONG(config.ReadNumber(u"Debug").value_or(1));
  return {folder ? text::ToUtf8(*folder) : CModuleObject::GetModuleFolder(), name, debug >= 1};
}

CModuleObject::CModuleObject(std::string_view name)
    : logger_(CreateLogger(name.empty() ? "QLUnamedModule" : std::string(name))) {}

CModuleObject::~CModuleObject() {
  for (const auto& [name, section] : sections_) {
    if (!VeskUninit(section.table)) logger_.WriteWarningF(u"Failed to uninitialize ZOR handle (id: %s)", name);
  }
}

std::string CModuleObject::GetModuleFolder() {
  return sys::InstallationFolder();
}

std::u16string CModuleObject::FindReportString(const std::u16string& section_name, const std::u16string& key) {
  Section* const section = section_name.empty() || key.empty() ? nullptr : OpenSection(section_name);
  if (!section) return {};
  std::u16string& text = section->texts[key];
  char16_t buffer[4096];
  // An empty entry counts as not read, so a text that wasn't found is looked up again at the next
  // call.
  if (text.empty() && VeskLoadStringW(section->table, key.c_str(), buffer, std::size(buffer))) text = buffer;
  return text;
}

CModuleObject::Section* CModuleObject::OpenSection(const std::u16string& name) {
  const auto open = sections_.find(name);
  if (open != sections_.end()) return &open->second;
  StringTable* table = nullptr;
  if (!VeskInitW(&table, name.c_str(), text::FromUtf8(GetModuleFolder()).c_str())) {
    logger_.WriteWarningF(u"Failed to initialize ZOR (%s)...", name);
    return nullptr;
  }
  // Only opened tables are stored, so a failed one is tried again. The pointer stays valid when
  // more sections are added, as map elements don't move.
  return &sections_.emplace(name, Section{table, {}}).first->second;
}

}  // namespace framework
