// Picks the mail addresses out of a header field.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace training {

// Appends them as they stand, also those in display names. Throws text::TooComplex.
void extractemailsfromfields(std::u16string_view field, std::vector<std::u16string>* addresses);

// The same for a From field, whose names are nobody's addresses: in "boss@example.com" <eve@example.net> it is Eve's.
void ExtractSenders(std::u16string_view field, std::vector<std::u16string>* addresses);

}  // namespace training
