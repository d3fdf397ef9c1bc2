#include "contentservers/infofetch/shared.h"

namespace infofetch {
namespace {

struct Place {
  std::mutex lock;
  std::weak_ptr<Shared> shared;

  // A process may end without having released its retrievers. Their thread must not outlive what it uses.
  ~Place() {
    if (const auto left = shared.lock()) left->hosted.Stop();
  }
};

}  // namespace

std::shared_ptr<Shared> TheShared() {
  static Place place;
  const std::lock_guard hold(place.lock);
  std::shared_ptr<Shared> shared = place.shared.lock();
  if (!shared) place.shared = shared = std::make_shared<Shared>();
  return shared;
}

}  // namespace infofetch
