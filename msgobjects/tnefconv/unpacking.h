// From the TNEF part of a mail to a tree of packed items: the message, its texts and attachments, and the same for each
// message inside it. What fails raises a _com_error.
#pragma once

#include "contentservers/tnefsplit/tnefsplit.h"
#include "mime/message.h"

namespace tnefconv {

// The mail itself or one of its direct parts. E_INVALIDARG when there is none.
mime::CMimeEntity& FindTnefPart(mime::CMimeMessage& message);
bool HasTnefPart(mime::CMimeMessage& message);

com::Ptr<IPackedFile> CreateRootItem(mime::CMimeEntity& tnef);

// After a failure the tree holds what was unpacked. The first call in a process sets the limit for all. Whoever only
// reads the mail may have damage passed over.
void tnef2packitem(IUnpackingPlugin& decoder, IPackedFile& root, DWORD byte_limit, bool reads_on = false);

void HeadersInPackitem(IPackedFile& root, const mime::CMimeMessage& message);

}  // namespace tnefconv
