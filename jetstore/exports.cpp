// The classes of the data store, and the functions by which they are created and registered.
#include "jetstore/connection.h"
#include "jetstore/data_store.h"
#include "jetstore/data_table.h"
#include "jetstore/session.h"
#include "platform/com/activation.h"

namespace {

constexpr GUID kApplication = sys::Guid("{3FE6F420-5FA8-4992-9797-22A5887ABBEA}");
constexpr char16_t kTypeLibrary[] = u"{7846C039-A2E9-4A84-96CF-A34BE753703A}";
const com::ClassEntry kClasses[] = {
    {CLSID_JetConnection, u"Connection Class", u"jetstore.Connection.1", u"jetstore.Connection",
     com::CreateUnknown<jetstore::CJetConnection>, kTypeLibrary},
    {CLSID_DBSession, u"DBSession Class", u"jetstore.DBSession.1", u"jetstore.DBSession",
     com::CreateUnknown<jetstore::CDBSession>, kTypeLibrary},
    {CLSID_DataStore, u"DataStore Class", u"jetstore.DataStore.1", u"jetstore.DataStore",
     com::CreateUnknown<jetstore::CDataStore>, kTypeLibrary},
    {CLSID_CDataTable, u"CDataTable Class", u"jetstore.CDataTable.1", u"jetstore.CDataTable",
     com::CreateUnknown<jetstore::CCDataTable>, kTypeLibrary},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  const HRESULT result = com::RegisterClasses(kClasses, u"jetstore.dll");
  return FAILED(result) ? result : com::RegisterApplication(kApplication, u"jetstore", u"jetstore.DLL");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(kClasses);
  com::UnregisterApplication(kApplication, u"jetstore.DLL");
  return S_OK;
}

extern "C" PLATFORM_API HRESULT DllCanUnloadNow() {
  return S_FALSE;  // libraries stay loaded
}
