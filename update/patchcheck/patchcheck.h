// One check for patches at once, in any process, beside the task that checks by itself. Like the task's, it mails the
// administrator the patches that it finds. The library is `patchcheck`.
#pragma once

#include "outside/patchprobe/patchprobe.h"

struct PatchCheckContext;

constexpr HRESULT PTCHCHK_E_BUFFER_TOO_SMALL = HRESULT(0x80004101);
constexpr HRESULT PTCHCHK_E_NO_DATABASE = HRESULT(0x80004102);
constexpr HRESULT PTCHCHK_E_NO_SETTINGS = HRESULT(0x80004103);
constexpr HRESULT PTCHCHK_E_NO_TEXTS = HRESULT(0x80004104);

extern "C" {

// `*context` is null after a failure.
PLATFORM_API HRESULT PTCHCHK_Init(PatchCheckContext** context, const char16_t* application_folder);

// Also when the task's check is switched off. `url` gets the first patch's page, and has room for `size` characters;
// when that is too little, the count is there all the same. APC_E_ALREADY_RUNNING while another check runs.
PLATFORM_API HRESULT PTCHCHK_CheckPatches(PatchCheckContext* context, DWORD* count, char16_t* url, DWORD size);

// From any thread: a check that is running ends at once with E_ABORT. Without one it does nothing.
PLATFORM_API HRESULT PTCHCHK_CancelRequest(PatchCheckContext* context);

// When no other call on the context runs or can still come.
PLATFORM_API void PTCHCHK_Deinit(PatchCheckContext* context);
}
