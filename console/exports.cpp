// The console library as a server of two classes: the snap-in, and the object that tells about it.
#include "console/common/settings.h"
#include "console/framework/component_data.h"
#include "console/framework/console_app.h"
#include "console/framework/snapin_ids.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

constexpr int kDescription = 359, kProductIcon = 1065;

class CSnapinAbout final : public com::Object<ISnapinAbout> {
 public:
  HRESULT GetSnapinDescription(std::u16string* description) override {
    *description = ui::Text(kDescription, product_.m_productShortName);
    return S_OK;
  }
  HRESULT GetProvider(std::u16string* name) override {
    *name = product_.m_companyLongName;
    return S_OK;
  }
  HRESULT GetSnapinVersion(std::u16string* version) override {
    *version = text::Format(u"%lu.%lu", product_.m_majorVersion, product_.m_minorVersion);
    return S_OK;
  }
  HRESULT GetSnapinImage(int* image) override {
    *image = kProductIcon;
    return S_OK;
  }

 private:
  const std::shared_ptr<CConsoleApp> app_ = CConsoleApp::Get();
  const ProductInfo& product_ = g_consoleSettings.m_productInfo;
};

const com::ClassEntry kClasses[] = {
    {CLSID_Snapin, u"Configuration console", nullptr, nullptr, com::CreateUnknown<CComponentData>, nullptr,
     u"Apartment"},
    {CLSID_SnapinAbout, u"About the configuration console", nullptr, nullptr, com::CreateUnknown<CSnapinAbout>, nullptr,
     u"Apartment"},
};

std::u16string SnapInKey() {
  return kSnapInsKey + (u"\\" + sys::GuidText(CLSID_Snapin));
}

HRESULT RegisterSnapIn() {
  // The product's name comes from a class of this library, whose turn a new installation may not have reached.
  const sys::Module rules = sys::Module::Load("scanfw.dll");
  if (rules.is_loaded()) rules.Find<HRESULT()>("DllRegisterServer")();
  CConsoleSettings settings;
  settings.SetModulePath();
  settings.LoadProductKey();
  settings.LoadProductInfo();
  sys::RegKey key;
  DWORD error = key.Create(sys::RegRoot::kLocalMachine, SnapInKey());
  if (!error) error = key.SetText(u"NameString", settings.m_productInfo.m_productShortName);
  if (!error) error = key.SetText(u"About", sys::GuidText(CLSID_SnapinAbout));
  if (!error) error = key.Create(sys::RegRoot::kLocalMachine, SnapInKey() + u"\\StandAlone");
  return HRESULT_FROM_WIN32(error);
}

}  // namespace
}  // namespace console

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(console::kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllCanUnloadNow() {
  return console::CConsoleApp::is_running() ? S_FALSE : S_OK;
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  const HRESULT result = com::RegisterClasses(console::kClasses, u"cfgconsole.dll");
  return FAILED(result) ? result : com::Guard(console::RegisterSnapIn);
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(console::kClasses);
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, console::SnapInKey());
  return S_OK;
}
