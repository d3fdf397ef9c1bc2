#include "platform/system/listener_signal.h"

#include <signal.h>
#include <sys/socket.h>

#include "platform/system/local_socket.h"

namespace sys {

std::optional<pid_t> ListenerAt(const std::string& path, int type) {
  const Socket socket = NewLocalSocket(type | SOCK_NONBLOCK);
  ucred listener = {};
  socklen_t size = sizeof listener;
  if (!ConnectTo(socket, path) || getsockopt(socket.descriptor(), SOL_SOCKET, SO_PEERCRED, &listener, &size) != 0) {
    return std::nullopt;
  }
  return listener.pid;
}

bool SignalListener(const std::string& path, int type, int signal) {
  const pid_t listener = ListenerAt(path, type).value_or(0);
  return listener > 0 && kill(listener, signal) == 0;
}

}  // namespace sys
