#include "mta/waiting_room.h"

#include <sys/resource.h>

// Never destroyed: messages may be on their way until the very end of the process.
WaitingRoom& WaitingRoom::OfProcess() {
  static constexpr rlim_t kMostPlaces = 300, kFilesOfMessage = 32;  // mostly sockets to name servers
  static WaitingRoom& room = *[] {
    rlimit limit = {};
    getrlimit(RLIMIT_NOFILE, &limit);
    return new WaitingRoom(std::min(kMostPlaces, limit.rlim_cur / kFilesOfMessage));
  }();
  return room;
}

void WaitingRoom::MakeRoomInMemory() {
  const std::lock_guard hold(lock_);
  const auto large = std::ranges::find_if(waiting_, &Place::is_large_);
  if (large != waiting_.end()) (*large)->Lose();
}

WaitingRoom::Place::Place(WaitingRoom* room, Worksheet::Questions* questions, bool is_large)
    : room_(*room), questions_(*questions), is_large_(is_large) {
  const std::lock_guard hold(room_.lock_);
  if (room_.waiting_.size() >= room_.places_) room_.waiting_.front()->Lose();
  entry_ = room_.waiting_.insert(room_.waiting_.end(), this);
}

WaitingRoom::Place::~Place() {
  const std::lock_guard hold(room_.lock_);
  if (entry_) room_.waiting_.erase(*entry_);
}

void WaitingRoom::Place::Lose() {
  room_.waiting_.erase(*std::exchange(entry_, std::nullopt));
  is_lost_.Set();
  // A directory is asked on: without its answer mail would go out without its disclaimer, and such look-ups have a time
  // limit of their own.
  questions_.Hurry();
}
