// DatalogManage: takes a cache away from the log engine, and moves its rows into the logging databases.
#include <set>

#include "datalog/com_class.h"
#include "datalog/connection_texts.h"
#include "datalog/log/cache.h"
#include "datalog/log/hand_shake.h"
#include "datalog/transfer/table_transfer.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

constexpr DWORD kLongestAnswer = 120'000;  // milliseconds, by the clock that a test can put forward
// The wait is cut into slices, so a kill or the end of the engine is noticed within about 50
// milliseconds.
constexpr DWORD kLookPeriod = 50;
constexpr char16_t kKilled[] = u"Attendant has signalled shutdown... returning immediately.";

// One thread runs Transfer while another may set the kill or sleeping value, so these fields are
// atomic. Initialize has to succeed before anything else is called. backends_ holds a reference to
// log_, which is therefore declared before it and destroyed after it.
class CDatalogManage final : public ComClass<IDatalogManage2> {
 public:
  CDatalogManage() : ComClass(u"DatalogManage") {}

  HRESULT Initialize(const char16_t* RegistryKey, LONG Instance) override;
  HRESULT Transfer() override;

  HRESULT get_Interval(LONG* pVal) override { return Get(u"Interval", interval_, pVal); }
  HRESULT get_Sleeping(LONG* pVal) override { return Get(u"Sleeping", sleeping_, pVal); }
  HRESULT put_Sleeping(LONG newVal) override { return Put(u"Sleeping", &sleeping_, newVal); }
  HRESULT get_KillTransfer(LONG* pVal) override { return Get(u"KillTransfer", kill_transfer_, pVal); }
  HRESULT put_KillTransfer(LONG newVal) override;
  HRESULT get_BackendMDBRenamed(LONG* pVal) override {
    // The argument is worked out before Get can refuse an uninitialized object, so backends_ has
    // to be tested here first.
    return Get(u"BackendMDBRenamed", backends_ && !backends_->renamed().empty(), pVal);
  }
  HRESULT get_BackendMDBRenamedDetails(BSTR* pVal) override;

 private:
  bool IsOwnInterface(const IID& id) const override { return id == IDatalogManage::kId || id == IDatalogManage2::kId; }

  void RequireInitialized() const;
  void BeginGet(const char16_t* property, const void* result) const;
  HRESULT Get(const char16_t* property, LONG value, LONG* result) const;
  HRESULT Put(const char16_t* property, std::atomic<LONG>* field, LONG value);

  const std::string& TakeCache();
  bool AwaitSwitch();
  bool TransferDatabaseTables(const Group& group, const std::string& cache_path);
  void MoveTables(const Group& group, const com::Ptr<_Connection>& cache, bool was_emptied);
  com::Ptr<_Connection> GetCacheDBConnection(const std::string& path) const;
  bool CompactDatabaseCache(const std::string& path);
  void EndIfKilled() const;

  CDatalogLogContext log_;
  std::optional<AttendantSignals> signals_;
  std::optional<CachePaths> paths_;
  std::optional<BackendConnector> backends_;        // from the end of Initialize on
  std::set<std::pair<std::string, LONG>> emptied_;  // caches, each with the database that got all of its rows
  LONG interval_ = 0;
  std::atomic<LONG> sleeping_ = 0;
  std::atomic<LONG> kill_transfer_ = 0;
  std::atomic<bool> is_killed_ = false;  // the same, as the database layer looks at it
};

HRESULT CDatalogManage::Initialize(const char16_t* RegistryKey, LONG Instance) {
  return Method([&] {
    // backends_ is filled by the last step, so it stands for a complete Initialize. After a
    // failure further down it is still empty, and the call can be repeated: emplace replaces what
    // the earlier try left.
    if (backends_) throw Failure{E_FAIL, kAlreadyInitialized};
    if (!RegistryKey) throw Failure{E_POINTER, kNullRegistryKey};
    if (!IsInstance(Instance)) throw Failure{E_INVALIDARG, kBadInstance};
    if (!log_.ReadSettings(RegistryKey, u"datalogmanage", Instance, Instance)) {
      throw Failure{E_FAIL, text::Format(kNoSettings, RegistryKey)};
    }
    signals_.emplace(log_);
    paths_.emplace(log_);
    interval_ = LONG(RequiredNumber(log_, u"Interval"));
    ado::Options options = ReadTimeouts(log_);
    // The database layer can ask this during its own waits, which is how a kill reaches a call
    // that hangs on a locked database. The captured pointer stays valid because backends_ is a
    // member of the same object.
    options.is_cancelled = [this] { return is_killed_.load(); };
    backends_.emplace(log_, std::move(options));
  });
}

void CDatalogManage::RequireInitialized() const {
  if (!backends_) throw Failure{E_FAIL, kNotInitialized};
}

void CDatalogManage::BeginGet(const char16_t* property, const void* result) const {
  RequireInitialized();
  log_.Info(u"CDatalogManage::get_%s called", property);
  if (result) return;
  log_.Info(kNullResult);
  throw Failure{E_POINTER, kNullResult};
}

