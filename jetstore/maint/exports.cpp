// The class that compacts databases, and the functions by which it is created and registered.
#include "jetstore/maint/jet_man.h"
#include "platform/com/activation.h"

namespace {

const com::ClassEntry kClasses[] = {
    {CLSID_JetMan, u"JetMan Class v2", u"jetmaint2.JetMan.1", u"jetmaint2.JetMan",
     com::CreateUnknown<jetmaint::CJetMan>, u"{53BD7EFD-888A-450D-894D-BD95EB3299F7}", u"Free"},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"jetmaint.dll");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(kClasses);
  return S_OK;
}

extern "C" PLATFORM_API HRESULT DllCanUnloadNow() {
  return S_FALSE;  // libraries stay loaded
}
