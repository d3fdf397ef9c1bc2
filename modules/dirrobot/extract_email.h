// Finding addresses in any text, in a time linear in its length.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace dirrobot {

// From left to right. A local part is a run without white space and <>()[],;:@" or a text in quotes without a
// backslash; a domain begins with a letter, a digit or "_", and may go on with dots and hyphens too.
std::vector<std::u16string> extractemail(std::u16string_view text);

}  // namespace dirrobot
