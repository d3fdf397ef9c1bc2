/*
 * Runs an update plug-in within the test process as the task host would, and prepares the
 * installation around it. Tests first write settings and the server list into the configuration
 * database, then start a RunningTask. That loads the module named by the task, calls ProcessInit
 * and ProcessMain on a thread of its own, and ends once its stop event is set. CheckOnce combines
 * this with a refresh and watches the task's log to learn that a check is over.
 */
#include "update/testing/tasks.h"

#include "outside/relayproxy/relayproxy.h"
#include "outside/taskhost/task.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/pickup.h"
#include "platform/system/loader.h"
#include "platform/system/product_key.h"
#include "platform/testing/files.h"
#include "platform/text/format.h"
#include "scanhost/testing/program_installation.h"

namespace update_testing {

void SwitchUpdatesOn() {
  Key(u"\\Config").SetNumber(u"Debug", 1);
  Configure(text::Format("UPDATE administrator SET Object_ID = '%s'", kAdministrator));
  // For the spam task 1000000 hours are 60000000 minutes, which still fits a DWORD.
  Configure("UPDATE au_profiles SET enabled = 1, interval = 1000000 WHERE Id IN ('phishupdate', 'bayesian')");
  Configure("UPDATE patches SET enable = 1, interval = 1000000");
}

void UseServer(WORD port) {
  Configure("DELETE FROM au_servers");
  Configure(text::Format("INSERT INTO au_servers (server, port) VALUES ('127.0.0.1', %d)", port));
}

void Configure(const std::string& statement) {
  ado::OpenFile(PathOf(sys::kConfigDatabase))->Execute(text::FromUtf8(statement));
}

sys::RegKey Key(const std::u16string& below_product) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + below_product);
  return key;
}

void Refresh() {
  CTriggerRefresh().triggerGlobalRefresh();
}

DWORD RefreshCount() {
  return Key(relayproxy::kRefreshKey).Number(relayproxy::kRefreshCounter).value();
}

std::string PathOf(const std::string& name) {
  return sys::JoinPath(sys::InstallationFolder(), name);
}

std::optional<std::string> FileOf(const std::string& name) {
  return sys::ReadWholeFile(PathOf(name));
}

// A log that does not exist yet reads as empty, so WaitForLine can begin before the task has
// written anything.
std::string LogOf(const Task& task) {
  return FileOf(sys::JoinPath("log", task.log_file)).value_or("");
}

void WaitForLine(const Task& task, const std::string& line) {
  const auto is_there = [&] { return LogOf(task).find(line) != std::string::npos; };
  EXPECT_TRUE(scanhost_testing::ProgramInstallation::Within(is_there)) << line << " is missing in\n" << LogOf(task);
}

std::vector<std::string> TakeSubmittedMails() {
  return testing_support::TakeFiles(smtp::PickupFolder());
}

RunningTask::RunningTask(const Task& task, const std::function<void()>& started) {
  // Without this, WaitForLine could find its line in the log of an earlier run.
  sys::DeleteFile(sys::JoinPath(sys::LogFolder(), task.log_file));
  const std::u16string key = taskhost::kTasksKey + (u'\\' + text::FromUtf8(task.name));
  Key(key).SetNumber(taskhost::kTickValue, 3);
  const sys::Module plug_in = sys::Module::Load(task.name);
  // Checked before the thread starts, so that the exception reaches the test that asked for the
  // task.
  if (!plug_in.is_loaded()) throw std::runtime_error(std::string(task.name) + " does not load");
  // `task`, `key` and `started` are captured by reference, which holds because the constructor
  // waits for has_started_ and the thread no longer uses them after setting it. The module is
  // copied, since ProcessMain runs on after the constructor has returned.
  thread_.emplace([&, plug_in, this] {
    const std::u16string root = sys::ProductKey(), folder = text::FromUtf8(sys::InstallationFolder());
    void* variable = this;
    start_result_ = plug_in.Find<decltype(ProcessInit)>("ProcessInit")(&variable, root.c_str(), folder.c_str(),
                                                                       (root + key).c_str());
    if (started) started();
    has_started_.Set();
    const LONG end = plug_in.Find<decltype(ProcessMain)>("ProcessMain")(&stop_, &variable);
    EXPECT_EQ(end, start_result_ == 0 ? 0 : taskhost::kNoTask);
  });
  sys::WaitFor(has_started_);
}

// The task notices the refresh when its first check is over.
std::string CheckOnce(const Task& task, const std::function<void()>& started) {
  {
    // The refresh falls between ProcessInit and ProcessMain. Fired earlier, it could be over
    // before the task exists to notice it.
    const RunningTask running(task, [&] {
      Refresh();
      if (started) started();
    });
    WaitForLine(task, "Configuration changed");
  }
  // Read after the block has ended, so that lines written while the task stops can be included.
  return LogOf(task);
}

}  // namespace update_testing
