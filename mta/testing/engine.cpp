/*
 * Brings up an engine through the registry and drives it through MTA_INTERFACE. The installation
 * comes first, as it holds the links to the test modules; TestEngine then writes the list of
 * modules, stores their script and starts the engine, and TestMessage hands it a mail in a memory
 * stream. List and script belong to an engine id, so a second TestEngine with the same id replaces
 * those of the first.
 */
#include "mta/testing/engine.h"

#include <filesystem>

#include "outside/relayproxy/relayproxy.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace mta_testing {
namespace {

const std::u16string kProduct = u"SOFTWARE\\Orvel\\QL15\\";

sys::RegKey Open(const std::u16string& path) {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, kProduct + path) != ERROR_SUCCESS) {
    throw std::runtime_error("no registry key " + text::ToUtf8(path));
  }
  return key;
}

}  // namespace

EngineInstallation::EngineInstallation() {
  // The lists in the registry name these libraries with .dll, though the files end in .so.
  for (const char* module : {"test_module.so", "old_module1.so", "old_module2.so", "torn_module.so"}) {
    std::filesystem::create_symlink(sys::JoinPath(TEST_MODULES, module), sys::JoinPath(folder(), module));
  }
}

std::string EngineInstallation::Log() const {
  return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "mta.orvel_log.txt")).value_or("");
}

void EngineInstallation::LogAll() const {
  Open(u"Config").SetNumber(u"Debug", 1);
}

void EngineInstallation::Refresh() const {
  com::Check(CTriggerRefresh().triggerGlobalRefresh());
}

TestEngine::TestEngine(std::vector<TestModule> modules, DWORD id, const std::vector<std::string>& libraries) : id_(id) {
  const std::u16string engine = Open(u"Engines").Text(text::Format(u"%lu", id)).value_or(u"");
  const std::u16string path = kProduct + u"Engines\\" + engine;
  // Entries of an earlier engine with this id would otherwise stay in the list and run too.
  sys::DeleteRegKey(sys::RegRoot::kLocalMachine, path);
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, path);
  for (const TestModule& module : modules)
    key.SetText(text::FromUtf8(module.name), text::Format(u"%lu;test_module.dll", module.index));
  // With 30 they come behind modules that keep the default index of 20; one with an index above 30
  // would run after them.
  for (const std::string& library : libraries)
    key.SetText(text::FromUtf8(library), text::Format(u"30;%S.dll", library));
  // The names were needed above, so the move waits until here. It can't wait longer: MTA_Init
  // makes the contexts, and each takes its element from this script.
  ScriptOf(id) = {.modules = std::move(modules)};
  started_ = MTA_INTERFACE::MTA_Init(&context_, id);
}

TestEngine::~TestEngine() {
  MTA_INTERFACE::MTA_Uninit(context_);
}

TestMessage::TestMessage(const TestEngine& engine, const Mail& mail)
    : stream_(com::NewMemoryStream(mail.text)), message_(engine.context()) {
  message_.SetSender(mail.sender.c_str(), 1);
  for (const std::string& recipient : mail.recipients) message_.AddRecipient(recipient.c_str(), 1);
  message_.SetIStream(stream_.get());
}

std::string TestMessage::Text() const {
  std::string text;
  com::ReadAll(stream_.get(), &text);
  return text;
}

com::Variant TestMessage::Get(const char16_t* property) {
  com::Variant value;
  message_.getProp(property, &value);
  return value;
}

}  // namespace mta_testing
