// Asks which patches have been announced for the installed build. The list is an XML file at the address of the setting
// PatchListUrl, and is fetched through the proxy of proxy_settings; docs/updates.md shows one. Nothing is installed.
// The library is `patchprobe`.
#pragma once

#include "platform/com/variant.h"

struct PatchProbe;

constexpr HRESULT APC_E_ALREADY_RUNNING = HRESULT(0x80004100);

constexpr char APC_FIELD_PATCHURL[] = "patchurl";  // a page about the patches
constexpr char APC_FIELD_PATCHNAMEID[] = "patchnameid";
constexpr char APC_FIELD_PATCHLINK[] = "patchlink";
constexpr char APC_FIELD_KBLINK[] = "kblink";
constexpr char APC_FIELD_INSTDESC[] = "instdesc";
constexpr char APC_FIELD_PATCHCREATIONDATE[] = "patchcreationdate";  // VT_DATE; the others are VT_BSTR

extern "C" {

// The processes of an installation have one handle open at a time: a second gives APC_E_ALREADY_RUNNING.
PLATFORM_API HRESULT APC_Init(PatchProbe** probe);
PLATFORM_API HRESULT APC_Deinit(PatchProbe* probe);

// A list that cannot be had or read is a failure, never a count of 0; com::TakeDescription tells why.
PLATFORM_API HRESULT APC_CheckPatchUpdates(PatchProbe* probe, const char* product_id, DWORD build, DWORD* count);
// From any thread. The handle's running check ends at once with E_ABORT, and so do its later ones.
PLATFORM_API HRESULT APC_CancelRequest(PatchProbe* probe);

// Of the patches that the last check counted, from 0. It overwrites `*value`, which the caller clears afterwards.
PLATFORM_API HRESULT APC_GetPatchField(const PatchProbe* probe, DWORD index, const char* field, VARIANT* value);
}
