/*
 * Gathers a count for each address in a map and moves the whole map to the table autoallow when
 * Flush() is called. Flush() takes the map out, leaves out blocked addresses, then updates,
 * inserts and trims in one transaction. If that fails, the counts go back through Count(), and
 * has_failed_ changes two rules: the map stops growing at max_records, and IsFlushRequired() goes
 * by time alone. The lock is held for work on the map, not during the database's.
 */
#include "modules/autoallow/awl_cache.h"

#include "modules/framework/text.h"
#include "platform/system/clock.h"

namespace autoallow {
namespace {

// Both take the count, the time and the address.
constexpr char16_t kUpdate[] = u"UPDATE autoallow SET ccounter = ifnull(ccounter, 0) + ?, tstamp = ? WHERE entry = ?";
constexpr char16_t kInsert[] = u"INSERT INTO autoallow (ccounter, tstamp, entry) VALUES (?, ?, ?)";

// Both debug lines are printed while the mutex is held: held_ is locked before the constructor's
// body runs and released after the destructor's.
class csection_wrap {
 public:
  explicit csection_wrap(std::mutex& lock) : held_(lock) { framework::DebugPrint(u"csection_wrap()"); }
  ~csection_wrap() { framework::DebugPrint(u"~csection_wrap()"); }

 private:
  const std::lock_guard<std::mutex> held_;
};

// A time that cannot be converted becomes 0, the origin of OLE dates, and so sorts among the
// oldest.
text::OleDate DateOf(const text::DateTime& time) {
  return text::ToOleDate(time).value_or(0);
}

// The number of rows that it has changed.
LONG ExecuteSqlCommand(const com::Ptr<_Connection>& connection, std::u16string_view statement,
                       const std::vector<com::Variant>& values = {}) {
  LONG affected = 0;
  ado::NewCommand(connection, statement)->Execute(values, &affected);
  return affected;
}

}  // namespace

CAwlCache::CAwlCache(const framework::CModuleLogger& logger, lists::AutoAllowDatabase& database, IsBlocked is_blocked)
    : logger_(logger), database_(database), is_blocked_(std::move(is_blocked)), last_flush_(sys::TickCount()) {}

void CAwlCache::Add(const text::Address& address) {
  Count(address, 1);
}

// While the database takes nothing, the cache grows no larger than the table may.
void CAwlCache::Count(const text::Address& address, LONG times) {
  const csection_wrap lock(counts_lock_);
  // Flush() sets has_failed_ before it puts counts back, so the limit holds for those as well.
  const bool is_full = has_failed_ && counts_.size() >= DWORD(limits_.max_records);
  if (!is_full || counts_.contains(address)) counts_[address] += times;
}

CAwlCache::Counts CAwlCache::TakeCounts() {
  const csection_wrap lock(counts_lock_);
  // Whoever is added while the database is busy goes into the new, empty map.
  return std::exchange(counts_, {});
}

DWORD CAwlCache::elapsed() const {
  // Cut to whole seconds: 30'900 gives 30'000, so a limit of 30'000 is first exceeded at 31'000.
  return (sys::TickCount() - last_flush_) / 1000 * 1000;
}

bool CAwlCache::IsFlushRequired() const {
  const std::lock_guard lock(counts_lock_);
  // elapsed() must not take counts_lock_, which is already held here and is not recursive. A table
  // smaller than the cache lowers the limit: with max_records at 3, the fourth address makes a
  // flush due.
  const DWORD time = elapsed(), room = std::min(DWORD(limits_.max_cachesize), DWORD(limits_.max_records));
  const bool is_due = time > DWORD(limits_.max_cacheelapsed) || (!has_failed_ && counts_.size() > room);
  logger_.WriteInfoF(u"[IsFlushRequired] Elapsed: [0x%x] Count: [%d] Flushing: [%s]", time, counts_.size(),
                     is_due ? u"yes" : u"no");
  return is_due;
}

void CAwlCache::Flush() {
  Counts counts = TakeCounts();
  // Leaves last_flush_ alone, so after a long quiet time the first address counted is saved at
  // once.
  if (counts.empty()) return logger_.WriteInfoF(u"[Flush] No Items to save to db");
  logger_.WriteInfoF(u"[Flush] %d items to save to db", counts.size());
  has_failed_ = FAILED(framework::Guard(logger_, u"CAwlCache::ExecuteSqlCommand", [&] {
    // Returns normally, so has_failed_ becomes false and the counts are not put back.
    if (!database_.is_usable()) return Drop(counts);
    // Asked before the transaction begins. Those removed here do not return to the cache if the
    // write fails.
    std::erase_if(counts, [this](const auto& count) { return is_blocked_(count.first); });
    database_.Change([&](const com::Ptr<_Connection>& connection) {
      // If anything throws before Commit(), the rows already written are undone. Otherwise the
      // repeated flush would add their counts twice.
      ado::Transaction transaction(connection);
      Write(connection, counts);
      DbCleanup(connection);
      transaction.Commit();
    });
  }));
  // Set after a failure too, so that the next attempt waits for the full time.
  last_flush_ = sys::TickCount();
  if (!has_failed_) return;
  logger_.WriteWarningF(u"[Flush] Nothing was saved, %d items wait for the next flush", counts.size());
  for (const auto& [address, times] : counts) Count(address, times);
}

void CAwlCache::Drop(const Counts& counts) const {
  for (const auto& count : counts)
    logger_.WriteInfoF(u"[Flush] Failed to update record for [%s] ...", count.first.Lower());
  logger_.WriteErrorF(u"[Flush] The database is not open, %d items are dropped", counts.size());
}

void CAwlCache::Write(const com::Ptr<_Connection>& connection, const Counts& counts) const {
  const text::OleDate logged = DateOf(text::FromFileTime(sys::Now()));
  // One time for all rows of a flush. Among these DbCleanup() decides by the count.
  const com::Variant now = com::Variant(DateOf(sys::LocalTime())).As(VT_DATE);
  for (const auto& [who, times] : counts) {
    const std::u16string address = who.Lower();
    const std::vector<com::Variant> values = {com::Variant(times), now, com::Variant(address)};
    logger_.WriteInfoF(u"[SQL UPDATE] = [%s]", kUpdate);
    // No row changed means that the address is new, and only then is it inserted.
    if (ExecuteSqlCommand(connection, kUpdate, values) > 0) {
      logger_.WriteInfoF(u"[Flush] Record for [%s] updated [%f]...", address, logged);
      continue;
    }
    logger_.WriteInfoF(u"[SQL INSERT] = [%s]", kInsert);
    ExecuteSqlCommand(connection, kInsert, values);
    logger_.WriteInfoF(u"[Flush] New entry added [%s, %f]", address, logged);
  }
}

void CAwlCache::DbCleanup(const com::Ptr<_Connection>& connection) const {
  const LONG count = connection->Execute(u"SELECT count(*) AS recCount FROM autoallow")->Field(u"recCount").Number();
  if (count <= limits_.max_records) return logger_.WriteInfoF(u"Database cleanup not required [rec count: %d]", count);
  logger_.WriteInfoF(u"Cleanup query returned [%d] records", count);
  const std::u16string statement = text::Format(
      u"DELETE FROM autoallow WHERE id IN (SELECT id FROM autoallow ORDER BY tstamp ASC, ccounter ASC LIMIT %d)",
      count - std::max(limits_.max_records, 0));
  framework::DebugPrint(u"AWL Cleanup Query: %s", statement);
  logger_.WriteInfoF(u"Cleanup Query trashed [%d] records", ExecuteSqlCommand(connection, statement));
}

}  // namespace autoallow
