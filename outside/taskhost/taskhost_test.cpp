// Tests of the host that runs the tasks, when some of them fail.
#include <gmock/gmock.h>

#include "outside/taskhost/task.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "scanhost/testing/program_installation.h"

namespace {

TEST(TaskHostTest, TasksThatFailLeaveALineEachAndTheOthersRunUntilTheStop) {
  const scanhost_testing::ProgramInstallation installation;
  const std::u16string tasks = sys::ProductKey() + taskhost::kTasksKey;
  // Tasks left from an installation or an earlier run would be started as well and write lines of
  // their own.
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, tasks);
  // The test plug-in takes its behaviour from the name of its key, so one library plays five
  // parts. The other two entries fail earlier: one library cannot be loaded, and the other lacks
  // the two entry points.
  const std::pair<const char16_t*, const char*> kTasks[] = {
      {u"first", TEST_TASK},    {u"missing", "missing.dll"}, {u"other", "updconfig.dll"}, {u"refusing", TEST_TASK},
      {u"throwing", TEST_TASK}, {u"unlucky", TEST_TASK},     {u"last", TEST_TASK}};
  for (const auto& [name, library] : kTasks) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, tasks + u'\\' + name);
    key.SetText(taskhost::kLibraryValue, text::FromUtf8(library));
  }
  // The task unlucky refuses its first start, so its file appears only because the host tries
  // again at once.
  const auto all_are = [](const char* state) {
    const auto is = [&](const char* name) {
      return sys::ReadWholeFile(sys::JoinPath(sys::TempFolder(), name)) == state;
    };
    return is("first") && is("unlucky") && is("last");
  };

  const auto log = [] {
    return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "taskhost.orvel_log.txt")).value_or("");
  };

  ASSERT_EQ(sys::StartService(taskhost::kService), 0u);
  EXPECT_TRUE(installation.Within([&] { return all_are("runs"); }));
  for (const char* line : {"missing does not run: ", "is no task plug-in", "refusing does not run: it could not start",
                           "throwing does not run: out of luck"}) {
    EXPECT_TRUE(installation.Within([&] { return log().find(line) != std::string::npos; })) << line << log();
  }
  ASSERT_EQ(sys::ControlService(taskhost::kService, SERVICE_CONTROL_STOP), 0u);
  EXPECT_TRUE(installation.Within([&] { return installation.Hosts().empty(); }));
  // The plug-in looks at the event a second time before it writes this word, so the check also
  // shows that the event stays set.
  EXPECT_TRUE(all_are("stopped"));

  // The refused first start of unlucky must leave no line, since the host reports a failure only
  // from the second attempt on.
  EXPECT_THAT(log(), testing::Not(testing::ContainsRegex("task (first|unlucky|last)")));
}

}  // namespace
