// The arguments of MAIL and RCPT: <ann@example.org> SIZE=1000
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace smtp {

struct Path {
  std::string address;          // as text::Address has it, without the way to it that old clients name; empty for <>
  std::string_view parameters;  // of the argument
};

// Nothing when the argument doesn't begin with the word ("FROM:"), or has no address in angle brackets.
std::optional<Path> ParsePath(std::string_view word, std::string_view argument);

// As text::Address has it; what is no address stays as it is, and is refused where that matters.
std::string AddressText(std::string_view address);

constexpr char kListSigns[] = " ,;<>()\"\\";  // they part or bracket addresses in a list
// Whether it is still one address, and the same, when it stands in a list: what parts or brackets addresses there may
// only stand in a quoted local part.
bool IsOneAddress(std::string_view address);

}  // namespace smtp
