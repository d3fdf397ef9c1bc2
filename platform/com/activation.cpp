/*
 * Turns a ProgID or class id into an object. CLSIDFromProgID finds the id in the registry;
 * CoCreateInstance then looks for a factory in a library, which is loaded once and kept in a table
 * that all threads share. Without one it goes on to CreateInServer, which prefers a class object
 * of this very process to a separate server. The initialization calls only keep a count for each
 * thread, and creating an object does not depend on it.
 */
#include "platform/com/activation.h"

#include <map>
#include <mutex>

#include "platform/com/error.h"
#include "platform/com/interfaces.h"
#include "platform/com/local_server.h"
#include "platform/com/remote/activation.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace {

using com::Ptr;
using FactoryExport = HRESULT(const CLSID& id, const IID& interface_id, void** object);

thread_local ULONG initialized = 0;

// A missing key and a missing value both give an empty text, which callers take as not registered.
std::u16string DefaultValue(const std::u16string& path) {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kClassesRoot, path) != ERROR_SUCCESS) return {};
  return key.Text(u"").value_or(u"");
}

Ptr<IClassFactory> LoadFactory(const CLSID& id) {
  Ptr<IClassFactory> factory;
  const std::u16string library = DefaultValue(u"CLSID\\" + sys::GuidText(id) + u"\\InprocServer32");
  if (library.empty()) return factory;
  std::string error;
  const sys::Module module = sys::Module::Load(text::ToUtf8(library), &error);
  if (!module.is_loaded()) {
    sys::Trace(error);
    return factory;
  }
  // The result can be ignored: a factory that is still null tells the caller of the failure.
  if (auto* get = module.Find<FactoryExport>("DllGetClassObject")) get(id, IClassFactory::kId, factory.OutVoid());
  return factory;
}

// Objects are made for every message, so the way through registry and library is taken once for each class and
// installation. Libraries stay loaded, and so do their factories: the table is never destroyed.
class FactoryTable {
 public:
  Ptr<IClassFactory> Find(const CLSID& id) {
    const auto key = std::pair(sys::InstallationFolder(), id);
    {
      std::lock_guard guard(lock_);
      const auto entry = factories_.find(key);
      if (entry != factories_.end()) return entry->second;
    }
    // A library may create objects of other classes while it is being loaded.
    Ptr<IClassFactory> factory = LoadFactory(id);
    // A failure is not remembered, so a class registered later is found by the next call.
    if (!factory) return factory;
    std::lock_guard guard(lock_);
    // Two threads may have loaded the same class meanwhile. The first entry stays, and both get
    // that one.
    return factories_.emplace(key, factory).first->second;
  }

 private:
  std::mutex lock_;
  std::map<std::pair<std::string, CLSID>, Ptr<IClassFactory>> factories_;
};

FactoryTable& Factories() {
  static FactoryTable& table = *new FactoryTable;
  return table;
}

}  // namespace

HRESULT CoInitializeEx(void*, DWORD) {
  // Both results are successes, so each call needs its own CoUninitialize.
  return initialized++ == 0 ? S_OK : S_FALSE;
}

void CoUninitialize() {
  // One call too many leaves the count at 0 instead of wrapping round to a huge number.
  if (initialized > 0) --initialized;
}

ULONG com::InitializeCount() {
  return initialized;
}

HRESULT CLSIDFromProgID(const char16_t* prog_id, CLSID* id) {
  if (!prog_id || !id) return E_INVALIDARG;
  return com::Guard([&] {
    *id = {};
    const std::u16string name = prog_id;
    std::u16string text = DefaultValue(name + u"\\CLSID");
    if (text.empty()) {
      // A name without a version may only point to its current one: infofetch.InfoRetriever leads
      // to infofetch.InfoRetriever.1, whose CLSID is then read. Only one such step is taken.
      const std::u16string current = DefaultValue(name + u"\\CurVer");
      if (!current.empty()) text = DefaultValue(current + u"\\CLSID");
    }
    const std::optional<GUID> found = sys::ParseGuid(std::u16string_view(text));
    if (!found) return CO_E_CLASSSTRING;
    *id = *found;
    return S_OK;
  });
}

HRESULT CoCreateInstance(const CLSID& id, IUnknown* outer, DWORD context, const IID& interface_id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  return com::Guard([&] {
    // The context is a set of bits: CLSCTX_ALL, 23, contains both 1 and 4. Once there is a factory
    // its result is final, and a failure does not lead on to the server.
    const Ptr<IClassFactory> factory = context & CLSCTX_INPROC_SERVER ? Factories().Find(id) : nullptr;
    if (factory) return factory->CreateInstance(outer, interface_id, object);
    if (!(context & CLSCTX_LOCAL_SERVER)) return REGDB_E_CLASSNOTREG;
    // An outer object can only take in one that lives in its own process.
    return outer ? CLASS_E_NOAGGREGATION : com::CreateInServer({}, id, interface_id, object);
  });
}

HRESULT com::CreateInServer(const GUID& place, const CLSID& id, const IID& interface_id, void** object) {
  return Guard([&] {
    const ClassObject::Creator own = ClassObject::Find(id);
    return own ? own(interface_id, object) : CreateInLocalServer(place, id, interface_id, object);
  });
}

HRESULT OleRun(IUnknown* object) {
  return object ? S_OK : E_POINTER;
}
