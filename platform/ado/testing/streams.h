// Stream and message objects, as a caller of the suite would hand them in.
#pragma once

#include "platform/ado/stream.h"

namespace ado {

com::Ptr<_Stream> NewStream();  // not yet open
com::Ptr<IMessage> NewMessage(const com::Ptr<IStream>& raw_mail);

}  // namespace ado
