/*
 * Plays any number of modules from one library. Each InitContext binds a new context to the next
 * element of the engine's script, and the later calls find their element through that handle.
 * Answer ends every step but the trial query: it notes the call and then fails, throws or succeeds
 * as the table says.
 */
#include "mta/testing/test_module.h"

#include "mta/module.h"
#include "mta/trial.h"
#include "platform/com/error.h"

namespace mta_testing {
namespace {

// What the engine gets as the module's context and as its message.
struct Context {
  ModuleScript* script;
  size_t index;

  // The element is looked up anew at each call, so changes between messages take effect; at()
  // throws if the list has become too short.
  TestModule& module() const { return script->modules.at(index); }
};

HRESULT Answer(const Context& context, ModuleStep step, std::string_view name) {
  static constexpr const char* kSteps[] = {"InitContext", "InitMessage", "ProcessMessage", "UnInitMessage",
                                           "UnInitContext"};
  const TestModule& module = context.module();
  // The call is noted before anything is thrown, so a failing step shows up in the list as well.
  if (context.script->keeps_calls) {
    context.script->calls.push_back(module.name + ' ' + kSteps[size_t(step)] + std::string(name));
  }
  if (module.raises == step) throw _com_error(E_ACCESSDENIED);
  if (module.throws == step) throw std::runtime_error("test");
  return module.fails == step ? E_FAIL : S_OK;
}

const Context& Get(void* handle) {
  return *static_cast<Context*>(handle);
}

}  // namespace

ModuleScript& ScriptOf(DWORD engine_id) {
  static std::mutex scripts_lock;
  static std::map<DWORD, ModuleScript> scripts;
  // The lock covers only the lookup. The reference stays good after it, since a std::map doesn't
  // move its elements when others are added.
  const std::lock_guard hold(scripts_lock);
  return scripts[engine_id];
}

}  // namespace mta_testing

using namespace mta_testing;

HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  ModuleScript& script = ScriptOf(channels[QLCHAN_ENGINE_ID].ulVal);
  // The remainder starts the list again when an engine makes its contexts anew: with three
  // modules, the fourth context gets element 0. Only success hands the context to the engine; on
  // failure or an exception it is freed here.
  auto created = std::make_unique<Context>(Context{&script, script.next++ % script.modules.size()});
  const HRESULT result = Answer(*created, ModuleStep::kInitContext, "");
  if (SUCCEEDED(result)) *context = created.release();
  return result;
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT*, DWORD flags, IPropertyBag*) {
  *message = context;
  return Answer(Get(context), ModuleStep::kInitMessage, flags & kModuleRefresh ? " refresh" : "");
}

HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag) {
  TestModule& module = Get(message).module();
  for (auto& [name, value] : module.properties) com::Check(bag->Write(name, &value));
  if (module.work) module.work(bag, channels);
  *result = module.result;
  return Answer(Get(message), ModuleStep::kProcessMessage, "");
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  return Answer(Get(message), ModuleStep::kUnInitMessage, "");
}

HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  // Ownership is taken back before Answer, so the context is freed even if that throws.
  const std::unique_ptr<Context> ended(static_cast<Context*>(context));
  return Answer(*ended, ModuleStep::kUnInitContext, "");
}
