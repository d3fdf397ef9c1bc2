// A text of a mail, decoded piece by piece.
#pragma once

#include <functional>

#include "mta/shown_texts.h"

// Until the text ends or `take` answers false. Zeros are left out, as mail programs show nothing for them. What fails
// raises a _com_error.
void ReadInBlocks(const ShownText& text, const std::function<bool(std::u16string_view)>& take);
