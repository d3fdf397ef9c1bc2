#include "platform/system/service_socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>

#include <cerrno>
#include <string>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/run_file.h"
#include "platform/text/compare.h"

namespace sys {
namespace {

constexpr timeval kAnswerTime = {.tv_sec = 30, .tv_usec = 0};

std::string SocketPath(std::u16string_view name) {
  return RunFilePath("service", text::FoldCase(name));
}

Socket NewSocket() {
  return Socket(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
}

// Connects or binds. An address has room for a hundred characters only, so the folder is named by its descriptor.
bool UseAddress(int (*operation)(int, const sockaddr*, socklen_t), const Socket& socket, const std::string& path) {
  const Socket folder(open(FolderOf(path).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!folder.is_open()) return false;
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  const std::string short_path = "/proc/self/fd/" + std::to_string(folder.descriptor()) + "/" + FileNameOf(path);
  short_path.copy(address.sun_path, sizeof address.sun_path - 1);
  return operation(socket.descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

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
  const Socket socket = NewSocket();
  const int descriptor = socket.descriptor();
  setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &kAnswerTime, sizeof kAnswerTime);
  setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &kAnswerTime, sizeof kAnswerTime);
  if (!UseAddress(connect, socket, SocketPath(name)) || send(descriptor, &request, sizeof request, MSG_NOSIGNAL) < 0) {
    return {.error = ErrorOfSocket(), .status = {}};
  }
  ServiceAnswer answer;
  const ssize_t size = TEMP_FAILURE_RETRY(recv(descriptor, &answer, sizeof answer, 0));
  if (size == sizeof answer) return answer;
  if (size < 0 && errno != ECONNRESET) return {.error = ErrorOfSocket(), .status = {}};
  // It ended before it could answer, which is what it was told to do.
  return {.error = request == SERVICE_CONTROL_STOP ? ERROR_SUCCESS : ERROR_SERVICE_NOT_ACTIVE, .status = {}};
}

Socket ListenAsService(std::u16string_view name) {
  Socket socket = NewSocket();
  const std::string path = SocketPath(name);
  unlink(path.c_str());  // of an instance that was killed
  if (fchmod(socket.descriptor(), kGroupFile) != 0 || !UseAddress(bind, socket, path) ||
      listen(socket.descriptor(), SOMAXCONN) != 0) {
    SetLastError(ErrorOfErrno(errno, path));
    return Socket();
  }
  return socket;
}

void RemoveServiceSocket(std::u16string_view name) {
  unlink(SocketPath(name).c_str());
}

}  // namespace sys
