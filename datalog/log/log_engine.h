// What the DatalogLog objects of a process share: the open cache, the lock under which records are written into it, and
// the service thread that changes to the other cache when a transfer asks for this one.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

#include "datalog/log/cache.h"
#include "datalog/log/grouping_tags.h"
#include "datalog/log/hand_shake.h"
#include "platform/system/threads.h"

namespace datalog {

// Ids are whole numbers of 15 digits, which any text of them keeps. Several records may have the same smaller one: it
// is from before they began at random.
constexpr LONGLONG kFirstUniqueId = 200'000'000'000'000;

class LogEngine {
 public:
  LogEngine();
  ~LogEngine();
  LogEngine(const LogEngine&) = delete;
  LogEngine& operator=(const LogEngine&) = delete;

  // One object sets it up and the others wait for that. Both throw a Failure.
  void SetUp(const char16_t* ini_path, LONG instance);
  void AwaitSetUp();

  bool is_serving() const { return is_serving_; }
  const CDatalogLogContext& log() const { return log_; }
  const GroupingTags& tags() const { return tags_; }

  // The log lock, and what may be done while it is held.
  class Access {
   public:
    explicit Access(LogEngine& engine);
    ~Access();

    // For a record's rows. While the cache in use takes none, they go into the other one: a transfer that works there
    // deletes only what it has copied. Raises a _com_error when neither does.
    Cache& BeginRecord();
    void EndRecord();   // it survives the process now, and is in the cache soon; raises a _com_error when it is lost
    void Commit();      // what there is; raises a _com_error
    void LeaveCache();  // for the other one, without the record; raises a _com_error when that does not open
    double MakeRecordId();  // unique among all servers that share a database

   private:
    LogEngine& engine_;
  };

  // Before a record: while neither cache takes any, both are closed. They are then tried without waiting for a lock:
  // behind each record stands a mail, and all others behind that.
  void ReOpenIfClosed();
  // After a record. False when the cache was due to be opened anew, and that failed.
  bool CountRecord();

 private:
  enum class Stage { kSettingUp, kSetUp, kFailed };

  void Start();
  void ResetRunningValue();
  std::unique_ptr<Cache> CheckAndOpen(const std::string& path);
  bool OpenFirstCache();
  bool ReOpenCache(std::chrono::seconds lock_wait);
  bool ChangeToOtherCache(std::chrono::seconds lock_wait);
  void Commit();
  void CommitInTime();
  void Serve(bool has_own_cache);
  void TryToSwitchCache();
  void SwitchCache();

  CDatalogLogContext log_;
  std::optional<CachePaths> paths_;
  GroupingTags tags_;

  std::mutex stage_lock_;
  std::condition_variable stage_changed_;
  Stage stage_ = Stage::kSettingUp;

  std::mutex cache_lock_;  // the log lock; also for the path and the counters
  std::string cache_path_;
  std::unique_ptr<Cache> cache_;
  std::condition_variable commit_due_changed_;
  bool is_commit_due_ = false;
  bool ends_ = false;
  DWORD total_records_ = 0;
  DWORD records_since_opened_ = 0;
  LONGLONG next_id_;  // each engine counts from a random number on, so no two give the same

  std::optional<AttendantSignals> signals_;
  std::unique_ptr<sys::NamedEvent> sign_of_life_;
  sys::Event shutdown_{true};
  std::atomic<bool> is_serving_ = false;
  std::optional<sys::Thread> service_thread_, commit_thread_;
};

}  // namespace datalog
