// The IMAP connection of one pass, whose events go to the task's log.
#pragma once

#include "platform/net/imap_client.h"
#include "tasks/training/log.h"

namespace remotefolders {

class CImapClient : public net::ImapClient {
 public:
  CImapClient(const training::Log& log, const net::Patience& patience);
  ~CImapClient() { Disconnect(); }

  // These two log what the server answers. Its refusal is an empty answer; only a lost connection throws.
  bool HasCapability(std::string_view name);
  std::string SendCommand(std::string_view command);

 private:
  static net::ImapEvents EventsFor(const training::Log& log, const char* const* trail_line);
  std::string Ask(std::string_view command, const char* trail_line);

  const char* trail_line_ = nullptr;  // for the server's lines, while they are logged
};

// Whether the step succeeds. The line takes the values, and then the code and the text of the step's ImapError.
template <class Step, class... T>
bool Succeeds(const training::Log& log, Step step, const std::string& failure_line, const T&... values) {
  try {
    step();
    return true;
  } catch (const net::ImapError& error) {
    log.Error(failure_line.c_str(), values..., error.code(), error.what());
    return false;
  }
}

}  // namespace remotefolders