HRESULT CDatalogManage::Get(const char16_t* property, LONG value, LONG* result) const {
  return Method([&] {
    BeginGet(property, result);
    *result = value;
    log_.Info(u"CDatalogManage::get_%s succeeded [%d]", property, value);
  });
}

HRESULT CDatalogManage::Put(const char16_t* property, std::atomic<LONG>* field, LONG value) {
  return Method([&] {
    RequireInitialized();
    log_.Info(u"CDatalogManage::put_%s called", property);
    *field = value;
    log_.Info(u"CDatalogManage::put_%s succeeded [%d]", property, value);
  });
}

// Both flags follow the stored value, not newVal, so a put that is refused before Initialize
// changes nothing. Any number but 0 kills. Transfer does not clear it: until a 0 is put, no
// further Transfer returns S_OK.
HRESULT CDatalogManage::put_KillTransfer(LONG newVal) {
  const HRESULT result = Put(u"KillTransfer", &kill_transfer_, newVal);
  log_.SetCancelled(kill_transfer_ != 0);
  is_killed_ = kill_transfer_ != 0;
  return result;
}

HRESULT CDatalogManage::get_BackendMDBRenamedDetails(BSTR* pVal) {
  return Method([&] {
    BeginGet(u"BackendMDBRenamedDetails", pVal);
    *pVal = com::NewBstr(backends_->renamed());
    log_.Info(u"CDatalogManage::get_BackendMDBRenamedDetails succeeded");
  });
}

// S_OK means that this cache's rows for database 1 have been moved and nobody has killed the
// transfer. S_FALSE means that some may be left. A failure comes from an error raised outside
// TransferDatabaseTables. One call handles one of the two caches, so it takes two calls in turn to
// reach all rows.
HRESULT CDatalogManage::Transfer() {
  bool is_complete = false;
  const HRESULT result = Method([&] {
    RequireInitialized();
    log_.Info(u"CDatalogManage::Transfer called");
    backends_->ForgetRenamed();
    const std::string& cache = TakeCache();
    log_.Info(u"Reading m_dwServiceThreadRunning value from registry");
    // Without a running service thread nobody would answer, so the wait is left out. When the wait
    // ends with false, is_complete is still false, and the early return becomes S_FALSE at the
    // end.
    if (RequiredNumber(log_, kServiceThreadRunning) == 1 && !AwaitSwitch()) return;
    if (!CheckDatalogCache(log_, cache)) LogAndFail(log_, u"Datalog caches are missing.");

    is_complete = true;
    for (const Group& group : Groups()) {
      if (group.instance != log_.instance()) continue;
      if (!TransferDatabaseTables(group, cache)) {
        log_.Error(u"TransferDatabaseTables failed.");
        if (group.database_id == 1) is_complete = false;  // the others hold archived mail, which no digest counts
      }
      // A killed TransferDatabaseTables returns true, so the flag is asked here. Leaving at this
      // point also skips the compacting.
      if (is_killed_) return log_.Info(kKilled);
    }
    if (!CompactDatabaseCache(cache)) log_.Error(u"CompactDatabaseCache failed.");
    log_.Info(is_killed_ ? kKilled : u"CDatalogManage::Transfer succeeded");
  });
  return result == S_OK && (!is_complete || is_killed_) ? S_FALSE : result;
}

// The one that is the engine's until now.
const std::string& CDatalogManage::TakeCache() {
  log_.Info(u"Reading m_dwManage value from registry");
  const std::string& cache = paths_->OfEngine(RequiredNumber(log_, kManaging));
  // OfEngine returns a reference to one of the two paths in paths_, and its address tells which.
  // If the first was taken, 1 is written, otherwise 2, and from that number the next call gets the
  // other cache.
  const DWORD managing = &cache == &paths_->first ? 1 : 2;
  log_.Info(u"Writing m_dwManage value to registry");
  // Written before a row is touched: if this fails, the transfer stops before it signals the
  // engine or opens a database.
  if (!log_.WriteRegistryDword(kManaging, managing)) LogAndFail(log_, u"Cannot write m_dwManaging value.");
  log_.Info(u"m_dwManaging [%d]", managing);
  return cache;
}

// True when the engine has left the cache, or is gone. A late engine still finds the signal.
bool CDatalogManage::AwaitSwitch() {
  // An answer that came after an earlier timeout may still be set and would pass for the answer to
  // this signal. Clearing it after Set could wipe out a quick answer, so the order matters.
  signals_->to_attendant->Reset();
  signals_->from_attendant->Set();
  const DWORD start = sys::TickCount();
  while (!sys::WaitFor(*signals_->to_attendant, kLookPeriod)) {
    if (!HasSignOfLife(log_.instance())) return true;
    if (is_killed_) return log_.Info(kKilled), false;
    if (sys::TickCount() - start < kLongestAnswer) continue;
    log_.Warning(u"Waiting for Datalog instance [%d] service thread to reply to event Signal From Attendant timed out.",
                 log_.instance());
    // The registry keeps the new number although nothing was moved. So the next Transfer takes the
    // other cache, and this one has its turn again after that.
    return false;
  }
  log_.Info(u"Datalog instance [%d] service thread replied to event Signal From Attendant.", log_.instance());
  signals_->to_attendant->Reset();
  return true;
}

