#include "platform/system/listener_signal.h"

#include <signal.h>
#include <sys/socket.h>

#include "platform/system/local_socket.h"

namespace sys {

bool SignalListener(const std::string& path, int type, int signal) {
  const Socket socket = NewLocalSocket(type | SOCK_NONBLOCK);
  ucred listener = {};
  socklen_t size = sizeof listener;
  if (!ConnectTo(socket, path) || getsockopt(socket.descriptor(), SOL_SOCKET, SO_PEERCRED, &listener, &size) != 0) {
    return false;
  }
  return listener.pid > 0 && kill(listener.pid, signal) == 0;  // one in another container has no id here
}

}  // namespace sys
