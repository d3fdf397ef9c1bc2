// The exported functions, and the library contexts behind their numbers.
#include <mutex>
#include <unordered_map>

#include "mime/mimeobj/objects.h"
#include "platform/com/handles.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace {

// The lock guards the map, which calls from several threads may reach.
struct Contexts {
  std::mutex lock;
  std::unordered_map<DWORD, mime::Context> by_id;
};

Contexts& TheContexts() {
  // Made on first use, so it is ready even for a call during the start of the program.
  static Contexts contexts;
  return contexts;
}

mime::Context FindContext(DWORD id) {
  Contexts& contexts = TheContexts();
  std::lock_guard guard(contexts.lock);
  const auto found = contexts.by_id.find(id);
  // Copied while the lock is held; a reference into the map would dangle once Uninit erased the
  // entry.
  return found == contexts.by_id.end() ? nullptr : found->second;
}

}  // namespace

HRESULT InitW(const char16_t* temporary_folder, DWORD* context) {
  if (!context) return E_POINTER;
  const HRESULT result = com::Guard([&] {
    mime::Context created;
    const HRESULT made = mime::MimeLibInitW(temporary_folder, &created);
    // The caller's id stays as it was on failure.
    if (FAILED(made)) return made;
    Contexts& contexts = TheContexts();
    std::lock_guard guard(contexts.lock);
    const DWORD id = com::PutHandle(const_cast<mime::CUtils*>(created.get()));
    contexts.by_id[id] = std::move(created);
    *context = id;
    return S_OK;
  });
  if (FAILED(result)) sys::Trace("Failed to init MimeLib");
  return result;
}

HRESULT InitA(const char* temporary_folder, DWORD* context) {
  // The converted string is a temporary that lives until InitW has returned.
  return InitW(text::FromAnsi(text::View(temporary_folder)).c_str(), context);
}

HRESULT Uninit(DWORD context) {
  Contexts& contexts = TheContexts();
  std::lock_guard guard(contexts.lock);
  // The handle goes only together with an entry of this map. An unknown or repeated id changes
  // nothing and still gives S_OK.
  if (contexts.by_id.erase(context) > 0) com::RemoveHandle(context);
  return S_OK;
}

HRESULT CreateMimeMessage(DWORD context, IMimeMessage** message) {
  // Cleared here because an unknown context returns before Answer is reached.
  if (message) *message = nullptr;
  const mime::Context found = FindContext(context);
  if (!found) return E_INVALIDARG;
  return mimeobj::Answer(message, [&] { return com::Give(new mimeobj::CIMimeMessage(found), message); });
}
