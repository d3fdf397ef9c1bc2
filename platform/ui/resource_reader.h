// Reads dialog files and files of texts. A line that is wrong is a std::invalid_argument that names it.
#pragma once

#include "platform/ui/resources.h"

namespace ui {

Element ReadDialogFile(std::string_view path, std::string_view content);
void ReadTextsFile(std::string_view path, std::string_view content, std::map<int, std::u16string>& texts);

}  // namespace ui
