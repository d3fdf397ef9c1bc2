/*
 * Turns the values of an engine's registry key into modules sorted by index. A value is read as
 * text, may get another name from the context strings, and is split into index and library; a
 * malformed or empty one is logged and skipped, so one bad entry does not cost the others. Only a
 * key that can't be opened gives nothing, while a key without usable values gives an empty list.
 */
#include "mta/module_list.h"

#include "platform/com/variant.h"
#include "platform/system/registry.h"

namespace {

// The index and the library of a definition; false when it has no index above 0.
bool ParseDefinition(std::u16string_view definition, CPlugIn* module, CIMTAContext* context) {
  const auto refuse = [&](std::u16string_view reason) {
    context->Error(u"::InputEnginePlugInList,Incorrect PlugIn Definition Value (%s) [%s][%s]", reason, module->name,
                   definition);
    return false;
  };
  const size_t separator = definition.find(u';');
  if (separator == definition.npos) return refuse(u"delimeter not present");
  // Only the first semicolon divides: "20;a;b" gives index 20 and library "a;b".
  const com::Variant digits(definition.substr(0, separator));
  com::Variant index;
  if (FAILED(VariantChangeType(&index, &digits, 0, VT_UI4))) return refuse(u"plugin index not found");
  if (index.ulVal == 0) return refuse(u"plugin index is less than 0");
  module->index = index.ulVal;
  module->library = definition.substr(separator + 1);
  return true;
}

}  // namespace

std::optional<std::vector<CPlugIn>> EnumPlugIns(const std::u16string& engine_path, CIMTAContext* context,
                                                CContextStrings* strings) {
  context->Trace(u"Opening Engine[%s]...", engine_path);
  sys::RegKey engine;
  if (const DWORD error = engine.Open(sys::RegRoot::kLocalMachine, engine_path); error != ERROR_SUCCESS) {
    context->Error(
        u"CMTAEngine::EnumPlugIns,Failed to open Engine Definition Key [%s],GetLastError[%lu],return[E_FAIL]",
        engine_path, error);
    return std::nullopt;
  }
  context->Trace(u"Opening Engine[%s]...ok", engine_path);

  std::vector<CPlugIn> modules;
  // Reused for each value. A refused definition leaves the index and library of an earlier one in
  // it, which does no harm because only a parsed module is copied to the list.
  CPlugIn module;
  DWORD type = 0;
  for (DWORD i = 0; engine.EnumValue(i, &module.name, &type) == ERROR_SUCCESS; ++i) {
    const std::u16string definition = engine.Text(module.name).value_or(u"");
    if (module.name.empty() || definition.empty()) {
      context->Warning(u"Empty plugin entry (possibly default entry) found ... skipping");
      continue;
    }
    const std::u16string name = strings->GetAlternatePluginName(definition);
    // Must come after the value was read by its registry name, and before the parsing, whose error
    // lines show this name.
    if (!name.empty()) module.name = name;
    if (ParseDefinition(definition, &module, context)) modules.push_back(module);
  }
  context->Trace(u"Enumerating plug-ins...ok");
  // Modules with the same index run in the order in which they were entered.
  std::stable_sort(modules.begin(), modules.end(), [](const auto& a, const auto& b) { return a.index < b.index; });
  return modules;
}
