// What a library with classes calls: its class factory, and the entries below HKEY_CLASSES_ROOT.
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/interfaces.h"
#include "platform/system/registry.h"

namespace {

using com::ClassEntry;
using com::Ptr;

// Keeps only the creation function of the entry, so it doesn't matter to the factory how long the
// entry lives.
class ClassFactory final : public com::Object<IClassFactory> {
 public:
  explicit ClassFactory(const ClassEntry& entry) : create_(entry.create) {}

  HRESULT CreateInstance(IUnknown* outer, const IID& id, void** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    return com::Guard([&] {
      // `created` holds its own reference just for this scope. If the query fails, that was the
      // only one and the new object goes with it; if it succeeds, the caller's reference keeps the
      // object.
      const Ptr<IUnknown> created = create_();
      return created ? created->QueryInterface(id, object) : E_OUTOFMEMORY;
    });
  }
  HRESULT LockServer(BOOL) override { return S_OK; }  // libraries stay loaded anyway

 private:
  Ptr<IUnknown> (*create_)();
};

// Writes one key after the other and keeps the first failure.
class KeyWriter {
 public:
  // Does nothing after a failure, so callers can write a whole list of keys without a check
  // between them and ask result() once at the end. Keys written before the failure stay. An empty
  // name sets the key's default value.
  void Write(const std::u16string& path, std::u16string_view value, const char16_t* name = u"") {
    if (error_ != ERROR_SUCCESS) return;
    sys::RegKey key;
    error_ = key.Create(sys::RegRoot::kClassesRoot, path);
    if (error_ == ERROR_SUCCESS) error_ = key.SetText(name, value);
  }
  // ERROR_SUCCESS becomes S_OK; a failure such as 5 becomes 0x80070005.
  HRESULT result() const { return HRESULT_FROM_WIN32(error_); }

 private:
  DWORD error_ = ERROR_SUCCESS;
};

// All but the server's key.
void WriteClass(const ClassEntry& entry, KeyWriter* writer) {
  const std::u16string id = sys::GuidText(entry.id);
  const std::u16string class_key = u"CLSID\\" + id;
  writer->Write(class_key, entry.name);
  writer->Write(class_key + u"\\Programmable", u"");
  if (entry.type_library) writer->Write(class_key + u"\\TypeLib", entry.type_library);
  // The independent name is only looked at when there is a versioned one, because its CurVer has
  // to point to that.
  if (!entry.prog_id) return;
  writer->Write(class_key + u"\\ProgID", entry.prog_id);
  writer->Write(entry.prog_id, entry.name);
  // Leads from the name back to the class, which is the direction that CLSIDFromProgID needs; the
  // ProgID key above leads the other way.
  writer->Write(std::u16string(entry.prog_id) + u"\\CLSID", id);
  if (!entry.independent_prog_id) return;
  const std::u16string independent = entry.independent_prog_id;
  writer->Write(class_key + u"\\VersionIndependentProgID", independent);
  writer->Write(independent, entry.name);
  writer->Write(independent + u"\\CLSID", id);
  writer->Write(independent + u"\\CurVer", entry.prog_id);
}

}  // namespace

namespace com {

// The first entry with the id wins. The factory is a temporary whose own reference ends with the
// statement, so only the one that QueryInterface gave the caller keeps it alive.
HRESULT GetClassObject(std::span<const ClassEntry> classes, const CLSID& id, const IID& interface_id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  return Guard([&] {
    for (const ClassEntry& entry : classes)
      if (entry.id == id) return Make<ClassFactory>(entry)->QueryInterface(interface_id, object);
    return CLASS_E_CLASSNOTAVAILABLE;
  });
}

HRESULT RegisterClasses(std::span<const ClassEntry> classes, std::u16string_view library) {
  return Guard([&] {
    KeyWriter writer;
    for (const ClassEntry& entry : classes) {
      WriteClass(entry, &writer);
      const std::u16string server_key = u"CLSID\\" + sys::GuidText(entry.id) + u"\\InprocServer32";
      writer.Write(server_key, library);
      // Goes into the server key as a named value beside the library, which is the key's default
      // value.
      writer.Write(server_key, entry.threading_model, u"ThreadingModel");
    }
    return writer.result();
  });
}

HRESULT RegisterLocalClasses(std::span<const ClassEntry> classes, std::u16string_view program,
                             const GUID& application) {
  // Clears the classes first, so that keys of an earlier registration, such as an InprocServer32,
  // don't remain beside LocalServer32.
  UnregisterClasses(classes);
  return Guard([&] {
    KeyWriter writer;
    for (const ClassEntry& entry : classes) {
      WriteClass(entry, &writer);
      const std::u16string class_key = u"CLSID\\" + sys::GuidText(entry.id);
      writer.Write(class_key + u"\\LocalServer32", program);
      // Ties the class to the entry that RegisterApplication writes for the same id.
      writer.Write(class_key, sys::GuidText(application), u"AppID");
    }
    return writer.result();
  });
}

// Removes whole trees and ignores failures, so it can also run when nothing or only a part is
// registered.
void UnregisterClasses(std::span<const ClassEntry> classes) {
  for (const ClassEntry& entry : classes) {
    sys::DeleteRegTree(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(entry.id));
    if (entry.prog_id) sys::DeleteRegTree(sys::RegRoot::kClassesRoot, entry.prog_id);
    if (entry.independent_prog_id) sys::DeleteRegTree(sys::RegRoot::kClassesRoot, entry.independent_prog_id);
  }
}

HRESULT RegisterApplication(const GUID& id, std::u16string_view name, const std::u16string& file) {
  return Guard([&] {
    KeyWriter writer;
    writer.Write(u"AppID\\" + sys::GuidText(id), name);
    // A second key, under the program's file name, from which the id can be found.
    // UnregisterApplication needs the same `file` to remove it.
    writer.Write(u"AppID\\" + file, sys::GuidText(id), u"AppID");
    return writer.result();
  });
}

void UnregisterApplication(const GUID& id, const std::u16string& file) {
  sys::DeleteRegTree(sys::RegRoot::kClassesRoot, u"AppID\\" + sys::GuidText(id));
  sys::DeleteRegTree(sys::RegRoot::kClassesRoot, u"AppID\\" + file);
}

}  // namespace com
