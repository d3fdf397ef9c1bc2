// Encoding for those who have to know what a code page lacks. No look-alike is ever put in a character's place.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// What stands for a code point that the page lacks.
enum class Lacking {
  kQuestionMark,
  kReference,  // "&#8364;"
};

struct Encoded {
  std::string bytes;
  bool is_exact;  // every character went in unchanged
};

// Nothing for an unknown code page.
PLATFORM_API std::optional<Encoded> EncodeExactly(DWORD code_page, std::u16string_view text,
                                                  Lacking lacking = Lacking::kQuestionMark);

}  // namespace text
