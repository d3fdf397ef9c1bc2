// The domains that block lists have named, so that the next mail with one of them needs no question.
#pragma once

#include <deque>
#include <map>
#include <string>

#include "platform/text/types.h"

namespace surbl {

struct url_cache_entry {
  std::u16string domain;
  std::u16string zone;
  DWORD stored_at;  // a tick count

  bool IsFresh(DWORD now, DWORD life) const { return now - stored_at <= life; }
};

class UrlCache {
 public:
  const url_cache_entry* Find(std::u16string_view domain) const;  // also a stale one
  void Add(const url_cache_entry& entry);
  void DropStale(DWORD now, DWORD life);

 private:
  std::deque<url_cache_entry> entries_;  // in the order in which they came
  std::map<std::u16string, const url_cache_entry*, std::less<>> latest_;
};

}  // namespace surbl
