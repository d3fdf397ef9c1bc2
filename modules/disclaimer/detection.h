// Whether a plain text carries a disclaimer already, also quoted or broken into other lines: all its words stand there
// in their order, with small gaps. A disclaimer of less than 100 characters is never found.
#pragma once

#include <string_view>

namespace disclaimer {

bool detectDisclaimer(std::u16string_view disclaimer, std::u16string_view body);

}  // namespace disclaimer
