// Bare e-mail addresses out of the text of address fields, with comments, quoted pairs and quoted local parts as
// RFC 5322 has them.
#pragma once

#include <set>
#include <string>
#include <string_view>

namespace framework {

// The address in a text such as `"Ann" <ann@example.com>` or `ann@example.com (Ann)`, or "" when it holds none. A local
// part keeps its quotes only when it needs them, and may then hold an at sign: the domain follows the last one.
std::u16string ExtractInfoFunction(std::u16string_view text);

// Adds each address of a To, Cc or Bcc field. A piece up to a comma that holds none is read together with the next one,
// since the comma may belong to a name.
void AddAddresses(std::u16string_view field, std::set<std::u16string>* addresses);

}  // namespace framework
