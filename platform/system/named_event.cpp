// One FIFO a name, which every holder has open for reading and writing. A byte in it is the signal, and the kernel
// drops that with the last holder. The FIFO's name tells the kind of reset.
#include "platform/system/named_event.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/named_mutex.h"
#include "platform/system/run_file.h"

namespace sys {
namespace {

constexpr DWORD kLockMilliseconds = 10'000;

// Hands on to a thread that takes a signal what the thread of this process that set it wrote before.
std::atomic<bool> was_set = false;

std::string FifoOf(std::u16string_view name, bool manual_reset) {
  return RunFilePath(manual_reset ? "event" : "signal", WithoutGlobal(name));
}

int Hold(const std::string& fifo) {
  return open(fifo.c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
}

// A FIFO opens for writing alone only while somebody has it open for reading.
int HoldIfHeld(const std::string& fifo) {
  const int writer = open(fifo.c_str(), O_WRONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
  if (writer < 0) return -1;
  const int descriptor = Hold(fifo);
  const int error = errno;
  close(writer);
  errno = error;
  return descriptor;
}

// For the whole group, whatever the umask. One that an earlier event left serves again.
int MakeAndHold(const std::string& fifo) {
  const bool is_new = mkfifo(fifo.c_str(), kGroupFile) == 0;
  if (!is_new && errno != EEXIST) return -1;
  const int descriptor = Hold(fifo);
  if (is_new && descriptor >= 0) fchmod(descriptor, kGroupFile);
  return descriptor;
}

}  // namespace

std::unique_ptr<NamedEvent> NamedEvent::Open(std::u16string_view name) {
  for (const bool manual_reset : {true, false}) {
    const int descriptor = HoldIfHeld(FifoOf(name, manual_reset));
    if (descriptor >= 0) return std::unique_ptr<NamedEvent>(new NamedEvent(descriptor, manual_reset, true));
    if (errno == ENOENT || errno == ENXIO) continue;
    FailWithErrno();
    return nullptr;
  }
  SetLastError(ERROR_FILE_NOT_FOUND);
  return nullptr;
}

std::unique_ptr<NamedEvent> NamedEvent::Create(std::u16string_view name, bool manual_reset, bool signalled) {
  NamedMutex creation(u"creating events");
  if (!creation.Lock(kLockMilliseconds)) return nullptr;
  const std::lock_guard hold(creation, std::adopt_lock);
  if (auto event = Open(name); event || LastError() != ERROR_FILE_NOT_FOUND) return event;

  const std::string fifo = FifoOf(name, manual_reset);
  const int descriptor = MakeAndHold(fifo);
  if (descriptor < 0) {
    FailWithErrno(fifo);
    return nullptr;
  }
  std::unique_ptr<NamedEvent> event(new NamedEvent(descriptor, manual_reset, false));
  if (signalled) event->Set();
  return event;
}

NamedEvent::~NamedEvent() {
  close(descriptor_);
}

// Writing fails only when the FIFO is full, and then it is signalled.
void NamedEvent::Set() {
  was_set = true;
  if (!IsSet()) std::ignore = write(descriptor_, "!", 1);
}

void NamedEvent::Reset() {
  TakeBytes();
}

bool NamedEvent::IsSet() const {
  int bytes = 0;
  return ioctl(descriptor_, FIONREAD, &bytes) == 0 && bytes > 0;
}

bool NamedEvent::Take() {
  was_set.load();
  return manual_reset_ || TakeBytes();
}

// Those who set it at the same moment have each left a byte.
bool NamedEvent::TakeBytes() {
  char bytes[4096];
  return read(descriptor_, bytes, sizeof bytes) > 0;
}

}  // namespace sys
