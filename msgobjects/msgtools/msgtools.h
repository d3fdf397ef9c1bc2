// Editing a mail through its message object: address fields are hidden from whoever handles the mail next, and brought
// back; gaps in a stream are opened and closed.
#pragma once

#include "platform/ado/stream.h"

extern "C" {

// Hiding renames the first Sender, From, To and CC field of the header to a name that begins with "x-orvel-ql-". Both
// give E_NOTIMPL when they have done their work, whether there was a field or not.
PLATFORM_API HRESULT hideEmailHeaders(IMessage* message);
PLATFORM_API HRESULT unhideEmailHeaders(IMessage* message);

// Moves what follows `offset` on by `count` bytes. What stood there stays in the gap.
PLATFORM_API HRESULT stmPositiveShiftBy(_Stream* stream, LONG offset, LONG count);
// Removes the `count` bytes in front of `offset`, or the first `count` bytes when it is 0.
PLATFORM_API HRESULT stmNegativeShiftBy(_Stream* stream, LONG offset, LONG count);
}
