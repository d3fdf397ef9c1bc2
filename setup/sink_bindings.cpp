/*
 * Keeps the registry values that bind an SMTP event, by name, to the class ID of a sink, all under
 * one key below the product's. BindSinks walks the table of sinks and fills gaps, AddSink and
 * RemoveSink change the single entry that SinkOf finds, and AreSinksBound only reads. Except for
 * removal, each asks IsDue, which reads the registry afresh, so the answer can change between
 * calls.
 */
#include "setup/sink_bindings.h"

#include <stdexcept>

#include "mta/mta.h"
#include "platform/smtp/events.h"
#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "sinks/sinks.h"

namespace setup {
namespace {

constexpr struct Sink {
  EngineId engine;
  const char16_t* event;
  CLSID id;
} kSinks[] = {
    {kSourceEndOfData, smtp::kDataEvent, CLSID_DataSink},
    {kSourceSubmission, smtp::kSubmissionEvent, CLSID_SubmissionSink},
    {kSourceOutbound, smtp::kOutboundEvent, CLSID_OutboundSink},
};

// The engine's number in decimal is the name of a value, whose text names a subkey; a value at
// index 0 there counts as a module. An absent or empty name ends the test before a path without a
// subkey is built.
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

bool IsDue(const std::u16string& product_key, const Sink& sink) {
  return IsRegistered(sink.id) && HasModule(product_key + u"\\Engines", sink.engine);
}

void Check(DWORD error) {
  if (error != ERROR_SUCCESS) throw std::runtime_error("The sinks' bindings: " + text::ToUtf8(sys::ErrorText(error)));
}

// Removal comes through here too, so even RemoveSink can leave a new, empty key behind.
sys::RegKey CreateBindings(const std::u16string& product_key) {
  sys::RegKey bindings;
  Check(bindings.Create(sys::RegRoot::kLocalMachine, product_key + kEventBindings));
  return bindings;
}

// Null for a name that is no event here.
const Sink* SinkOf(std::string_view name) {
  const auto found =
      std::ranges::find_if(kSinks, [name](const Sink& sink) { return text::ToUtf8(sink.event) == name; });
  // Points into the static table, so it stays valid and nobody frees it.
  return found == std::end(kSinks) ? nullptr : found;
}

}  // namespace

void BindSinks(const std::u16string& product_key) {
  const sys::RegKey bindings = CreateBindings(product_key);
  for (const Sink& sink : kSinks) {
    // A value that names another class stays as well, and AreSinksBound then answers false while
    // the sink is due.
    if (IsDue(product_key, sink) && !bindings.Text(sink.event))
      Check(bindings.SetText(sink.event, sys::GuidText(sink.id)));
  }
}

bool AreSinksBound(const std::u16string& product_key) {
  sys::RegKey bindings;
  bindings.Open(sys::RegRoot::kLocalMachine, product_key + kEventBindings);
  return std::ranges::all_of(kSinks, [&](const Sink& sink) {
    // A sink that is not due passes, so with none due the answer is true.
    return !IsDue(product_key, sink) || sys::ParseGuid<char16_t>(bindings.Text(sink.event).value_or(u"")) == sink.id;
  });
}

std::string BinderFile() {
  return sys::JoinPath(sys::InstallationFolder(), "sinkbinder.exe.jdb");
}

int InstanceOf(std::string_view name) {
  const std::optional<std::string> instance = sys::ReadIniValue(BinderFile(), name, kInstanceKey);
  // Without the entry the only instance is assumed. Text without a number, such as "abc", gives 0,
  // which AddSink refuses.
  return instance ? std::atoi(instance->c_str()) : kOnlyInstance;
}

void AddSink(const std::u16string& product_key, std::string_view name) {
  const Sink* const sink = SinkOf(name);
  if (!sink) return;
  if (const int instance = InstanceOf(name); instance != kOnlyInstance)
    throw std::runtime_error(text::Format("%s names the instance %d, which does not exist", BinderFile(), instance));
  // Unlike BindSinks this replaces an existing binding. A sink that is not due is passed over
  // without an error.
  if (IsDue(product_key, *sink)) Check(CreateBindings(product_key).SetText(sink->event, sys::GuidText(sink->id)));
}

void RemoveSink(const std::u16string& product_key, std::string_view name) {
  const Sink* const sink = SinkOf(name);
  if (!sink) return;
  const DWORD error = CreateBindings(product_key).DeleteValue(sink->event);
  // A binding that is already gone counts as removed, so removing twice succeeds.
  if (error != ERROR_FILE_NOT_FOUND) Check(error);
}

}  // namespace setup
