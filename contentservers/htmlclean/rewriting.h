// The scrubber's changes to text by configured rules.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "contentservers/htmlclean/scrub_config.h"

namespace htmlclean {

// These throw text::BadPattern and text::TooComplex.

std::u16string ApplyRules(const std::vector<Rule>& rules, std::u16string text);

// A style sheet or attribute as the style rules leave it, its escapes decoded and its comments removed. Nothing when
// there are no such rules.
std::optional<std::u16string> RewriteStyle(const std::vector<Rule>& style_rules, std::u16string_view style);

// Characters for their CSS escapes and HTML references. One that stands for "&" or a backslash stays, or what follows
// could make another escape with it.
std::u16string u_unescape(std::u16string_view text);

}  // namespace htmlclean
