// What keeps the greylisting database small, on threads of low priority: old triplets are deleted, authorised and
// pending ones apart, and the space is given back to the file system.
#pragma once

#include <functional>
#include <optional>

#include "modules/framework/db_config.h"
#include "modules/greylisting/jet_session.h"
#include "platform/system/threads.h"

namespace greylisting {

struct MaintenancePeriods {
  DWORD auth_days = 35;  // after which a triplet that was not used is deleted
  DWORD temp_days = 4;
  DWORD auth_hours = 12;  // from one pass to the next
  DWORD temp_hours = 2;
};

struct PassCounts {
  DWORD visited = 0;
  DWORD deleted = 0;
};
// Deletes the rows of a table that are that old, until `stop` is signalled. `tell_illegible` is called for each row
// without a legible time; it goes as well.
PassCounts DeleteOldRows(IJetRow& rows, ULONGLONG minutes, sys::Event& stop,
                         const std::function<void()>& tell_illegible);

struct PassForm;

class Maintenance {
 public:
  // What is given has to live longer.
  Maintenance(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& config,
              const JetConnection& connection, std::string path, const MaintenancePeriods& periods);
  ~Maintenance();  // ends what is under way

 private:
  // A thread that works whenever its time has come.
  struct Job {
    sys::Event due{false};
    std::optional<sys::Thread> thread;
  };

  void StartJobs(const MaintenancePeriods& periods);
  void Start(Job* job, ULONGLONG period, const char16_t* interval, const char16_t* name, std::function<void()> run);
  bool WaitUntilDue(Job* job);

  void DeleteOldTriplets(const PassForm& form, ULONGLONG most_minutes, Job* job);
  void Pass(const PassForm& form, ULONGLONG most_minutes, IJetRow& rows);
  void StoreLastRun(const PassForm& form) const;
  void Defragment(Job* job);

  const framework::CModuleLogger& log_;
  const framework::OrvelQlDbConfig& config_;
  const JetConnection& connection_;
  const std::string path_;

  sys::Event stop_{true};
  Job auth_, temp_, defragmentation_;
  sys::TimerQueue timers_;
};

}  // namespace greylisting
