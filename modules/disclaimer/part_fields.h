// The fields of a text part that tell what it is and how its body is written.
#pragma once

#include <string_view>

#include "mime/mimeobj/mimeobj.h"

namespace disclaimer {

bool IsAttachment(IMimeEntity& part);

// Whether it is one of MIME's own. Text that is added to a body in any other would ruin it.
bool HasKnownEncoding(IMimeEntity& part);

// What a part's transfer encoding forbids its body.
struct TransferLimits {
  bool has_short_lines;  // of at most 998 bytes
  bool has_seven_bits;
};
TransferLimits LimitsOf(IMimeEntity& part);

// Each leaves one field of its name. The type's other parameters stay.
void SetCharset(IMimeEntity& part, std::string_view charset);
void SetQuotedPrintable(IMimeEntity& part);

}  // namespace disclaimer