// What has been committed stays moved. A failure holds back the rest of its table and the later ones.
bool CDatalogManage::TransferDatabaseTables(const Group& group, const std::string& cache_path) {
  log_.Info(u"TransferDatabaseTables [%i] [%u] [%u] called...", group.instance, group.database_id,
            std::ranges::count_if(group.tables, &Table::IsCached));
  const std::pair emptied(cache_path, LONG(group.database_id));
  // The entry is taken out before the work and put back only when all tables went through. So
  // after an error or a kill the next transfer looks for records that the database already has.
  const bool was_emptied = emptied_.erase(emptied) != 0;
  try {
    MoveTables(group, GetCacheDBConnection(cache_path), was_emptied);
    emptied_.insert(emptied);
    log_.Info(u"TransferDatabaseTables succeeded.");
    return true;
  } catch (const _com_error& error) {
    log_.Error(u"COM exception...");
    // A kill arrives here as an E_ABORT or as a call that was cancelled. It returns true so that
    // Transfer does not log a failure. It must be tested before ReplaceIfDamaged, which would
    // otherwise judge the cache by an error that only the kill has caused.
    if (is_killed_) return log_.Info(kKilled), true;
    log_.LogComError(error);
    log_.Error(u"COM exception in TransferDatabaseTables.");
    // The connection to the cache was a temporary of the try block, so it has been released by
    // now.
    ReplaceIfDamaged(log_, cache_path, error, [this] { return is_killed_.load(); });
  } catch (...) {
    log_.Error(u"Unhandled exception...");
    log_.Error(u"Unhandled exception in TransferDatabaseTables.");
  }
  return false;
}

// A database with new settings gets its tables also when there is nothing to move.
void CDatalogManage::MoveTables(const Group& group, const com::Ptr<_Connection>& cache, bool was_emptied) {
  EndIfKilled();
  const auto has_rows = [&](const Table& table) {
    // IsCached comes first, so a table that is not kept in the cache is not queried there.
    return table.IsCached() && !cache->Execute(text::Format(u"SELECT TOP 1 id FROM %s", table.name))->Eof();
  };
  if (std::ranges::any_of(group.tables, has_rows)) {
    log_.Info(u"There is data to transfer in the database cache...");
  } else if (!backends_->BackendSettingsChanged(group.database_id)) {
    return log_.Info(u"Nothing to transfer from database cache.");
  }
  const Backend backend = backends_->GetBackendDBConnection(group.database_id);
  if (!backend.connection) {
    log_.Error(u"GetBackendDBConnection failed.");
    throw _com_error(E_FAIL);
  }
  for (const Table& table : group.tables) {
    EndIfKilled();
    if (table.IsCached()) TableTransfer(log_, table, cache, backend, is_killed_).Run(was_emptied);
  }
}

// It is not cancelled with the transfer: a batch that the database has committed must leave the cache.
com::Ptr<_Connection> CDatalogManage::GetCacheDBConnection(const std::string& path) const {
  log_.Info(u"GetCacheDBConnection called...");
  log_.Info(u"Opening [%s] cache database.", FileConnectionString(text::FromUtf8(path)));
  try {
    com::Ptr<_Connection> cache = ConnectToCache(path);
    const SharedTransaction rows_of_killed_engine(log_, path, cache);
    log_.Info(u"Cache database opened.");
    log_.Info(u"GetCacheDBConnection succeeded.");
    return cache;
  } catch (const _com_error&) {
    log_.Error(u"General exception in GetCacheDBConnection.");
    log_.Error(u"GetCacheDBConnection failed.");
    // The same exception goes on, because ReplaceIfDamaged needs the error as it was.
    throw;
  }
}

// While a server is away the cache only grows, and rewriting it each time would give nothing back.
bool CDatalogManage::CompactDatabaseCache(const std::string& path) {
  log_.Info(u"CompactDatabaseCache called...");
  try {
    const std::u16string cache = FileConnectionString(text::FromUtf8(path));
    // freelist_count is the number of unused pages in an SQLite file, as deleted rows leave them.
    // At 0 a rewrite would have nothing to give back. The connection is a temporary of the
    // condition and is released before the compacting starts, which reads and writes the same file
    // name.
    if (ConnectToCache(path)->Execute(u"PRAGMA freelist_count")->Field(u"freelist_count").Number() > 0) {
      log_.Info(u"Compacting database [%s]...", cache);
      ado::NewJetEngine(&is_killed_)->CompactDatabase(cache, cache);
      log_.Info(u"Database compacted successfully.");
    }
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"General exception in CompactDatabaseCache.");
    return false;
  }
  log_.Info(u"CompactDatabaseCache succeeded.");
  return true;
}

void CDatalogManage::EndIfKilled() const {
  if (is_killed_) throw _com_error(E_ABORT);
}

}  // namespace

com::Ptr<IUnknown> NewDatalogManage() {
  return com::Make<CDatalogManage>().As<IUnknown>();
}

}  // namespace datalog
