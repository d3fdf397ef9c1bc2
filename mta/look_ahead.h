// A sixth function that a content module may export, to shorten the time for which a mail holds up the chain.
#pragma once

#include "platform/com/interfaces.h"

// VT_UNKNOWN, while a module processes the message: what its MTAM_LookAhead has found.
constexpr char16_t ORVEL_MTA_Findings[] = u"ORVEL_MTA_Findings";

// Called before the message's turn, for several at a time and while another is in the chain. The bag has the mail and
// its envelope. The message may never reach the module, or changed, or after a change of the settings: so this has no
// effects, and the module uses its findings only where they are what it would find then.
extern "C" PLATFORM_API void MTAM_LookAhead(void* context, IPropertyBag* bag, IUnknown** findings);
