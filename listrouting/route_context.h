// What the messages of one face of the list router share: the log, the way to the list server, and the lists'
// addresses, which follow the settings.
#pragma once

#include "common/context/refresh_poller.h"
#include "listrouting/list_server.h"
#include "listrouting/recipient_resolver.h"

namespace listroute {

// How a face calls itself in its log.
struct Face {
  const char* log;
  const char16_t* entry;    // the function that makes its context
  const char16_t* context;  // the context's class
  const char16_t* start;
  const char16_t* refresh;
};

class CLRouteContext {
 public:
  CLRouteContext(std::shared_ptr<context::CModuleContext> module, const Face& face);

  // A list of addresses that cannot be read stays empty until it can. Without a user lookup it has no Exchange
  // addresses.
  void initLRouteContext(com::Ptr<IUserLookups> users = {});

  context::CModuleContext& GetModuleContext() { return *module_; }
  CListsvcSubmitter& submitter() { return submitter_; }
  bool IsListAddress(std::string_view address) const { return resolver_.IsListAddress(address); }

 private:
  void FollowSettings(DWORD refresh_before);
  void GiveBackMail();

  const std::shared_ptr<context::CModuleContext> module_;
  const Face face_;
  CListsvcSubmitter submitter_;
  CRecipientResolver resolver_;
  bool are_lists_current_ = false;
  context::CPoll_CtxRefresh poller_;
};

// The context of an engine that has the list router among its modules.
class CLRouteContextMTA final : public CLRouteContext {
 public:
  static constexpr Face kFace = {"listroute_mta", u"::MTAM_InitContext3", u"CLRouteContextMTA",
                                 u"CLRouteContextMTA::initLRouteContextMTA", u"CLRouteContextMTA::callme"};

  explicit CLRouteContextMTA(std::shared_ptr<context::CModuleContext> module) : CLRouteContext(module, kFace) {}
  void Start() { initLRouteContext(); }
};

// Makes a face's context and starts it. Empty when that fails; the log tells at which step.
template <class Context>
std::unique_ptr<Context> StartContext() {
  constexpr Face kFace = Context::kFace;
  const auto module = std::make_shared<context::CModuleContext>(
      context::ModuleNames{u"software\\orvel\\ql12", "listroute.log", u"QL_LISTROUTE", kFace.log});
  if (!module->Init()) return nullptr;
  module->Trace(kFace.entry);

  std::unique_ptr<Context> context;
  const auto step = [&](std::u16string_view verb, auto body) {
    const std::u16string name = text::Format(u"%s,%s %s", kFace.entry, verb, kFace.context);
    module->Trace(u"%s...", name);
    const bool is_done = SUCCEEDED(module->Attempt(name, body));
    if (is_done) module->Trace(u"%s...ok", name);
    return is_done;
  };
  const bool is_started = step(u"Creating", [&] { context = std::make_unique<Context>(module); }) &&
                          step(u"Initializing", [&] { context->Start(); });
  if (is_started) return context;
  module->Error(u"%s,return[E_FAIL]", kFace.entry);
  return nullptr;
}

}  // namespace listroute
