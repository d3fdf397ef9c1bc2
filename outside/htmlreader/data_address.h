// Addresses that hold a page themselves: <iframe src="data:text/html;base64,PGI+cGlsbHM8L2I+">.
#pragma once

#include <string>
#include <string_view>

namespace html {

// Its beginning tells, if no white space stands in front. Pictures hold none, but for drawings, whose words are text.
bool HoldsPage(std::u16string_view address);
std::u16string HeldPage(std::u16string_view address);

}  // namespace html
