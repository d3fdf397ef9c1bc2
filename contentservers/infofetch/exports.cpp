#include "contentservers/infofetch/info_retriever.h"
#include "platform/com/activation.h"

namespace {

const com::ClassEntry kClasses[] = {
    {CLSID_InfoRetriever, u"InfoRetriever Class", u"infofetch.InfoRetriever.1", u"infofetch.InfoRetriever",
     com::CreateUnknown<infofetch::CInfoRetriever>},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"infofetch.dll");
}
