// The mail as its chain sees it. The caller's stream mostly lies in another process, and all other mail would wait
// with every read and write of it; so the chain gets a copy, and the caller its changes afterwards.
#pragma once

#include "platform/com/interfaces.h"

// The original itself when no copy can be made.
com::Ptr<IStream> WorkingCopyOf(IStream* original);

// If the stream is such a copy and has changed, its original gets its content, as by SaveMessage.
HRESULT WriteBack(IStream* stream);
