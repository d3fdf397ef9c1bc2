// Creating objects by class id or ProgID, in process, through the registration below HKEY_CLASSES_ROOT.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "platform/com/unknown.h"
#include "platform/text/types.h"

constexpr DWORD CLSCTX_INPROC_SERVER = 1;
constexpr DWORD CLSCTX_LOCAL_SERVER = 4;
constexpr DWORD CLSCTX_ALL = 23;
constexpr DWORD COINIT_MULTITHREADED = 0;
constexpr DWORD COINIT_APARTMENTTHREADED = 2;

PLATFORM_API HRESULT CoInitializeEx(void* reserved, DWORD mode);  // counted for each thread
PLATFORM_API void CoUninitialize();
PLATFORM_API HRESULT CLSIDFromProgID(const char16_t* prog_id, CLSID* id);
// An unknown class gives REGDB_E_CLASSNOTREG.
PLATFORM_API HRESULT CoCreateInstance(const CLSID& id, IUnknown* outer, DWORD context, const IID& interface_id,
                                      void** object);
PLATFORM_API HRESULT OleRun(IUnknown* object);

namespace com {

// How many CoInitializeEx of the calling thread are open.
PLATFORM_API ULONG InitializeCount();

// The usual way: create, run, ask for the interface. Empty, with the failure in `result`, when a step fails.
template <class Interface>
Ptr<Interface> Create(const CLSID& id, HRESULT* result = nullptr) {
  Ptr<IUnknown> unknown;
  Ptr<Interface> object;
  HRESULT step = CoCreateInstance(id, nullptr, CLSCTX_ALL, IUnknown::kId, unknown.OutVoid());
  if (SUCCEEDED(step)) step = OleRun(unknown.get());
  if (SUCCEEDED(step)) step = unknown->QueryInterface(Interface::kId, object.OutVoid());
  if (result) *result = step;
  return object;
}

// One class that a library offers. The library exports DllGetClassObject and DllRegisterServer, each one call to the
// functions below with its table.
struct ClassEntry {
  CLSID id;
  const char16_t* name;
  const char16_t* prog_id;              // "infofetch.InfoRetriever.1"
  const char16_t* independent_prog_id;  // without the version; may be null
  Ptr<IUnknown> (*create)();
  const char16_t* type_library = nullptr;  // its id; only named, for there are none
  const char16_t* threading_model = u"Both";
};
template <class Class>
Ptr<IUnknown> CreateUnknown() {
  Ptr<Class> object = Make<Class>();
  Ptr<IUnknown> unknown;
  object->QueryInterface(IUnknown::kId, unknown.OutVoid());
  return unknown;
}

PLATFORM_API HRESULT GetClassObject(std::span<const ClassEntry> classes, const CLSID& id, const IID& interface_id,
                                    void** object);
// Writes the classes' keys below HKEY_CLASSES_ROOT, with `library` as their server.
PLATFORM_API HRESULT RegisterClasses(std::span<const ClassEntry> classes, std::u16string_view library);
// With a program as their server, in place of what was registered before. The entries need no `create`.
PLATFORM_API HRESULT RegisterLocalClasses(std::span<const ClassEntry> classes, std::u16string_view program,
                                          const GUID& application);
PLATFORM_API void UnregisterClasses(std::span<const ClassEntry> classes);
// The same for the library or program as a whole, below AppID. `file` is "infofetch.DLL".
PLATFORM_API HRESULT RegisterApplication(const GUID& id, std::u16string_view name, const std::u16string& file);
PLATFORM_API void UnregisterApplication(const GUID& id, const std::u16string& file);

}  // namespace com
