// What each sink library exports; its own source has the class.
#include "sinks/exports.h"

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject({&sinks::kClass, 1}, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses({&sinks::kClass, 1}, sinks::kTraits.library);
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses({&sinks::kClass, 1});
  return S_OK;
}

extern "C" PLATFORM_API HRESULT DllCanUnloadNow() {
  return S_FALSE;  // libraries stay loaded
}
