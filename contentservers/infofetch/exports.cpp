// The library's entry points: its class, and how that is registered.
#include "contentservers/infofetch/info_retriever.h"
#include "platform/com/activation.h"

namespace {

constexpr GUID kApplication = sys::Guid("{1EB41A8D-2DB5-4A94-9BCD-61A89FFCC220}");
// The one table serves creation, registration and removal, so a class entered here takes part in
// all three.
const com::ClassEntry kClasses[] = {
    {CLSID_InfoRetriever, u"InfoRetriever Class", u"infofetch.InfoRetriever.1", u"infofetch.InfoRetriever",
     com::CreateUnknown<infofetch::CInfoRetriever>, u"{F4234653-6DE5-4F0F-8B08-F0DD7E7B41F5}"},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  const HRESULT result = com::RegisterClasses(kClasses, u"infofetch.dll");
  // The application is registered only after the classes were; otherwise their error is returned.
  return FAILED(result) ? result : com::RegisterApplication(kApplication, u"infofetch", u"infofetch.DLL");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(kClasses);
  com::UnregisterApplication(kApplication, u"infofetch.DLL");
  // The outcome of the two removals is not looked at, so the caller gets a success either way.
  return S_OK;
}
