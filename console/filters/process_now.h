// Asking a training task for a pass at once. A message says that it has begun, or why not.
#pragma once

#include <functional>
#include <string>

namespace console {

struct ImapSettings {
  std::u16string server, user, password;
  int port = 0;
  bool use_ssl = false;
};

// The task for this server's folders.
void RequestProcessNow();
// The IMAP task, which uses these settings for the pass. Nobody would see it fail, so `test` tries them first; where
// they do not work it says so, and is false.
void RequestProcessNow(const ImapSettings& settings, const std::function<bool()>& test);

}  // namespace console
