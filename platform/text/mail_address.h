// E-mail addresses as mail programs and people write them: "Smith, Bob" <bob@example.com>, ann@example.com (Ann), or
// Team: ann@example.com, bob@example.com; with the comments, quoted texts and groups of RFC 5322 and the letters of
// RFC 6531. What a name or a comment says is nobody's address.
#pragma once

#include <string_view>
#include <vector>

#include "platform/text/address.h"

namespace text {

// The one whom a mail with this From field is from, or nobody when the field does not say. The first text in brackets
// decides, for what stands before it may belong to a name with a comma; without any there has to be just one address.
PLATFORM_API Address SenderIn(std::u16string_view from);

// The same of a text that is to hold one address: without brackets it may hold nothing else.
PLATFORM_API Address OnlyAddressIn(std::u16string_view text);

// The addresses of a list such as a To field, in its order. A local part in quotes may hold an at sign: the domain
// follows the last one.
PLATFORM_API std::vector<Address> AddressesIn(std::u16string_view list);

}  // namespace text
