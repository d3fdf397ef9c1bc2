/*
 * Reads one line of standard input, and on a terminal switches the echo off before and back on
 * after.
 */
#include "command/password_prompt.h"

#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <iostream>

namespace {

// Global because the signal handler, which can capture nothing, needs it too.
termios terminal_before;

void RestoreTerminal() {
  tcsetattr(STDIN_FILENO, TCSANOW, &terminal_before);
}

}  // namespace

std::optional<std::string> ReadPassword() {
  const bool is_terminal = tcgetattr(STDIN_FILENO, &terminal_before) == 0;
  if (is_terminal) {
    // Installed before the echo goes off, so an interrupt cannot leave the terminal silent.
    std::signal(SIGINT, [](int signal) {
      RestoreTerminal();
      _exit(128 + signal);
    });
    termios silent = terminal_before;
    silent.c_lflag = (silent.c_lflag & ~ECHO) | ECHONL;
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent);
    std::fputs("Password: ", stderr);
  }
  std::string password;
  const bool is_read = bool(std::getline(std::cin, password));
  if (is_terminal) RestoreTerminal();
  return is_read ? std::optional(password) : std::nullopt;
}
