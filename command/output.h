// What the commands print. Much of it comes from mail, so no control character reaches the terminal.
#pragma once

#include <functional>
#include <string>
#include <string_view>

// UTF-8 with U+FFFD for each character that could steer a terminal, or turn the direction of its text. Bytes that are
// no UTF-8 are read as in the ANSI code page. Tabs stay.
std::string Printable(std::string_view bytes);

// A line on the standard output, at once and whole, from any thread.
void Say(std::string_view line);

// Writes "quillon COMMAND: reason" to the standard error, and returns the exit code for it.
int Fail(std::string_view command, std::string_view reason);

// The exit code of `run`, which root has done by the installation's own account. An installation that this account
// cannot use and an exception are failures; `lead` stands in front of their reasons.
int RunCommand(std::string_view command, const std::function<int()>& run, const std::string& lead = {});
