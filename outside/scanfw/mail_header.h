// The header of a raw mail: reading it, and exchanging the subject without touching another byte.
#pragma once

#include <string>
#include <string_view>

#include "platform/com/interfaces.h"

namespace scanfw {

// All in front of the body, with the blank line if there is one. Of an endless header, the fields of its first
// megabyte.
std::string ReadHeader(IStream* mail);

// A copy of the mail in which the first Subject field has this text; one without such a field gets one on top.
com::Ptr<IStream> WithSubject(IStream* mail, std::u16string_view subject);

// The field's value: as it stands, or as encoded words when it isn't plain ASCII. Long values are folded.
std::string EncodeHeaderText(std::u16string_view text);

}  // namespace scanfw
