// An edit for a password that is stored scrambled. See ConfigPage::Bind.
#pragma once

#include "common/passwords/passwords.h"
#include "console/framework/columns.h"

namespace console::column {

// While the edit can be used, it refuses characters that scrambling would lose.
Column Scrambled(int edit, const char16_t* name, passwords::Kind kind);

}  // namespace console::column
