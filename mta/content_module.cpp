/*
 * Loads a content module's library and passes the engine's calls on in the form that the module's
 * interface takes. LoadMTAM binds the functions of one version as untyped pointers, and
 * `interface_` then tells each call which type to cast them to. MTAM_IC has to come first, as it
 * fetches the module's context, which MTAM_IM and MTAM_UC hand back. The message pointer that
 * MTAM_IM obtains goes on to MTAM_PM and MTAM_UM. With no library bound, `interface_` is 0 and
 * these calls return E_FAIL.
 */
#include "mta/content_module.h"

#include "mta/bag.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "platform/ado/stream.h"
#include "platform/text/convert.h"

namespace {

// BindFunctions counts down from here. A higher number also needs its own case in each of the
// calls that go by `interface_`.
constexpr int kNewestInterface = 3;

// The functions of the older interfaces. `message` is what the caller brought as ORVEL_MTA_IMessage.
namespace v2 {
using InitContext = HRESULT(void** context, VARIANT* channels);
using InitMessage = HRESULT(void* context, IMessage* mail, void** message, BOOL refresh, VARIANT* channels);
using ProcessMessage = HRESULT(void* message, DWORD* result, VARIANT* channels);
using UnInitMessage = HRESULT(void* message, VARIANT* channels);
using UnInitContext = HRESULT(void* context, VARIANT* channels);
}  // namespace v2
namespace v1 {
using InitContext = HRESULT(void** context);
using InitMessage = HRESULT(void* context, IMessage* mail, void** message, BOOL refresh);
using ProcessMessage = HRESULT(void* message, DWORD* result);
using UnInitMessage = HRESULT(void* message);
using UnInitContext = HRESULT(void* context);
}  // namespace v1

}  // namespace

CMTAModule::CMTAModule(CIMTAContext* log, std::u16string path, std::u16string name)
    : log_(log), path_(std::move(path)), name_(std::move(name)) {
  log_->Trace(u"this[0x%X],CMTAModule::CMTAModule,m_wsmodulename[%s], m_wsmodulepath[%s]", this, name_, path_);
}

bool CMTAModule::LoadMTAM() {
  log_->Trace(u"this[0x%X],CMTAModule::LoadMTAM,m_wsmodulepath[%s]", this, path_);
  // A second load is refused and leaves the library that is there in use; UnLoadMTAM has to come
  // first.
  if (library_.is_loaded()) {
    log_->Error(u"this[0x%X],CMTAModule::LoadMTAM,m_wsmodulepath[%s],CMTAModule object already wrapped around a module",
                this, path_);
    return false;
  }
  std::string reason;
  library_ = sys::Module::Load(text::ToUtf8(path_), &reason);
  if (!library_.is_loaded()) {
    ReportError(text::Format(u"LoadLibrary FAILED,winerr[%lu]", sys::LastError()));
    log_->Error(u"this[0x%X],CMTAModule::LoadMTAM,%S", this, reason);
    return false;
  }
  if (BindFunctions()) {
    log_->Trace(u"this[0x%X],CMTAModule::LoadMTAM,m_wsmodulepath[%s],return[TRUE]", this, path_);
    return true;
  }
  // BindFunctions may have set the version before it found a function missing. Unloading puts it
  // back to 0, so later calls are refused instead of going through a null pointer.
  UnLoadMTAM();
  ReportError(u"return[E_FAIL]");
  return false;
}

// The newest interface that the library has counts, and it has to be complete.
bool CMTAModule::BindFunctions() {
  constexpr const char* kNames[] = {"MTAM_InitContext", "MTAM_InitMessage", "MTAM_ProcessMessage", "MTAM_UnInitMessage",
                                    "MTAM_UnInitContext"};
  for (int version = kNewestInterface; version > 0; --version) {
    // Version 3 looks for MTAM_InitContext3 and so on, while version 1 has the bare names.
    const std::string suffix = version > 1 ? std::to_string(version) : "";
    // All five entries are overwritten in each round, so nothing found for a newer version is left
    // among those of an older one.
    for (int i = 0; i < kFunctionCount; ++i) functions_[size_t(i)] = library_.Find((kNames[i] + suffix).c_str());
    // MTAM_InitContext alone decides the version. A library with MTAM_InitContext3 but no
    // MTAM_ProcessMessage3 is refused, even if its functions of version 2 are complete.
    if (!functions_[kInitContext]) continue;
    log_->Trace(u"this[0x%X],%S%S function export found", this, kNames[kInitContext], suffix);
    interface_ = version;
    // The next three functions are optional and have no version in their names. Without them the
    // module isn't asked to look ahead, takes no trials and counts as one that may turn mail away.
    look_ahead_ = library_.Find("MTAM_LookAhead");
    auto* const takes_trials = library_.Find<decltype(MTAM_TakesTrials)>("MTAM_TakesTrials");
    // Asked once, before the module has a context, and the answer is kept until it is unloaded.
    takes_trials_ = takes_trials && takes_trials();
    may_turn_away_ = library_.Find<decltype(MTAM_MayTurnAway)>("MTAM_MayTurnAway");
    if (std::find(functions_.begin(), functions_.end(), nullptr) == functions_.end()) return true;
    ReportError(text::Format(u"Failed to find one of the plug-in interface v%d export functions.", version));
    return false;
  }
  ReportError(u"Does not seem to be a valid plug-in.");
  return false;
}

