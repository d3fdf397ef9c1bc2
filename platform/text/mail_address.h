// E-mail addresses as mail programs and people write them: "Smith, Bob" <bob@example.com>, ann@example.com (Ann), or
// Team: ann@example.com, bob@example.com; with the comments, quoted texts and groups of RFC 5322 and the letters of
// RFC 6531. What a name or a comment says is nobody's address.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace text {

// The one whom a mail with this From field is from, or "" when the field does not say. The first text in brackets
// decides, for what stands before it may belong to a name with a comma; without any there has to be just one address.
PLATFORM_API std::u16string SenderIn(std::u16string_view from);

// The addresses of a list such as a To field, in its order. Each is a PlainAddress (platform/text/domain.h). A local
// part in quotes may hold an at sign: the domain follows the last one.
PLATFORM_API std::vector<std::u16string> AddressesIn(std::u16string_view list);

}  // namespace text
