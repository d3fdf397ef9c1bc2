// The recipient check stops mail for local addresses that nobody has. These are the functions that the engine calls.
#include "modules/recipcheck/message.h"
#include "mta/module.h"
#include "mta/trial.h"
#include "platform/com/error.h"

using recipcheck::CRecipientCheckContext;
using recipcheck::CRecipientCheckMessage;

namespace {

template <class Object, class Step>
HRESULT With(void* handle, Step step) {
  return handle ? com::Guard([&] { return step(static_cast<Object*>(handle)); }) : E_FAIL;
}

}  // namespace

HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  return com::Guard([&] {
    auto* const created = new CRecipientCheckContext;
    *context = created;
    return created->InitContext(channels);
  });
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  return With<CRecipientCheckContext>(context, [&](auto* its_context) {
    auto created = std::make_unique<CRecipientCheckMessage>(*its_context);
    const HRESULT result = created->InitMessage(channels, flags, bag);
    *message = SUCCEEDED(result) ? created.release() : nullptr;  // after a failure the engine ends no message
    return result;
  });
}

HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag) {
  return With<CRecipientCheckMessage>(message, [&](auto* it) { return it->ProcessMessage(result, channels, bag); });
}

bool MTAM_MayTurnAway(void* context) {
  const auto* const its_context = static_cast<const CRecipientCheckContext*>(context);
  return !its_context || !its_context->is_current() || its_context->settings().is_enabled;
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  return With<CRecipientCheckMessage>(
      message, [](auto* it) { return std::unique_ptr<CRecipientCheckMessage>(it)->UnInitMessage(), S_OK; });
}

HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  return With<CRecipientCheckContext>(
      context, [](auto* it) { return std::unique_ptr<CRecipientCheckContext>(it)->UninitContext(), S_OK; });
}
