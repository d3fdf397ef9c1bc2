// Addresses for an envelope, as people write them: "Smith, Bob" <bob@example.com>, or ann@example.com (Ann). They come
// out bare, in UTF-8, and only those that an envelope can hold.
//
// Nobody who is meant may get lost, so a name without a domain counts here. Of a header's fields
// platform/text/mail_address.h gives the addresses, and nothing else.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/variant.h"

namespace scanfw {

// The first address in the text; empty without one.
std::string AddressIn(std::u16string_view text);

// From a text with commas, an array with an address in each text, or the receivers of a message's envelope, which are
// bare already. Each address comes once, whatever the case of its letters. `all_usable` tells whether none was left
// out.
std::vector<std::string> AddressesIn(const VARIANT& value, bool* all_usable = nullptr);

}  // namespace scanfw
