// Remembers the last message ids, so that a mail that comes again can be told from a new one.
#pragma once

#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>

class CMemMsgTrack {
 public:
  explicit CMemMsgTrack(size_t entries) : room_(entries) {}

  bool Find(std::u16string_view id) const;
  // False when it is there already. The oldest entry makes room.
  bool Add(std::u16string_view id);

 private:
  const size_t room_;
  mutable std::mutex ids_lock_;
  std::deque<std::u16string> ids_;  // the oldest first; each stays in its place until it goes
  std::unordered_set<std::u16string_view> known_;
};
