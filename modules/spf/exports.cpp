// SPF: a content module that takes mail for spam when its sender's domain does not allow the server that it came from.
// Unlike the modules on the framework it tells the engine of its failures. The engine ends neither a context nor a
// message whose start has failed, so those are never handed out.
#include "modules/spf/message.h"
#include "mta/module.h"
#include "mta/trial.h"
#include "platform/com/error.h"

using spf::CSPFContext;
using spf::CSPFMessage;

namespace {

template <class Step>
HRESULT Run(Step step) {
  HRESULT result = E_FAIL;  // after an exception
  com::Guard([&] { return result = step(); });
  return result;
}

}  // namespace

HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  return Run([&] {
    auto made = std::make_unique<CSPFContext>();
    const HRESULT result = made->InitContext(channels);
    *context = SUCCEEDED(result) ? made.release() : nullptr;
    return result;
  });
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  if (!context) return E_FAIL;
  return Run([&] {
    auto made = std::make_unique<CSPFMessage>(*static_cast<CSPFContext*>(context));
    const HRESULT result = made->InitMessage(channels, flags, bag);
    *message = SUCCEEDED(result) ? made.release() : nullptr;
    return result;
  });
}

HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT*, DWORD, IPropertyBag* bag) {
  if (!message) return E_FAIL;
  *result = 0;
  Run([&] {
    *result = static_cast<CSPFMessage*>(message)->ProcessMessage(bag);
    return S_OK;
  });
  return S_OK;
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  if (!message) return E_FAIL;
  return Run([&] {
    std::unique_ptr<CSPFMessage>(static_cast<CSPFMessage*>(message))->UnInitMessage();
    return S_OK;
  });
}

HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  if (!context) return E_FAIL;
  return Run([&] {
    const std::unique_ptr<CSPFContext> ended(static_cast<CSPFContext*>(context));
    ended->log().Info("UninitContext (0x%X)", context);
    return S_OK;
  });
}
