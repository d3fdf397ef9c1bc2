// What plain text can show of the characters in RTF.
#pragma once

#include "outside/rtfreader/fonts.h"

namespace tnefsplit {

// Text instead of a character that plain text does not have; empty for all others.
std::string_view Replacement(rtf::Font font, BYTE character);
bool IsLeadByte(DWORD code_page, BYTE character);

// Code pages of one family need no conversion between each other. 0 for those without a family.
DWORD FamilyOf(DWORD code_page);

}  // namespace tnefsplit
