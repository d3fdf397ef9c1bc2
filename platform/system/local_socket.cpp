#include "platform/system/local_socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "platform/system/file.h"
#include "platform/system/path.h"

namespace sys {
namespace {

// An address has room for a hundred characters only, so the folder is named by its descriptor.
bool UseAddress(int (*operation)(int, const sockaddr*, socklen_t), const Socket& socket, const std::string& path) {
  const Socket folder(open(FolderOf(path).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!folder.is_open()) return false;
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  const std::string short_path = "/proc/self/fd/" + std::to_string(folder.descriptor()) + "/" + FileNameOf(path);
  short_path.copy(address.sun_path, sizeof address.sun_path - 1);
  return operation(socket.descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

}  // namespace

Socket NewLocalSocket(int type) {
  return Socket(socket(AF_UNIX, type | SOCK_CLOEXEC, 0));
}

bool ConnectTo(const Socket& socket, const std::string& path) {
  return UseAddress(connect, socket, path);
}

bool ListenAt(const Socket& socket, const std::string& path) {
  unlink(path.c_str());
  return fchmod(socket.descriptor(), kGroupFile) == 0 && UseAddress(bind, socket, path) &&
         listen(socket.descriptor(), SOMAXCONN) == 0;
}

}  // namespace sys
