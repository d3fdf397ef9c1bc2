#include "pullsvc/scheme.h"

#include "outside/scanfw/product_info.h"
#include "platform/com/activation.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

bool CScheme::Init() {
  if (!GetRegistryHome()) return false;
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, registry_root_ + u"\\Config");
  temp_folder_ = text::ToUtf8(config.Text(u"temppath").value_or(u""));
  if (temp_folder_.empty()) temp_folder_ = sys::TempFolder();
  try {
    return ReadServiceName();
  } catch (const _com_error& error) {
    DebugLogF(kAlways, "CScheme::Init() - catch; com error: %d", error.Error());
    return false;
  }
}

sys::RegKey CScheme::ServiceKey() const {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, registry_root_ + u"\\Fetchwell");
  return key;
}

bool CScheme::GetRegistryHome() {
  registry_root_ = sys::ProductKey();
  if (registry_root_.empty()) DebugLog(kAlways, "CScheme::GetRegistryHome: can not read ini file");
  return !registry_root_.empty();
}

bool CScheme::ReadServiceName() {
  const com::Ptr<IProductInfo> product = com::Create<IProductInfo>(CLSID_REGDB);
  if (!product) {
    DebugLog(kAlways, "CScheme::Init() - can not create object CLSID_REGDB");
    return false;
  }
  const std::u16string parameter = kRegRootSetting + registry_root_;
  if (FAILED(product->Initialize(kProductInfoMode, parameter.c_str()))) {
    DebugLogF(kAlways, "CScheme::Init() - can not open db; parameter: '%S'", parameter);
    return false;
  }
  const com::Variant name = scanfw::RuleValue(*product.As<IProductRules>(), u"Rule://SERVICENAMES/Fetchwell", u"NAME");
  if (name.vt != VT_BSTR) {
    DebugLog(kAlways, "CScheme::Init - wrong variant type");
    return false;
  }
  service_name_ = name.Text();
  return true;
}

}  // namespace pullsvc
