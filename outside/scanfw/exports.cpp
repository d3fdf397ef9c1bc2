// The classes that the library serves, and their registration.
#include "outside/scanfw/middleman_tx.h"
#include "outside/scanfw/pickup_submitter.h"
#include "outside/scanfw/product_rules.h"
#include "platform/com/activation.h"

namespace {

const com::ClassEntry kClasses[] = {
    {CLSID_MiddleManTx, u"MiddleManTx Class", nullptr, nullptr, com::CreateUnknown<scanfw::MiddleManTx>},
    {CLSID_PickupSubmitter, u"PickupSubmitter Class", nullptr, nullptr, com::CreateUnknown<scanfw::PickupSubmitter>},
    {CLSID_REGDB, u"ProductRules Class", nullptr, nullptr, com::CreateUnknown<scanfw::ProductRules>},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"scanfw.dll");
}
