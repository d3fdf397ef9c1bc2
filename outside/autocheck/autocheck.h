// Asks whether a newer build has been published. The answer is a file that holds the newest build's number, and is
// fetched through the proxy of proxy_settings. Nothing is installed. The library is `autocheck`.
#pragma once

#include "platform/text/types.h"

constexpr HRESULT AUTOCHECK_NO_NEW_BUILD = 0, AUTOCHECK_NEW_BUILD = 1;

// Negative when the number cannot be had or read; com::TakeDescription then tells why.
extern "C" PLATFORM_API HRESULT AdvancedAutoCheck(const char16_t* address, DWORD installed_build, DWORD seconds);
