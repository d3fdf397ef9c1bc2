// The connection to a POP3 server. Its operations return the result codes, and copy the dialogue into the session log.
// Each has the time-out as a whole; a long text gets it anew as long as it makes headway.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/net/client_connection.h"
#include "pullsvc/result_codes.h"
#include "pullsvc/session_log.h"

namespace pullsvc {

class COrvelClientSocket {
 public:
  COrvelClientSocket(const net::Patience& patience, CSessionLog& log) : patience_(patience), log_(log) {}

  int Connect(const std::string& host, WORD port);
  int StartTls();
  void Disconnect() { connection_.reset(); }
  bool is_encrypted() const { return connection_ && connection_->is_encrypted(); }
  const std::string& failure() const { return failure_; }  // the last one, in words

  // A command and the first line of its reply, both without their line end. `secret` is a part of the command; should
  // the server repeat it, neither the log nor the reply has it.
  int Write(const std::string& command, std::string_view secret = {});
  int Read(std::string* reply, std::string_view secret = {});
  // What follows that line, up to the lone dot and without the dots that were added. It fails at `limit` bytes.
  int ReadText(std::string* text, size_t limit);
  // The reply to the last command of a visit, for which the stop waits a moment. When another reply was left unread,
  // it waits until the server hangs up, and fails.
  int ReadLastReply(std::string* reply);

 private:
  template <class Step>
  int Try(const char* function, Step step);

  const net::Patience patience_;
  CSessionLog& log_;
  std::optional<net::ClientConnection> connection_;
  bool is_in_step_ = true;  // no operation has failed
  std::string failure_;
};

}  // namespace pullsvc
