#include "outside/idcache/idcache.h"

bool CMemMsgTrack::Find(std::u16string_view id) const {
  const std::lock_guard guard(ids_lock_);
  return known_.contains(id);
}

bool CMemMsgTrack::Add(std::u16string_view id) {
  const std::lock_guard guard(ids_lock_);
  if (known_.contains(id)) return false;
  known_.insert(ids_.emplace_back(id));
  if (ids_.size() > room_) {
    known_.erase(ids_.front());
    ids_.pop_front();
  }
  return true;
}
