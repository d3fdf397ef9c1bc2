// The macros of SPF records: RFC 7208, section 7.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace spf {

bool IsMacroString(std::string_view text);
bool IsDomainSpec(std::string_view text);  // one that has to give a domain

// What a macro stands for, by its small letter.
using MacroValues = std::function<std::string(char letter)>;

// The domain as name servers are asked for it: without a point at its end, and without the labels in front that would
// make it too long.
std::string ExpandDomain(std::string_view domain_spec, const MacroValues& value_of);

}  // namespace spf
