/*
 * Answers from the registry whether an engine is listed under the product's Engines key and its
 * own key holds at least one value.
 */
#include "command/product.h"

#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"

bool HasFilters(EngineId source) {
  const std::u16string engines_key = sys::ProductKey() + u"\\Engines";
  sys::RegKey engines, modules;
  engines.Open(sys::RegRoot::kLocalMachine, engines_key);
  // An engine that isn't listed gives an empty name, and then no second key is opened.
  const std::u16string engine = engines.Text(text::Format(u"%lu", source)).value_or(u"");
  std::u16string name;
  DWORD type = 0;
  return !engine.empty() && modules.Open(sys::RegRoot::kLocalMachine, engines_key + u"\\" + engine) == 0 &&
         modules.EnumValue(0, &name, &type) == 0;
}
