// The library's entry points: its six classes, and how they are registered.
#include "datalog/com_class.h"
#include "platform/com/activation.h"

namespace {

constexpr const char16_t* kTypeLibrary = u"{C737C27D-1437-434D-BFBD-379F9E108E94}";

#define DATALOG_CLASS(name) \
  { CLSID_##name, u"" #name " Class", u"Datalog." #name ".1", u"Datalog." #name, datalog::New##name, kTypeLibrary }
const com::ClassEntry kClasses[] = {
    DATALOG_CLASS(DatalogPropertyBag), DATALOG_CLASS(DatalogLog),      DATALOG_CLASS(DatalogAcquire),
    DATALOG_CLASS(DatalogManage),      DATALOG_CLASS(DatalogManageDB), DATALOG_CLASS(DatalogConfig),
};
#undef DATALOG_CLASS

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"datalog.dll");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(kClasses);
  return S_OK;
}
