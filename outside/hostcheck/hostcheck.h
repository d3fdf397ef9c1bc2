// Tries whether the look-ups of a filter work from this machine, with the name server and the zones that are stored.
// What fails is written to the log "hostcheck".
#pragma once

#include <string>

#include "platform/com/unknown.h"
#include "platform/system/wait.h"

namespace hostcheck {

// Of block lists every enabled zone has to answer the test entries of RFC 5782, listed and not listed. For the other
// two the server has to know the domain of the setting DnsTestHost.
enum Kind : int { kDnsBlockLists = 0, kSpf = 1, kSenderDomain = 2, kUrlBlockLists = 3 };

constexpr int kPassed = 0;
constexpr int kFailed = 1;

}  // namespace hostcheck

// A handle for checks with the settings of this configuration database; negative when they cannot be read.
int HOSTCHKInit(IUnknown* connection);
// Fails soon after `cancel` is signalled. `findings` gets a line for each thing that is wrong.
int HOSTCHKCheck(int kind, int handle, sys::Event* cancel = nullptr, std::u16string* findings = nullptr);
std::u16string HOSTCHKServer(int handle);  // which its checks ask; empty for those of the system
void HOSTCHKUninit(int handle);
