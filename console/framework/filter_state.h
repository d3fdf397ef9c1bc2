// Whether a filter is on, and what becomes of the mail that it objects to, in a few words.
#pragma once

#include <string>

namespace console {

// As in "On: tagged. ", for a text that follows. Empty when it cannot be read. The key is that of the table `actions`.
std::u16string FilterState(std::u16string_view module_key);

}  // namespace console
