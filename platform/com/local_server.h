// Classes whose objects live in another process of the installation.
#pragma once

#include "platform/com/activation.h"

// What a call into another process can end with, beside the method's own result. The object is then of no more use,
// except after the first.
constexpr HRESULT RPC_E_SERVERFAULT = HRESULT(0x80010105);         // an exception left the method
constexpr HRESULT RPC_E_DISCONNECTED = HRESULT(0x80010108);        // the object no longer exists
constexpr HRESULT RPC_S_SERVER_UNAVAILABLE = HRESULT(0x800706BA);  // nobody listens, and the program can't be started
constexpr HRESULT RPC_S_CALL_FAILED = HRESULT(0x800706BE);         // the process ended during the call
constexpr HRESULT RPC_S_CALL_FAILED_DNE = HRESULT(0x800706BF);     // it was gone before the call
