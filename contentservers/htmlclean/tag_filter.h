// Makes a tag anew from what the configuration allows of it.
#pragma once

#include <string>
#include <string_view>

#include "contentservers/htmlclean/scanner.h"
#include "contentservers/htmlclean/scrub_config.h"

namespace htmlclean {

struct FilteredTag {
  std::u16string name;  // in lower case, with a "/" in front when the tag closes an element
  std::u16string text;  // empty when the tag is not allowed
};

// `tag` runs from "<" to ">". In a stream, style attributes are rewritten as well.
FilteredTag FilterTag(std::u16string_view tag, Form form, const ScrubConfig& config);

// A style element after the style rules; nothing when there are none, or when they left no style element.
std::u16string FilterStyleSheet(std::u16string_view element, const ScrubConfig& config);

}  // namespace htmlclean
