#include <stdexcept>

#include "mta/mta.h"
#include "platform/smtp/events.h"
#include "platform/system/error.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "setup/setup.h"
#include "sinks/sinks.h"

namespace setup {
namespace {

constexpr struct {
  EngineId engine;
  const char16_t* event;
  CLSID sink;
} kSinks[] = {
    {kSourceEndOfData, smtp::kDataEvent, CLSID_DataSink},
    {kSourceSubmission, smtp::kSubmissionEvent, CLSID_SubmissionSink},
    {kSourceOutbound, smtp::kOutboundEvent, CLSID_OutboundSink},
};

bool HasModule(const std::u16string& engines_key, EngineId id) {
  sys::RegKey engines, engine;
  engines.Open(sys::RegRoot::kLocalMachine, engines_key);
  const std::u16string name = engines.Text(text::Format(u"%lu", id)).value_or(u"");
  std::u16string module;
  DWORD type = 0;
  return !name.empty() && engine.Open(sys::RegRoot::kLocalMachine, engines_key + u"\\" + name) == ERROR_SUCCESS &&
         engine.EnumValue(0, &module, &type) == ERROR_SUCCESS;
}

bool IsRegistered(const CLSID& id) {
  return sys::RegKey().Open(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(id)) == ERROR_SUCCESS;
}

}  // namespace

void BindSinks(const std::u16string& product_key) {
  sys::RegKey bindings;
  DWORD error = bindings.Create(sys::RegRoot::kLocalMachine, product_key + kEventBindings);
  for (const auto& [engine, event, sink] : kSinks) {
    const bool is_due = IsRegistered(sink) && HasModule(product_key + u"\\Engines", engine) && !bindings.Text(event);
    if (error == ERROR_SUCCESS && is_due) error = bindings.SetText(event, sys::GuidText(sink));
  }
  if (error != ERROR_SUCCESS) throw std::runtime_error("The sinks' bindings: " + text::ToUtf8(sys::ErrorText(error)));
}

}  // namespace setup
