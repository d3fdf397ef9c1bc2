// quillon-console itself, as a person starts it.
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <filesystem>

#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

class ConsoleProgramTest : public testing::Test, protected testing_support::TestInstallation {
 protected:
  // The exit code of a command of the shell.
  int Run(const std::string& command) {
    const int status = std::system(("XDG_RUNTIME_DIR=$QUILLON_HOME; export XDG_RUNTIME_DIR; "
                                    "unset DISPLAY WAYLAND_DISPLAY QT_QPA_PLATFORM; " +
                                    command + " >\"$QUILLON_HOME/output\" 2>&1")
                                       .c_str());
    output_ = sys::ReadWholeFile(folder() + "/output").value();
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  // The display stays when its last program leaves. It would turn away one that comes at that moment.
  int RunOnADisplay(const std::string& command) {
    return Run("xvfb-run -a -s '-screen 0 1280x1024x24 -noreset' " + command);
  }

  std::string output_;
};

TEST_F(ConsoleProgramTest, ADomainIsAddedByKeyboardAlone) {
  ASSERT_EQ(RunOnADisplay("env LC_ALL=C.UTF-8 '" KEYBOARD_SCRIPT "' typed.example"), 0) << output_;
  const com::Ptr<_Connection> config = ado::OpenFile(folder() + "/config.mdb");
  EXPECT_EQ(
      config->Execute(u"SELECT COUNT(*) AS n FROM domain_list WHERE entry = 'typed.example'")->Field(u"n").Number(), 1);
}

TEST_F(ConsoleProgramTest, WithoutADisplayItNamesTheWayToGetOne) {
  // Its port, 6000 above the number, is none that the system gives to a server of another test.
  for (const std::string display : {"", "DISPLAY=:59000 "}) {
    EXPECT_EQ(Run(display + "\"$QUILLON_HOME/quillon-console\""), 1);
    EXPECT_THAT(output_, testing::MatchesRegex("quillon console: [^\n]*ssh -X[^\n]*\n"));
  }
}

TEST_F(ConsoleProgramTest, WithoutItsDatabaseItSaysSo) {
  std::filesystem::remove(folder() + "/config.mdb");
  EXPECT_EQ(Run("\"$QUILLON_HOME/quillon-console\""), 1);
  EXPECT_THAT(output_, testing::MatchesRegex("quillon console: [^\n]*config.mdb[^\n]*\n"));
  // With a display there is a window too, until it is closed.
  EXPECT_EQ(RunOnADisplay("sh -c '\"$QUILLON_HOME/quillon-console\" & until xdotool search --name Quillon; do "
                          "kill -0 $! || exit 2; sleep 0.1; done; "
                          "while kill -0 $!; do xdotool key Return; sleep 0.1; done; wait $!'"),
            1)
      << output_;
}

}  // namespace
