// The log of one mailbox, in debug mode only: all that client and server say to each other. It holds whole mails, so
// only the installation's owner can read it.
#pragma once

#include <optional>
#include <string_view>

#include "platform/system/append_lines.h"
#include "pullsvc/down_conf.h"
#include "pullsvc/message.h"

namespace pullsvc {

class CSessionLog {
 public:
  explicit CSessionLog(const Mailbox& mailbox);
  ~CSessionLog() { WriteLine("Session ended"); }

  void WriteLine(std::string_view lead, std::string_view text = {});
  void LogMessageStart(const COrvelMessage& message) { WriteAbout("Start", message); }
  void LogMessageEnd(const COrvelMessage& message) { WriteAbout("End", message); }

 private:
  void WriteAbout(const char* step, const COrvelMessage& message);

  std::optional<sys::LineFile> file_;  // in debug mode
};

}  // namespace pullsvc
