// Runs a mail through the engine for incoming mail, as if it had just been received, and says in plain words what
// became of it.
#pragma once

#include <string>

// The program's result: 0 when the mail was scanned. What cannot be read raises a _com_error.
int ScanMail(const std::string& content);
