// The answers that name servers have given to this process, for as long as they are valid. Any thread may use it.
#pragma once

#include <list>
#include <map>
#include <mutex>
#include <optional>

#include "platform/net/dns.h"
#include "platform/text/date.h"

namespace net {

class DnsCache {
 public:
  struct Key {
    std::string server;
    std::string name;  // in small letters
    DnsType type;

    auto operator<=>(const Key&) const = default;
  };

  static DnsCache& OfProcess();

  // The records have the time to live that is left.
  std::optional<DnsAnswer> Find(const Key& key);
  // Makes room by dropping what was not used for longest.
  void Keep(const Key& key, const DnsAnswer& answer, DWORD seconds);

 private:
  struct Entry {
    DnsAnswer answer;
    text::FileTime stored_at;
    DWORD seconds;
    size_t bytes;
    std::list<const Key*>::iterator use;
  };
  using Entries = std::map<Key, Entry>;

  void Drop(Entries::iterator entry);

  std::mutex lock_;
  Entries entries_;
  std::list<const Key*> uses_;  // the latest first
  size_t bytes_ = 0;
};

}  // namespace net
