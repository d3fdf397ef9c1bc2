// Picks the mail addresses out of a header field.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace training {

// Appends them as they stand, also those in display names. Throws text::TooComplex.
void extractemailsfromfields(std::u16string_view field, std::vector<std::u16string>* addresses);

}  // namespace training
