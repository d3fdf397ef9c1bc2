/*
 * Speaks to a POP3 server over one connection and turns its failures into result codes. The
 * operations hand their work to Try, which starts the time-out anew, runs the step and looks up a
 * ConnectionError in kFailures. Connect has to come first; without a connection the others return
 * POP3_E_INVALID_SOCKET. Commands and replies also go to the session log, with a given secret
 * masked. A failed step clears is_in_step_, which later decides how ReadLastReply treats what
 * arrives.
 */
#include "pullsvc/client_socket.h"

#include "platform/smtp/data_reader.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {
namespace {

using net::ConnectionError;

constexpr std::chrono::seconds kLastReplyTime{2};  // a service has four to stop
constexpr size_t kHeadway = 64 * 1024;             // bytes of a text for each time-out

struct Failure {
  ConnectionError::Kind kind;
  int code;
  When when;
  const char* line;  // behind the function's name
};
// Try relies on finding a row, so a new kind needs one here.
constexpr Failure kFailures[] = {
    {ConnectionError::kHostNotFound, POP3_E_HOST_NOT_FOUND, kInDebugMode, "(): gethostbyname() failed"},
    {ConnectionError::kRefused, POP3_E_CONNECTION_REFUSED, kInDebugMode, "(): error: Connection to POP server failed"},
    {ConnectionError::kTimedOut, POP3_E_TIMEOUT, kInDebugMode, "()  - timed out"},
    {ConnectionError::kStopped, POP3_E_STOPPED, kInDebugMode, "(): Stop service event received."},
    {ConnectionError::kClosed, POP3_E_SOCKET, kAlways, "() - the connection has ended"},
    {ConnectionError::kTls, POP3_E_TLS, kInDebugMode, "() - handshake failed"},
    {ConnectionError::kBroken, POP3_E_SOCKET, kAlways, "() - SOCKET ERROR; permenent error"},
};

// From the end, so that a secret which also stands in the first word leaves the command or the status as it is.
std::string Hidden(std::string line, std::string_view secret) {
  const size_t first_blank = line.find(' ');
  for (size_t end = line.size(); !secret.empty() && end >= secret.size();) {
    // With the secret PASS, "PASS PASS" becomes "PASS *****": the match at 5 is replaced, the one
    // at 0 lies before the blank and ends the loop. A line without a blank stays as it is.
    end = line.rfind(secret, end - secret.size());
    if (end == line.npos || end < first_blank) break;
    line.replace(end, secret.size(), "*****");
  }
  return line;
}

}  // namespace

template <class Step>
int COrvelClientSocket::Try(const char* function, Step step) {
  const FunctionTrace trace(function);
  try {
    if (connection_) connection_->StartCountdown();
    step();
    return 0;
  } catch (const ConnectionError& error) {
    const Failure& failure = *std::ranges::find(kFailures, error.kind(), &Failure::kind);
    is_in_step_ = false;
    failure_ = error.what();
    DebugLogF(failure.when, "%s%s (%s)", function, failure.line, failure_);
    return failure.code;
  }
}

int COrvelClientSocket::Connect(const std::string& host, WORD port) {
  is_in_step_ = true;
  return Try("COrvelClientSocket::Connect", [&] { connection_.emplace(host, port, patience_); });
}

int COrvelClientSocket::StartTls() {
  if (!connection_) return POP3_E_INVALID_SOCKET;
  const int result = Try("COrvelClientSocket::StartTls", [&] { connection_->StartTls(); });
  // A connection that ends or breaks during the handshake counts as a TLS failure; a time-out or a
  // stop keeps its own code.
  return result == POP3_E_SOCKET ? POP3_E_TLS : result;
}

int COrvelClientSocket::Write(const std::string& command, std::string_view secret) {
  if (!connection_) return POP3_E_INVALID_SOCKET;
  return Try("COrvelClientSocket::Write", [&] {
    connection_->Write(command + "\r\n");
    log_.WriteLine("client> ", Hidden(command, secret));
  });
}

int COrvelClientSocket::Read(std::string* reply, std::string_view secret) {
  if (!connection_) return POP3_E_INVALID_SOCKET;
  return Try("COrvelClientSocket::Read", [&] {
    *reply = Hidden(connection_->ReadLine(), secret);
    log_.WriteLine("server> ", *reply);
  });
}

int COrvelClientSocket::ReadText(std::string* text, size_t limit) {
  if (!connection_) return POP3_E_INVALID_SOCKET;
  return Try("COrvelClientSocket::Read", [&] {
    // If the text passes the first mark with 70,000 bytes, the countdown restarts and the next
    // mark is 135,536. A server that sends less than 64 KB within a time-out fails, however
    // steadily it sends, unless the text ends first.
    size_t next_mark = kHeadway;
    for (smtp::DataReader reader; !reader.is_complete();) {
      if (text->size() >= limit) throw ConnectionError(ConnectionError::kBroken, "a reply has no end");
      const std::string_view arrived = connection_->Peek();
      std::string_view rest = arrived;
      reader.Take(&rest, text, limit);
      const std::string_view taken = arrived.substr(0, arrived.size() - rest.size());
      log_.WriteLine("server> ", taken);
      // Removes just what the reader took; bytes behind the lone dot stay for the next read.
      connection_->Skip(taken.size());
      if (text->size() < next_mark) continue;
      next_mark = text->size() + kHeadway;
      connection_->StartCountdown();
    }
  });
}

// Hanging up on unread bytes could make the server miss the command.
int COrvelClientSocket::ReadLastReply(std::string* reply) {
  if (!connection_) return POP3_E_INVALID_SOCKET;
  connection_->OutlastStop(kLastReplyTime);
  if (is_in_step_) return Read(reply);
  // The loop ends when the connection throws, so this path returns an error code.
  return Try("COrvelClientSocket::Read", [&] {
    while (true) connection_->Skip(connection_->Peek().size());
  });
}

}  // namespace pullsvc
