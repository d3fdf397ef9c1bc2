// The memory is a file without a name. Its creator hands its descriptor to whoever connects to a socket in run/.
#include "platform/system/named_area.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstring>

#include "platform/system/error.h"
#include "platform/system/local_socket.h"
#include "platform/system/run_file.h"
#include "platform/system/threads.h"

namespace sys {
namespace {

constexpr timeval kLongestWait = {.tv_sec = 10, .tv_usec = 0};

std::string SocketOf(std::u16string_view name) {
  return RunFilePath("area", WithoutGlobal(name));
}

std::nullptr_t Fail(DWORD error) {
  SetLastError(error);
  return nullptr;
}

// A message of one byte, with room for a descriptor.
struct Parcel {
  char byte = 0;
  iovec data = {&byte, 1};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message = {nullptr, 0, &data, 1, control, sizeof control, 0};
};

void SendDescriptor(const Socket& to, int descriptor) {
  Parcel parcel;
  cmsghdr* const header = CMSG_FIRSTHDR(&parcel.message);
  header->cmsg_len = CMSG_LEN(sizeof descriptor);
  header->cmsg_level = SOL_SOCKET;
  header->cmsg_type = SCM_RIGHTS;
  std::memcpy(CMSG_DATA(header), &descriptor, sizeof descriptor);
  sendmsg(to.descriptor(), &parcel.message, MSG_NOSIGNAL | MSG_DONTWAIT);
}

Socket ReceiveDescriptor(const Socket& from) {
  Parcel parcel;
  int descriptor = -1;
  if (recvmsg(from.descriptor(), &parcel.message, MSG_CMSG_CLOEXEC) != 1) return Socket();
  const cmsghdr* const header = CMSG_FIRSTHDR(&parcel.message);
  if (header && header->cmsg_type == SCM_RIGHTS) std::memcpy(&descriptor, CMSG_DATA(header), sizeof descriptor);
  return Socket(descriptor);
}

}  // namespace

class NamedArea::Giver final : public Waitable {
 public:
  Giver(std::string path, Socket listener, Socket memory)
      : path_(std::move(path)), listener_(std::move(listener)), memory_(std::move(memory)) {}
  ~Giver() override {
    unlink(path_.c_str());
    ends_.Set();
  }
  int descriptor() const override { return listener_.descriptor(); }
  bool Take() override { return true; }

 private:
  void Serve() {
    while (WaitForAny({&ends_, this}) != 0) {
      SendDescriptor(Socket(accept4(descriptor(), nullptr, nullptr, SOCK_CLOEXEC)), memory_.descriptor());
    }
  }

  const std::string path_;
  const Socket listener_;
  const Socket memory_;
  Event ends_{true};
  Thread thread_{[this] { Serve(); }};
};

std::unique_ptr<NamedArea> NamedArea::Create(std::u16string_view name, size_t size) {
  const std::string path = SocketOf(name);
  if (ConnectTo(NewLocalSocket(SOCK_STREAM), path)) return Fail(ERROR_ALREADY_EXISTS);
  Socket memory(memfd_create("area", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  Socket listener = NewLocalSocket(SOCK_STREAM | SOCK_NONBLOCK);
  if (!memory.is_open() || ftruncate(memory.descriptor(), size) != 0 ||
      fcntl(memory.descriptor(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW) != 0 || !ListenAt(listener, path)) {
    return Fail(ErrorOfErrno(errno));
  }
  std::unique_ptr<NamedArea> area = Map(memory.descriptor(), size);
  if (area) area->giver_ = std::make_unique<Giver>(path, std::move(listener), std::move(memory));
  return area;
}

std::unique_ptr<NamedArea> NamedArea::Open(std::u16string_view name, size_t size) {
  const Socket creator = NewLocalSocket(SOCK_STREAM);
  setsockopt(creator.descriptor(), SOL_SOCKET, SO_RCVTIMEO, &kLongestWait, sizeof kLongestWait);
  if (!ConnectTo(creator, SocketOf(name))) return Fail(errno == EACCES ? ERROR_ACCESS_DENIED : ERROR_FILE_NOT_FOUND);
  const Socket memory = ReceiveDescriptor(creator);
  struct stat status;
  if (fstat(memory.descriptor(), &status) != 0) return Fail(ERROR_FILE_NOT_FOUND);
  if (size_t(status.st_size) != size) return Fail(ERROR_INVALID_PARAMETER);
  return Map(memory.descriptor(), size);
}

std::unique_ptr<NamedArea> NamedArea::Map(int memory, size_t size) {
  void* const data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
  if (data == MAP_FAILED) return Fail(ErrorOfErrno(errno));
  // Neither swapped nor dumped, where the system allows it.
  mlock(data, size);
  madvise(data, size, MADV_DONTDUMP);
  return std::unique_ptr<NamedArea>(new NamedArea(data, size));
}

NamedArea::NamedArea(void* data, size_t size) : data_(data), size_(size) {}

NamedArea::~NamedArea() {
  munmap(data_, size_);
}

}  // namespace sys
