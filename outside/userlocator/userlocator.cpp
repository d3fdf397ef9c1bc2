/*
 * Creates the user database for a mode name and offers the class LDAPUL to COM, with one class
 * table for both creation and registration. ORVELULGetObject returns the object unopened.
 */
#include "outside/userlocator/user_database.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace {

const com::ClassEntry kClasses[] = {
    {CLSID_LDAPUL, u"LDAPUL Class", nullptr, nullptr, [] { return userlocator::NewDirectory().As<IUnknown>(); }},
};

}  // namespace

HRESULT ORVELULGetObject(const char16_t* mode, const IID& id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  return com::Guard([&] {
    const std::u16string_view name = text::View(mode);
    // Stays null for an unknown mode. The names are compared exactly, so "ado" is refused.
    com::Ptr<IORVELDB> database;
    if (name == u"ADO") database = userlocator::NewUserList();
    if (name == u"AD" || name == u"ORVELADCACHE") database = userlocator::NewConfiguredDirectory();
    // The caller's reference comes from QueryInterface; the local one ends here, which also frees
    // the object when the interface is refused.
    return database ? database->QueryInterface(id, object) : E_INVALIDARG;
  });
}

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"userlocator.dll");
}
