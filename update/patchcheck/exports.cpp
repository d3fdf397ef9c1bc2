// The patch check's two faces: the task host's, and that for one check at once.
#include "platform/system/product_key.h"
#include "update/patchcheck/patch_check.h"
#include "update/patchcheck/patchcheck.h"

using patchcheck::PatchCheck;

struct PatchCheckContext {
  explicit PatchCheckContext(std::u16string_view folder)
      : check("Patch Checking Module", sys::ProductKey(text::ToUtf8(folder)), folder) {}

  PatchCheck check;
  sys::Event never{true};
};

LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                 const char16_t* plugin_key) {
  return update::InitTask(task, plugin_key, [&] {
    return std::make_unique<PatchCheck>("Patch Updating Service", text::View(registry_root),
                                        text::View(application_folder));
  });
}

LONG ProcessMain(sys::Event* stop, void** task) {
  return update::RunTask(stop, task);
}

HRESULT PTCHCHK_Init(PatchCheckContext** context, const char16_t* application_folder) {
  if (!context) return E_POINTER;
  *context = nullptr;
  return com::Guard([&] {
    auto made = std::make_unique<PatchCheckContext>(text::View(application_folder));
    if (!made->check.CreatePickupSubmitter()) return E_FAIL;
    if (!made->check.OpenConfigDb()) return PTCHCHK_E_NO_DATABASE;
    if (!made->check.ReadAll()) return PTCHCHK_E_NO_SETTINGS;
    if (!made->check.OpenStringTable()) return PTCHCHK_E_NO_TEXTS;
    *context = made.release();
    return S_OK;
  });
}

HRESULT PTCHCHK_CheckPatches(PatchCheckContext* context, DWORD* count, char16_t* url, DWORD size) {
  if (!context || !count || !url) return E_POINTER;
  *count = 0;
  if (size > 0) *url = 0;
  return com::Guard([&] {
    patchcheck::Patches found;
    com::Check(context->check.PatchUpdate(context->never, &found));
    *count = found.count;
    if (found.first_url.size() >= size) return PTCHCHK_E_BUFFER_TOO_SMALL;
    std::copy_n(found.first_url.c_str(), found.first_url.size() + 1, url);
    return S_OK;
  });
}

HRESULT PTCHCHK_CancelRequest(PatchCheckContext* context) {
  if (!context) return E_POINTER;
  context->check.CancelPendingCheck();
  return S_OK;
}

void PTCHCHK_Deinit(PatchCheckContext* context) {
  if (context) context->check.LogEnd();
  delete context;
}
