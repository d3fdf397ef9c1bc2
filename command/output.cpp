/*
 * Makes text harmless to a terminal, prints it, and runs commands so that a failure becomes one
 * line and an exit code. Say and Fail send their text through Printable. RunCommand changes to the
 * owner's account first, then checks the installation, and only then calls the command.
 */
#include "command/output.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdio>

#include "command/installation_check.h"
#include "platform/com/described.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"

namespace {

// Line feeds count as well, so text with several lines comes out as one.
bool Steers(char16_t c) {
  const bool is_control = (c < 0x20 && c != u'\t') || (c >= 0x7F && c < 0xA0);
  return is_control || (c >= 0x2028 && c <= 0x202E) || (c >= 0x2066 && c <= 0x2069);
}

}  // namespace

std::string Printable(std::string_view bytes) {
  std::u16string text = text::FromUtf8(bytes);
  // Bytes that are no UTF-8 don't survive the way to UTF-16 and back, which is how they are
  // recognised.
  if (text::ToUtf8(text) != bytes) text = text::FromAnsi(bytes);
  std::replace_if(text.begin(), text.end(), Steers, u'\uFFFD');
  return text::ToUtf8(text);
}

void Say(std::string_view line) {
  // The line feed is added after Printable, which would replace it.
  std::fputs((Printable(line) + '\n').c_str(), stdout);
  std::fflush(stdout);
}

int Fail(std::string_view command, std::string_view reason) {
  std::fputs(("quillon " + std::string(command) + ": " + Printable(reason) + '\n').c_str(), stderr);
  return 1;
}

int RunCommand(std::string_view command, const std::function<int()>& run, const std::string& lead) {
  std::string place(command);
  try {
    const uid_t caller = geteuid();
    sys::ActAsOwner();
    const passwd* const owner = geteuid() != caller ? getpwuid(geteuid()) : nullptr;
    if (owner) place += std::string(", as the account ") + owner->pw_name;  // which may not write where root may
    const std::string unusable = FindUnusableFile();
    return unusable.empty() ? run() : Fail(place, lead + unusable);
  } catch (const _com_error& error) {
    return Fail(place, lead + text::ToUtf8(com::ReasonOf(error)));
  } catch (const std::exception& error) {
    return Fail(place, lead + error.what());
  }
}
