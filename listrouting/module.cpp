// The list router as a content module of the engine. None of its functions lets an exception through, and whatever
// fails with a mail, the mail goes on through the chain.
#include "mta/module.h"
#include "listrouting/module_route.h"
#include "mta/trial.h"

using listroute::CLRouteContextMTA;
using listroute::CLRouteDriverMTA;

// The engine holds the context as a bare pointer from here on; MTAM_UnInitContext3 takes it back
// and deletes it.
HRESULT MTAM_InitContext3(void** context, VARIANT*, DWORD, DWORD) {
  return com::Guard([&] {
    *context = listroute::StartContext<CLRouteContextMTA>().release();
    return *context ? S_OK : E_FAIL;
  });
}

// Reports success whatever happens. If initMessage throws, the unique_ptr deletes the driver and
// `*message` is not written.
HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT*, DWORD, IPropertyBag* bag) {
  com::Guard([&] {
    auto driver = std::make_unique<CLRouteDriverMTA>(static_cast<CLRouteContextMTA*>(context));
    driver->initMessage(bag);
    *message = driver.release();
    return S_OK;
  });
  return S_OK;
}

// Guard's result is dropped, so even a missing driver is no failure for the engine. `*result` is
// written only when processMessage returns; after an exception it keeps the value it came with.
HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag) {
  com::Guard([&] {
    auto* const driver = static_cast<CLRouteDriverMTA*>(message);
    if (!driver) return E_POINTER;
    driver->log().Attempt(u"CLRouteDriverMTA::processMessage",
                          [&] { *result = driver->processMessage(channels, bag); });
    return S_OK;
  });
  return S_OK;
}

bool MTAM_MayTurnAway(void*) {
  return false;
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void* message, VARIANT*, DWORD, IPropertyBag*) {
  return com::Guard([&] {
    // Owned before uninitMessage is called, so the driver is deleted even if that throws. A null
    // message is accepted and succeeds.
    const std::unique_ptr<CLRouteDriverMTA> driver(static_cast<CLRouteDriverMTA*>(message));
    if (driver) driver->uninitMessage();
    return S_OK;
  });
}

// Drivers were given this context as a bare pointer, which keeps nothing alive, so messages have
// to be ended before it.
HRESULT MTAM_UnInitContext3(void* context, VARIANT*, DWORD, DWORD) {
  return com::Guard([&] {
    const std::unique_ptr<CLRouteContextMTA> ended(static_cast<CLRouteContextMTA*>(context));
    if (!ended) return E_FAIL;
    ended->GetModuleContext().Trace(u"::MTAM_UnInitContext3,Destroying LRouteContext...");
    return S_OK;
  });
}
