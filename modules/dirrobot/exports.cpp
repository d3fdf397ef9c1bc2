// The robot lets chosen users change the lists and teach the Bayesian filter by mail. These are the functions that the
// engine calls. Settings that cannot be read fail no message: the old ones hold, and the next message asks again.
#include "modules/dirrobot/processor.h"
#include "mta/module.h"
#include "mta/trial.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/com/error.h"

using dirrobot::CContext;
using dirrobot::CMessageProcessor;

// The result of Init is dropped: a context whose settings could not be read is handed over too,
// disabled and without an address, and MTAM_InitMessage3 tries again. The engine owns the context
// until MTAM_UnInitContext3.
HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  return com::Guard([&] {
    auto created = std::make_unique<CContext>();
    created->Init(channels);
    *context = created.release();
    return S_OK;
  });
}

HRESULT MTAM_InitMessage3(void* handle, void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  *message = nullptr;
  if (!handle) return E_POINTER;
  CContext& context = *static_cast<CContext*>(handle);
  return com::Guard([&] {
    context.log().Info("MTAM_InitMessage3: enter");
    if (flags & kModuleRefresh || !context.is_current()) {
      context.log().Info("MTAM_InitMessage3: reinitialization of context requested");
      // A failure is only logged, and the processor below works with the settings that the context
      // still has.
      if (const HRESULT result = context.Init(channels); FAILED(result)) {
        context.log().Error("MTAM_InitMessage3: Context failed to reinitialize with hr == 0x%X", result);
      }
    }
    auto processor = std::make_unique<CMessageProcessor>(context, bag);
    context.log().Info("MTAM_InitMessage3: message-id[%S]", processor->message_id());
    context.log().Info("MTAM_InitMessage3: leave");
    *message = processor.release();
    return S_OK;
  });
}

// Reports S_OK whatever happens, also for a null message, which is what a failed MTAM_InitMessage3
// leaves behind.
HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag*) {
  if (!message) return S_OK;
  CMessageProcessor& processor = *static_cast<CMessageProcessor*>(message);
  com::Guard([&] { return processor.Process(result, channels); });
  // Asked even when Process failed, because commands ahead of the failing one may have changed a
  // list.
  if (!processor.has_changed_list()) return S_OK;
  const HRESULT asked = com::Guard([] { return CTriggerRefresh().triggerGlobalRefresh(); });
  if (FAILED(asked)) processor.log().Error("MTAM_ProcessMessage3: failed to ask for a refresh[0x%X]", asked);
  return S_OK;
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  std::unique_ptr<CMessageProcessor> processor(static_cast<CMessageProcessor*>(message));
  if (!processor) return S_OK;
  // Used once more after the processor is deleted, so it has to refer to a log that outlives the
  // processor.
  const logging::ComponentLog& log = processor->log();
  log.Info("MTAM_UnInitMessage3: enter, about to delete message context");
  log.Info("MTAM_UnInitMessage3: message-id[%S]", processor->message_id());
  processor.reset();
  log.Info("MTAM_UnInitMessage3: leave, message context deleted");
  return S_OK;
}

HRESULT MTAM_UnInitContext3(void* handle, VARIANT*, DWORD, DWORD) {
  // Deletes the context on return, after the log line, which needs the log inside it.
  const std::unique_ptr<CContext> context(static_cast<CContext*>(handle));
  if (context) context->log().Info("MTAM_UnInitContext3: enter, uninitializing context[%p]...", handle);
  return S_OK;
}
