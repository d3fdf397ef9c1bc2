#include "platform/system/loader.h"

#include <dlfcn.h>
#include <link.h>

#include <cstdlib>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"

namespace sys {
namespace {

// Settings written on another system may spell a library's name in another case than its file.
std::string FileOf(std::string_view library) {
  std::string path = ModulePath(library.starts_with('/') ? FileNameOf(library) : library);
  if (library.starts_with('/') && FolderOf(library) != InstallationFolder())
    path = PlaceOfCode(JoinPath(FolderOf(library), FileNameOf(path)));
  if (FileExists(path)) return path;
  const auto found = FindFiles(FolderOf(path), FileNameOf(path));
  return found && !found->empty() ? JoinPath(FolderOf(path), found->front().name) : path;
}

// The linker also finds what the libraries export that this one was linked with; those are not meant.
bool BelongsTo(const void* symbol, void* library) {
  link_map* wanted = nullptr;
  link_map* owner = nullptr;
  Dl_info info;
  return dlinfo(library, RTLD_DI_LINKMAP, &wanted) == 0 &&
         dladdr1(symbol, &info, reinterpret_cast<void**>(&owner), RTLD_DL_LINKMAP) != 0 && owner == wanted;
}

const ModuleRecord* RecordOf(const Module& module) {
  return static_cast<const ModuleRecord*>(module.Find("quillon_module"));
}

}  // namespace

Module Module::Load(std::string_view library, std::string* error) {
  Module module;
  std::string path = FileOf(library);
  module.handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (module.handle_) {
    module.path_ = std::move(path);
    // What is registered last runs first at exit: work in the library ends before its objects are destroyed.
    std::atexit(FinishWork);
  } else {
    if (error) *error = dlerror();
    SetLastError(ERROR_MOD_NOT_FOUND);
  }
  return module;
}

void* Module::Find(const char* name) const {
  void* const symbol = handle_ ? dlsym(handle_, name) : nullptr;
  if (symbol && BelongsTo(symbol, handle_)) return symbol;
  SetLastError(ERROR_PROC_NOT_FOUND);
  return nullptr;
}

void* Module::Find(WORD ordinal) const {
  if (const ModuleRecord* record = RecordOf(*this)) {
    for (const ModuleExport* entry = record->exports; entry->name; ++entry) {
      if (entry->ordinal == ordinal) return Find(entry->name);
    }
  }
  SetLastError(ERROR_PROC_NOT_FOUND);
  return nullptr;
}

std::optional<std::string> Module::Text(DWORD id) const {
  if (const ModuleRecord* record = RecordOf(*this)) {
    for (const ModuleText* entry = record->texts; entry->text; ++entry) {
      if (entry->id == id) return entry->text;
    }
  }
  return std::nullopt;
}

const WORD* Module::Version() const {
  const ModuleRecord* const record = RecordOf(*this);
  return record ? record->version : nullptr;
}

}  // namespace sys
