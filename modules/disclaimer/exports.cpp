// The disclaimer module as an engine calls it. Unlike the filters it reports its failures: the mail then leaves as it
// came, and the journal says so.
#include "modules/disclaimer/message.h"
#include "mta/module.h"
#include "mta/trial.h"

namespace disclaimer {
namespace {

// No exception leaves the module.
template <class Step>
HRESULT Guard(std::u16string_view function, Step step) noexcept {
  // The inner handlers log what they catch and turn it into a result; a _com_error's own code
  // reaches only the log, while the engine gets E_FAIL. An exception raised by the logging itself
  // goes on to com::Guard.
  return com::Guard([&] {
    try {
      return step();
    } catch (const _com_error& error) {
      Log().ComError(text::Format(u"::%s,_com_error exception raised", function), error);
      return E_FAIL;
    } catch (const std::exception& error) {
      return Log().Fail(u"::%s,Unexpected exception [%S]", function, error.what());
    }
  });
}

void LogSuccess(std::u16string_view what) {
  for (const std::u16string& line :
       {Ruler(u'*'), text::Format(u"**  DISCLAIMER MODULE %s SUCCESSFULLY", what), Ruler(u'*')}) {
    Log().Info(line);
  }
}

void LogFailure(std::u16string_view what, std::initializer_list<std::u16string> reasons) {
  const Log log;
  log.Error(Ruler(u'*'));
  log.Error(u"**  DISCLAIMER MODULE %s FAILED", what);
  log.Error(Ruler(u'*'));
  for (const std::u16string& reason : reasons) log.Error(u"**  %s", reason);
  log.Error(Ruler(u'*'));
}

}  // namespace
}  // namespace disclaimer

using disclaimer::CMTAMContext;
using disclaimer::CMTAMMessage;
using disclaimer::Guard;
using disclaimer::Log;

// An engine does not end what has failed to begin, so neither a context nor a message outlives such a failure.
HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD) {
  // Tested outside Guard, so a null pointer gives E_POINTER without a line in the log.
  if (!context || !channels) return E_POINTER;
  *context = nullptr;
  return Guard(u"MTAM_InitContext", [&] {
    const Log log;
    log.Info(u"::MTAM_InitContext()");
    log.Info(u"::MTAM_InitContext, Engine Path [%s]", com::Variant(channels[QLCHAN_ENGINE_PATH]).Text());
    // Owned here until the start has succeeded: a failed result or an exception deletes the
    // context, and *context stays null. After release() it belongs to the engine, which hands it
    // back through MTAM_UnInitContext3.
    auto made = std::make_unique<CMTAMContext>();
    const HRESULT result = made->IC(channels);
    if (FAILED(result)) {
      disclaimer::LogFailure(u"INITIALIZATION", {u"Reason  : Context initialization failed",
                                                 text::Format(u"HRESULT returned by MTAM_IC : 0X%X", result)});
    } else {
      log.Info(u"::MTAM_InitContext, pContextID[%lu]", made.get());
      disclaimer::LogSuccess(u"INITIALIZED");
      *context = made.release();
    }
    log.Info(u"::MTAM_InitContext(), return[0x%X]", result);
    return result;
  });
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  if (!message || !channels || !bag) return E_POINTER;
  *message = nullptr;
  return Guard(u"MTAM_InitMessage", [&] {
    Log().Info(disclaimer::Ruler(u'_'));
    Log().Info(u"::MTAM_InitMessage()");
    auto made = std::make_unique<CMTAMMessage>();
    const HRESULT result = made->IM(static_cast<CMTAMContext*>(context), flags, bag);
    // On failure the pointer stays null and the message is deleted on the way out.
    if (SUCCEEDED(result)) *message = made.release();
    return result;
  });
}

HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag) {
  if (!message || !result) return E_POINTER;
  return Guard(u"MTAM_ProcessMessage", [&] {
    Log().Info(u"::MTAM_ProcessMessage()");
    // The message is only borrowed here; it stays alive until MTAM_UnInitMessage3 takes it back.
    return static_cast<CMTAMMessage*>(message)->PM(channels, bag, result);
  });
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  // Takes ownership before anything can throw, so the message is deleted even when a step below
  // fails. The engine must not use the pointer after this call, whatever it returns.
  std::unique_ptr<CMTAMMessage> ending(static_cast<CMTAMMessage*>(message));
  if (!ending) return E_POINTER;
  return Guard(u"MTAM_UnInitMessage", [&] {
    const Log log;
    // Kept as a number because the log still names the message after its deletion. In a 64-bit
    // process these are only the low 32 bits of the address.
    const auto id = DWORD(reinterpret_cast<uintptr_t>(message));
    log.Info(u"::MTAM_UnInitMessage()");
    log.Info(u"::MTAM_UnInitMessage,Casting MID[%lu] into CMTAMMessage*", id);
    log.Detail(u"::MTAM_UnInitMessage,Calling UM() on MID[%lu]", id);
    ending->UM();
    log.Detail(u"::MTAM_UnInitMessage,Delete MID[%lu]...", id);
    // Deleted here and not at the end of the function, so that the "ok" line is written only once
    // the destructor has run.
    ending.reset();
    log.Info(u"::MTAM_UnInitMessage,Delete MID[%lu]...ok ", id);
    log.Info(u"::MTAM_UnInitMessage(), return[0x%X]", S_OK);
    log.Info(disclaimer::Ruler(u'_'));
    return S_OK;
  });
}

HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  std::unique_ptr<CMTAMContext> ending(static_cast<CMTAMContext*>(context));
  // A null context is let into Guard, unlike a null message, so that the failure gets its lines in
  // the log.
  return Guard(u"MTAM_UnInitContext", [&] {
    Log().Info(u"::MTAM_UnInitContext()");
    // Settled while `ending` still holds the context, because reset() empties it before the result
    // is logged.
    const HRESULT result = ending ? S_OK : E_FAIL;
    if (ending) {
      ending->UC();
      ending.reset();
      disclaimer::LogSuccess(u"UNINITIALIZED");
    } else {
      disclaimer::LogFailure(u"UNINITIALIZATION", {u"Reason : NULL context pointer provided by sink"});
    }
    Log().Info(u"::MTAM_UnInitContext(), return[0x%X]", result);
    return result;
  });
}
