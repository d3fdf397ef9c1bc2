// The functions that the engine calls. None of them lets an exception through, and none fails: a module that cannot do
// its work has no verdict, and says so in its log. Only of a mail that nobody can read whole the engine hears at once.
#include "modules/framework/file_version.h"
#include "modules/framework/findings.h"
#include "modules/framework/guard.h"
#include "modules/framework/module_context.h"
#include "modules/framework/turns_away.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"

namespace framework {
namespace {

// The module as one engine knows it: its context, and its message as well.
class Instance {
 public:
  Instance() : module_(kModule.log_name) {}
  ~Instance();

  bool Start(VARIANT* channels);
  void LookAhead(IPropertyBag* bag) const {
    if (looks_ahead_) looks_ahead_->LookAhead(bag);
  }
  bool MayTurnAway() const {
    const auto* const context = dynamic_cast<const TurnsAway*>(context_.get());
    return needs_refresh_ || !context || context->MayTurnAway();
  }
  void InitMessage(DWORD flags, IPropertyBag* bag);
  HRESULT ProcessMessage(DWORD* result, VARIANT* channels, IPropertyBag* bag);
  void UnInitMessage();

 private:
  template <class... T>
  void Log(const char16_t* line, const T&... values) {
    if (*line) module_.logger().WriteInfoF(line, values...);
  }
  template <class... T>
  void Log(const Lines& lines, const T&... values) {
    for (const char16_t* line : lines) Log(line, values...);
  }
  template <class Step>
  HRESULT Guard(const char16_t* function, Step step, int line = __builtin_LINE()) {
    return framework::Guard(module_.logger(), function, step, line);
  }
  void ReadSettings();
  void RefreshConfig();

  CModuleObject module_;
  std::unique_ptr<CModuleContext> context_;
  LooksAhead* looks_ahead_ = nullptr;  // the context, if it does
  bool has_settings_ = false;          // until then the context sees no message
  bool needs_refresh_ = false;
};

// A database that is locked at the start must not cost the module its life: it waits for its settings.
bool Instance::Start(VARIANT* channels) {
  HRESULT result = Guard(u"MTAM_InitContext3", [&] {
    context_ = NewModuleContext(module_);
    looks_ahead_ = dynamic_cast<LooksAhead*>(context_.get());
    Log(kModule.start, kModule.display_name, CModuleFileVersion().ToString());
    context_->Init(channels);
    Log(kModule.started);
  });
  if (FAILED(result)) return false;
  result = Guard(u"MTAM_InitContext3", [&] { ReadSettings(); });
  if (IsDatabaseFailure(result)) needs_refresh_ = true;
  return has_settings_ || needs_refresh_;
}

void Instance::ReadSettings() {
  needs_refresh_ = !context_->RefreshConfig();
  has_settings_ = true;
}

Instance::~Instance() {
  if (!context_) return;
  Log(kModule.end, kModule.display_name);
  context_.reset();
  Log(kModule.ended);
}

void Instance::InitMessage(DWORD flags, IPropertyBag* bag) {
  Guard(u"MTAM_InitMessage3", [&] {
    if (!module_.logger().is_enabled()) return;
    Log(kModule.message);
    com::Variant id;
    const bool has_id = SUCCEEDED(bag->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr)) && !id.Text().empty();
    Log(has_id ? kModule.message_id : kModule.no_message_id, id.Text());
  });
  needs_refresh_ |= (flags & kModuleRefresh) != 0;
  Log(needs_refresh_ ? kModule.refreshed : kModule.not_refreshed);
  if (needs_refresh_) RefreshConfig();
  if (has_settings_) Guard(u"MTAM_InitMessage3", [&] { context_->BindMessage(bag); });
  Log(kModule.message_ready);
}

// As long as the database cannot be read, the old settings hold and the change is not forgotten.
void Instance::RefreshConfig() {
  const HRESULT result = Guard(u"MTAM_InitMessage3", [&] {
    context_->db_config().Refresh();
    ReadSettings();
  });
  if (FAILED(result)) needs_refresh_ = IsDatabaseFailure(result);
}

// A hit is reported whole or not at all: without the module's name no action follows.
HRESULT Instance::ProcessMessage(DWORD* result, VARIANT* channels, IPropertyBag* bag) {
  if (!has_settings_ || context_->SkipsMessage()) return S_OK;
  Log(kModule.processing);
  ModuleVerdict verdict;
  bool is_hit = false;
  const HRESULT judged =
      Guard(u"MTAM_ProcessMessage3", [&] { is_hit = context_->ProcessMessage(bag, channels, &verdict); });
  if (is_hit) {
    const HRESULT reported = Guard(u"MTAM_ProcessMessage3", [&] {
      const DWORD bits = context_->WriteVerdict(bag, verdict);
      context_->MarkMessage(bag, true);
      *result = bits;
    });
    is_hit = SUCCEEDED(reported);
    if (!is_hit) bag->Write(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, nullptr);
  }
  if (!is_hit) Guard(u"MTAM_ProcessMessage3", [&] { context_->MarkMessage(bag, false); });
  Log(kModule.processed);
  return judged == kUnreadableMail ? judged : S_OK;
}

void Instance::UnInitMessage() {
  Log(u">> Message Uninitialization");
  if (has_settings_) Guard(u"MTAM_UnInitMessage3", [&] { context_->ResetMessage(); });
  context_->message().Clear();
  Log(u"<< Message Uninitialization");
  Log(kDashes);
}

// A module whose start failed does nothing.
template <class Step>
HRESULT Run(void* handle, Step step) {
  com::Guard([&] {
    if (handle) step(*static_cast<Instance*>(handle));
    return S_OK;
  });
  return S_OK;
}

}  // namespace
}  // namespace framework

using framework::Instance;

HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  com::Guard([&] {
    auto instance = std::make_unique<Instance>();
    if (instance->Start(channels)) *context = instance.release();
    return S_OK;
  });
  return S_OK;
}

void MTAM_LookAhead(void* context, IPropertyBag* bag) {
  framework::Run(context, [&](Instance& instance) { instance.LookAhead(bag); });
}

bool MTAM_MayTurnAway(void* context) {
  return !context || static_cast<const Instance*>(context)->MayTurnAway();
}

bool MTAM_TakesTrials() {
  return framework::kModule.takes_trials;
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT*, DWORD flags, IPropertyBag* bag) {
  *message = context;
  return framework::Run(context, [&](Instance& instance) { instance.InitMessage(flags, bag); });
}

HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag) {
  HRESULT judged = S_OK;
  framework::Run(message, [&](Instance& instance) { judged = instance.ProcessMessage(result, channels, bag); });
  return judged;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  return framework::Run(message, [](Instance& instance) { instance.UnInitMessage(); });
}

HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  return framework::Run(context, [](Instance& instance) { delete &instance; });
}
