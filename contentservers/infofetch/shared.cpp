#include "contentservers/infofetch/shared.h"

namespace infofetch {
namespace {

struct Slot {
  std::mutex lock;
  std::weak_ptr<Shared> shared;

  // A process may end without having released its retrievers. Their thread must not outlive what it uses.
  ~Slot() {
    if (const auto left = shared.lock()) left->hosted.Stop();
  }
};

}  // namespace

std::shared_ptr<Shared> TheShared() {
  static Slot slot;
  const std::lock_guard hold(slot.lock);
  std::shared_ptr<Shared> shared = slot.shared.lock();
  if (!shared) slot.shared = shared = std::make_shared<Shared>();
  return shared;
}

}  // namespace infofetch
