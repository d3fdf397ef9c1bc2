// The update tasks at work in a test's own process, and their settings, logs and mails in the installation that it
// works in.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/system/registry.h"
#include "platform/system/threads.h"

namespace update_testing {

struct Task {
  const char* name;
  const char* log_file;
};
constexpr Task kPhishUpdate = {"phishupdate", "vozizozar2.txt"};
constexpr Task kSpamUpdate = {"spamupdate", "spamupdate.txt"};
constexpr Task kPatchCheck = {"patchcheck", "patchcheck.txt"};
constexpr Task kEngineUpdate = {"engineupdate", "AuScorvane.orvel_log.txt"};

constexpr char kAdministrator[] = "root@localhost";

// The first three, with all logs and the administrator's address, and with intervals that no test sees the end of.
void SwitchUpdatesOn();
void UseServer(WORD port);  // as the only one
void Configure(const std::string& statement);
sys::RegKey Key(const std::u16string& below_product = u"");
void Refresh();
DWORD RefreshCount();

std::string PathOf(const std::string& name);                 // in the installation
std::optional<std::string> FileOf(const std::string& name);  // likewise
std::string LogOf(const Task& task);
void WaitForLine(const Task& task, const std::string& line);
std::vector<std::string> TakeSubmittedMails();

// As the task host runs it, with a new log and a minute of a few milliseconds. It is stopped when the object goes.
class RunningTask {
 public:
  // `started` is called between the task's start and its first check.
  explicit RunningTask(const Task& task, const std::function<void()>& started = {});
  ~RunningTask() { stop_.Set(); }

  LONG start_result() const { return start_result_; }

 private:
  LONG start_result_ = 0;
  sys::Event has_started_{true};
  sys::Event stop_{true};
  std::optional<sys::Thread> thread_;
};

// Starts the task, lets it check once, and stops it. The result is its log. It costs one refresh.
std::string CheckOnce(const Task& task, const std::function<void()>& started = {});

}  // namespace update_testing
