// Asking a training task for a pass at once. A message says that it has begun, or why not.
#pragma once

#include <string>

namespace console {

struct ImapSettings {
  std::u16string server, user, password;
  int port = 0;
  bool use_ssl = false;
};

void RequestProcessNow();                              // the task for this server's folders
void RequestProcessNow(const ImapSettings& settings);  // the IMAP task, which uses these for the pass

constexpr int kTaskNotReached = 459;

}  // namespace console
