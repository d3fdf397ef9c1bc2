/*
 * Opens the log of one mailbox and appends lines to it, each led by the time. Outside debug mode
 * the optional file stays empty, and every write returns without doing anything.
 */
#include "pullsvc/session_log.h"

#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

CSessionLog::CSessionLog(const Mailbox& mailbox) {
  if (!IsDebugMode()) return;
  std::string name = "fetchwell_" + mailbox.Name() + ".log";
  // The name must stay a single file name: "a/b" gives fetchwell_a_b.log. The cast to BYTE keeps
  // the bytes of non-ASCII letters, negative in a signed char, from counting as control
  // characters.
  std::ranges::replace_if(
      name, [](char c) { return c == '/' || c == '\\' || BYTE(c) < ' ' || c == '\x7F'; }, '_');
  file_.emplace(sys::JoinPath(sys::LogFolder(), name), kLargestLog, 0600);
}

void CSessionLog::WriteLine(std::string_view lead, std::string_view text) {
  if (file_) file_->Append(LogTime().append(lead).append(text).append("\r\n"));
}

void CSessionLog::WriteAbout(const char* step, const COrvelMessage& message) {
  if (!file_) return;
  const COrvelMsgHeader& header = message.header();
  WriteLine(step, " processing email with Subject: '" + header.GetFieldValue("subject") +
                      "' and Message-Id: " + header.GetFieldValue("message-id"));
}

}  // namespace pullsvc
