/*
 * Carries questions and controls to a running service over a local socket, whose path follows from
 * the folded name. AskService sends one number and waits for one ServiceAnswer, while
 * ListenAsService opens the service's end. A socket that nobody answers is how the rest of the
 * code learns that a service isn't running.
 */
#include "platform/system/service_socket.h"

#include <sys/socket.h>
#include <sys/time.h>

#include <cerrno>
#include <string>

#include "platform/system/listener_signal.h"
#include "platform/system/run_file.h"
#include "platform/system/service_keeping.h"
#include "platform/text/compare.h"

namespace sys {
namespace {

constexpr timeval kAnswerTime = {.tv_sec = 30, .tv_usec = 0};

std::string SocketPath(std::u16string_view name) {
  return RunFilePath("service", text::FoldCase(name));
}

// Reads errno, so it must directly follow the call that failed. A missing socket file and one left
// by a dead process both mean not active; EAGAIN is how a socket's time-out shows.
DWORD ErrorOfSocket() {
  switch (errno) {
    case ENOENT:
    case ECONNREFUSED:
    case ECONNRESET:
    case EPIPE:
      return ERROR_SERVICE_NOT_ACTIVE;
    case EAGAIN:
      return ERROR_SERVICE_REQUEST_TIMEOUT;
  }
  return ErrorOfErrno(errno);
}

}  // namespace

ServiceAnswer AskService(std::u16string_view name, DWORD request) {
  const Socket socket = NewLocalSocket(SOCK_SEQPACKET);
  const int descriptor = socket.descriptor();
  setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &kAnswerTime, sizeof kAnswerTime);
  setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &kAnswerTime, sizeof kAnswerTime);
  if (!ConnectTo(socket, SocketPath(name)) || send(descriptor, &request, sizeof request, MSG_NOSIGNAL) < 0) {
    return {.error = ErrorOfSocket(), .status = {}};
  }
  ServiceAnswer answer;
  // The service answers a control only after handling it, so this may wait up to kAnswerTime.
  const ssize_t size = TEMP_FAILURE_RETRY(recv(descriptor, &answer, sizeof answer, 0));
  if (size == sizeof answer) return answer;
  // A size of 0, a closed connection, falls through like a reset one.
  if (size < 0 && errno != ECONNRESET) return {.error = ErrorOfSocket(), .status = {}};
  // It ended before it could answer, which is what it was told to do.
  return {.error = request == SERVICE_CONTROL_STOP ? ERROR_SUCCESS : ERROR_SERVICE_NOT_ACTIVE, .status = {}};
}

bool SignalService(std::u16string_view name, int signal) {
  return SignalListener(SocketPath(name), SOCK_SEQPACKET, signal);
}

std::string DutyFilePath(std::u16string_view name) {
  return RunFilePath("duty", text::FoldCase(name));
}

std::string BreakFilePath(std::u16string_view name) {
  return RunFilePath("break", text::FoldCase(name));
}

Socket ListenAsService(std::u16string_view name) {
  Socket socket = NewLocalSocket(SOCK_SEQPACKET);
  const std::string path = SocketPath(name);
  if (!ListenAt(socket, path)) {
    // Set before returning, since ServiceHost passes LastError on to the launcher.
    SetLastError(ErrorOfErrno(errno, path));
    return Socket();
  }
  return socket;
}

void RemoveServiceSocket(std::u16string_view name) {
  unlink(SocketPath(name).c_str());
}

}  // namespace sys
