// A library with two classes, as the suite's own libraries offer theirs.
#include "platform/com/activation.h"
#include "platform/com/interfaces.h"

namespace {

// The id it reports must be the one in its kClasses entry, for the test compares it with the id it
// asked for.
class CNamed final : public com::Object<IPersist> {
 public:
  HRESULT GetClassID(CLSID* id) override {
    *id = sys::Guid("{11111111-0000-4000-8000-000000000001}");
    return S_OK;
  }
};

class CLogging final : public com::Object<IErrorLog> {
 public:
  HRESULT AddError(const char16_t*, void*) override { return S_OK; }
};

// GetClassObject searches this table and RegisterClasses writes it out, so a class added here is
// both creatable and registered. A null independent name leaves out its keys.
const com::ClassEntry kClasses[] = {
    {sys::Guid("{11111111-0000-4000-8000-000000000001}"), u"Named Class", u"testing.Named.1", u"testing.Named",
     com::CreateUnknown<CNamed>},
    {sys::Guid("{11111111-0000-4000-8000-000000000002}"), u"Logging Class", u"testing.Logging.1", nullptr,
     com::CreateUnknown<CLogging>},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

// The name given here ends up in InprocServer32, from where activation learns which library to
// load.
extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"activation_test_classes.dll");
}