// For the administrator, too.
void CMTAModule::ReportError(std::u16string_view text) {
  // The text is an argument and not part of the format, so a percent sign in it does no harm.
  constexpr std::u16string_view kFormat = u"this[0x%X],CMTAModule::LoadMTAM,m_wsmodulepath[%s],%s";
  log_->Error(kFormat, this, path_, text);
  log_->WriteAdminLog(kLogError, 1, kFormat, this, path_, text);
}

// The pointers lead into the library and must not outlive it. Version 0 makes RefuseCall answer
// from now on.
void CMTAModule::UnLoadMTAM() {
  library_ = {};
  interface_ = 0;
  functions_ = {};
  look_ahead_ = nullptr;
  takes_trials_ = false;
  may_turn_away_ = nullptr;
}

// Does nothing for a module without this function. It just reads members that were set while
// loading and by MTAM_IC, so those must be finished before other threads call it.
void CMTAModule::LookAhead(IPropertyBag* bag) const {
  if (look_ahead_) reinterpret_cast<decltype(MTAM_LookAhead)*>(look_ahead_)(context_, bag);
}

// The module writes its context through the pointer to `context_`. Version 1 isn't given the
// channels.
HRESULT CMTAModule::MTAM_IC(VARIANT* channels) {
  switch (interface_) {
    case 3:
      return Get<decltype(MTAM_InitContext3)>(kInitContext)(&context_, channels, 0, 0);
    case 2:
      return Get<v2::InitContext>(kInitContext)(&context_, channels);
    case 1:
      return Get<v1::InitContext>(kInitContext)(&context_);
  }
  return RefuseCall(u"MTAM_IC");
}

HRESULT CMTAModule::MTAM_IM(void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  if (interface_ == 3) {
    return Get<decltype(MTAM_InitMessage3)>(kInitMessage)(context_, message, channels, flags, bag);
  }
  // Has to be tested before the bag is read: the choice at the end takes whatever isn't 2 for
  // version 1 and would call a null function.
  if (interface_ == 0) return RefuseCall(u"MTAM_IM");

  com::Variant value;
  const HRESULT read = bag->Read(ORVEL_MTA_IMessage, &value, nullptr);
  const auto mail = value.Object<IMessage>();
  // Empty both when the read failed and when the value is no IMessage, so the logged HRESULT can
  // be a success.
  if (!mail) {
    log_->Error(u"this[0x%X],CMTAModule::MTAM_IM[%s],Failed to Read IMessage from pBag,HRESULT[0x%X],return[E_FAIL]",
                this, path_, read);
    return E_FAIL;
  }
  // The older interfaces know a single flag, so the other bits of `flags` don't reach them.
  const BOOL refresh = (flags & kModuleRefresh) != 0;
  return interface_ == 2 ? Get<v2::InitMessage>(kInitMessage)(context_, mail.get(), message, refresh, channels)
                         : Get<v1::InitMessage>(kInitMessage)(context_, mail.get(), message, refresh);
}

// Versions 1 and 2 don't get the bag; their verdict comes back through `result` and the HRESULT
// alone.
HRESULT CMTAModule::MTAM_PM(void* message, DWORD* result, VARIANT* channels, IPropertyBag* bag) {
  switch (interface_) {
    case 3:
      return Get<decltype(MTAM_ProcessMessage3)>(kProcessMessage)(message, result, channels, 0, bag);
    case 2:
      return Get<v2::ProcessMessage>(kProcessMessage)(message, result, channels);
    case 1:
      return Get<v1::ProcessMessage>(kProcessMessage)(message, result);
  }
  return RefuseCall(u"MTAM_PM");
}

// Takes the pointer that MTAM_IM obtained for this message, not the module's context.
HRESULT CMTAModule::MTAM_UM(void* message, VARIANT* channels, IPropertyBag* bag) {
  switch (interface_) {
    case 3:
      return Get<decltype(MTAM_UnInitMessage3)>(kUnInitMessage)(message, channels, 0, bag);
    case 2:
      return Get<v2::UnInitMessage>(kUnInitMessage)(message, channels);
    case 1:
      return Get<v1::UnInitMessage>(kUnInitMessage)(message);
  }
  return RefuseCall(u"MTAM_UM");
}

HRESULT CMTAModule::MTAM_UC(VARIANT* channels) {
  switch (interface_) {
    case 3:
      return Get<decltype(MTAM_UnInitContext3)>(kUnInitContext)(context_, channels, 0, 0);
    case 2:
      return Get<v2::UnInitContext>(kUnInitContext)(context_, channels);
    case 1:
      return Get<v1::UnInitContext>(kUnInitContext)(context_);
  }
  return RefuseCall(u"MTAM_UC");
}

// Reached while no library is bound: before a load, after a failed one or after UnLoadMTAM.
HRESULT CMTAModule::RefuseCall(const char16_t* call) {
  log_->Error(u"this[0x%X],CMTAModule::%s[%s],Module not init or object in inconsistent state, return[E_FAIL]", this,
              call, path_);
  return E_FAIL;
}
