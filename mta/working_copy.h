// The mail as its chain sees it. The caller's stream mostly lies in another process, and all other mail would wait
// with every read and write of it; so the chain gets a copy in memory, and the caller its changes afterwards.
#pragma once

#include "platform/com/interfaces.h"

// Of a very large mail, and of one that can't be read, no copy is made: the result is the original then.
com::Ptr<IStream> WorkingCopyOf(IStream* original);

// If the stream is such a copy and has changed, its original gets its content, as by SaveMessage.
HRESULT WriteBack(IStream* stream);
