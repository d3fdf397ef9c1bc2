// The actions in words: for the debug log, and for people who read the CSV records.
#pragma once

#include <string>

#include "outside/scanfw/actions.h"

// "QLS_ACTION_DELETE"
std::u16string_view NameOf(QLS_ACTION action);

// "Save to Folder <@1>|Tag Subject", where @1 stands for the saved file. Empty for actions that people needn't know.
std::u16string BuildActionText(DWORD actions);
