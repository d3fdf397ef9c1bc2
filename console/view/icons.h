// The pictures of icons/, drawn at any size in a colour of the palette.
#pragma once

#include <QIcon>
#include <optional>
#include <string_view>

#include "console/view/look.h"

namespace view {

// Null for a name that no file has. States such as "warning" bring their own colour.
QIcon Icon(std::string_view name, Tone tone = Tone::kText);
std::optional<Tone> OwnTone(std::string_view name);

// The name of a node's image; empty for a number that has none.
std::string_view IconName(int image);

}  // namespace view
