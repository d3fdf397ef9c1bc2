// Whether what a person has typed is an address, a domain, a host name or a path. The grammar is smaller than that of
// mail: no comments, no escapes, no address literals.
#pragma once

#include <string_view>
#include <vector>

namespace console {

// These three allow white space around the text. A domain may end in a dot, an address may not.
bool IsValidEmailAddressW(std::u16string_view text);
bool IsValidDomainW(std::u16string_view text);
bool IsValidEmailOrDomainW(std::u16string_view text);

// More than two characters, with exactly one at sign, which is not the last.
bool HasSingleAtSignW(std::u16string_view text);

bool IsValidFileNameCharW(char16_t c);
// Characters of file names, slashes of both kinds and colons; also none at all.
bool IsValidPathCharsW(std::u16string_view text);
// The name of a folder of a mailbox; a slash leads to a folder within.
bool IsValidMailboxFolder(std::u16string_view name);

// ASCII letters and digits, with dots and hyphens between them.
bool IsValidHostNameA(std::string_view text);

// What the stored form of a password for a database or a proxy can hold: no blank, and nothing beyond Latin-1.
bool IsStorablePassword(std::u16string_view password);

// Of all scripts.
bool IsBlank(char16_t c);
std::u16string_view TrimBlanks(std::u16string_view text);

// What stands between commas, semicolons and spaces.
std::vector<std::u16string_view> WordsIn(std::u16string_view text);

}  // namespace console
