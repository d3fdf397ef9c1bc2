// A content module whose answers come from a test's table. An engine may have any number of them: they are the elements
// of one list, in the order of the chain.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/com/interfaces.h"

namespace mta_testing {

enum class ModuleStep { kInitContext, kInitMessage, kProcessMessage, kUnInitMessage, kUnInitContext };

struct TestModule {
  std::string name;
  DWORD result = 0;                                                       // bits of ModuleResult
  std::vector<std::pair<const char16_t*, com::Variant>> properties = {};  // that it gives the message

  std::optional<ModuleStep> fails = {};   // with E_FAIL
  std::optional<ModuleStep> raises = {};  // a COM error
  std::optional<ModuleStep> throws = {};  // something else

  std::function<void(IPropertyBag* bag, VARIANT* channels)> work = {};  // done while it processes a message
  DWORD index = 20;  // none may be lower than that of the module before
};

struct ModuleScript {
  std::vector<TestModule> modules;      // may be changed between messages, but for their number
  std::vector<std::string> calls = {};  // what the engine called: "spf ProcessMessage", "spf InitMessage refresh"
  bool keeps_calls = true;
  size_t next = 0;  // the module whose context is made next
};

// Of the engine with this id.
PLATFORM_API ModuleScript& ScriptOf(DWORD engine_id);

}  // namespace mta_testing
