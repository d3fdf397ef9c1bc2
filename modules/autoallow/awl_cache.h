// Counts in memory how often outside addresses are written to, and adds the counts to autoallow.mdb in batches. Nothing
// happens by a timer: its owner asks after each message whether a flush is due.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "modules/lists/auto_allow_database.h"

namespace autoallow {

struct Limits {
  LONG max_records = 30000;       // rows of the table; those that were not written to for longest go
  LONG max_cachesize = 20;        // addresses in the cache above which a flush is due
  LONG max_cacheelapsed = 30000;  // the same for the milliseconds since the last one
};

class CAwlCache {
 public:
  // Whoever is blocked when the counts are written is left out.
  using IsBlocked = std::function<bool(const text::Address& address)>;
  CAwlCache(const framework::CModuleLogger& logger, lists::AutoAllowDatabase& database, IsBlocked is_blocked);

  void set_limits(const Limits& limits) { limits_ = limits; }

  void Add(const text::Address& address);
  DWORD elapsed() const;  // milliseconds since the last flush, in whole seconds
  bool IsFlushRequired() const;
  // Writes all counts and trims the table, or changes nothing. The counts then stay, as far as the table could hold
  // them, and only time makes the next flush due. Without a database they are dropped.
  void Flush();

 private:
  using Counts = std::map<text::Address, LONG>;

  Counts TakeCounts();
  void Count(const text::Address& address, LONG times);
  void Drop(const Counts& counts) const;
  void Write(const com::Ptr<_Connection>& connection, const Counts& counts) const;
  void DbCleanup(const com::Ptr<_Connection>& connection) const;

  const framework::CModuleLogger& logger_;
  lists::AutoAllowDatabase& database_;
  const IsBlocked is_blocked_;
  Limits limits_;
  DWORD last_flush_;  // a tick count
  bool has_failed_ = false;

  mutable std::mutex counts_lock_;
  Counts counts_;
};

}  // namespace autoallow
