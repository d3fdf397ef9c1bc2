// What keeps a dialog from being understood, or used by keyboard.
#pragma once

#include "platform/ui/resources.h"

namespace ui {

// A line for each flaw: a mnemonic twice, a page without a guide, a field without a caption.
std::vector<std::string> FindFlaws(const Resources& resources);

}  // namespace ui
