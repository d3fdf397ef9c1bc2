// What the tasks have from their frame: the start, the loop, the way to the server, and the count of failures.
#include <gmock/gmock.h>

#include "outside/cryptolib/cryptolib.h"
#include "outside/spamcore/testing/training.h"
#include "outside/updconfig/updconfig.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/proxy_server.h"
#include "platform/text/convert.h"
#include "platform/zip/testing.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"

namespace {

using namespace update_testing;
using spamcore_testing::SpamText;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::LineSocket;
using testing_support::ProxyServer;
using testing_support::ScriptedWebServer;

class TasksTest : public testing::Test {
 protected:
  TasksTest() { SwitchUpdatesOn(); }

  const testing_support::TestInstallation installation_;
};

TEST_F(TasksTest, AnUnusableSettingFailsTheStartAndUndoesIt) {
  const struct {
    const Task& task;
    const char* statement;
    const char* line;
  } kCases[] = {
      {kPhishUpdate, "DELETE FROM au_settings", "Failed to get au_settings consec_failures value"},
      {kSpamUpdate, "UPDATE proxy_settings SET proxy_password = 'plain'", "Failed to decrypt proxy password (3)"},
      {kSpamUpdate, "UPDATE proxy_settings SET proxy_address = NULL",
       "Failed to get proxy_settings proxy_address value"},
      {kPhishUpdate, "UPDATE au_profiles SET filename2 = NULL", "Failed to get field: value filename2"},
      {kPatchCheck, "DROP TABLE patches", "Failed to get patchcheck table"},
      {kPatchCheck, "DELETE FROM administrator", "ReadAdministratorEmail::COM error"},
  };
  for (const auto& [task, statement, line] : kCases) {
    Configure(statement);
    EXPECT_EQ(RunningTask(task).start_result(), -1) << statement;
    EXPECT_THAT(LogOf(task), AllOf(HasSubstr(line), HasSubstr("Failed to read from registry/standard schema")));
  }
  EXPECT_NE(UPDL_Deinit(), S_OK) << "a user is left";
}

TEST_F(TasksTest, EachTakesItsOwnSwitchAndIntervalAfterARefresh) {
  const UpdateServer server;
  server.PublishNumber("0");
  server.PublishPatches("<patches/>");
  UseServer(server.port());
  const struct {
    const Task& task;
    const char* statement;
    const char* line;
  } kCases[] = {
      {kPhishUpdate, "UPDATE au_profiles SET enabled = %d, interval = %d WHERE Id = 'phishupdate'", "up to date"},
      {kSpamUpdate, "UPDATE au_profiles SET enabled = %d, interval = %d WHERE Id = 'bayesian'", "Connection error"},
      {kPatchCheck, "UPDATE patches SET enable = %d, interval = %d", "Number of patches available: 0"},
  };
  for (const auto& [task, statement, line] : kCases) {
    Configure(text::Format(statement, 0, 1000000));
    const RunningTask running(task);
    WaitForLine(task, "Update disabled");
    Configure(text::Format(statement, 1, 1000000));  // it does not wait for its interval
    Refresh();
    WaitForLine(task, line);
  }
}

TEST_F(TasksTest, ARefreshThatMeetsLockedSettingsIsNotForgotten) {
  const RunningTask running(kPatchCheck);
  WaitForLine(kPatchCheck, "PatchUpdate() called");
  Configure("UPDATE administrator SET Object_ID = 'new@localhost'");
  {
    const com::Ptr<_Connection> holder = ado::OpenConfiguration();
    holder->Execute(u"BEGIN EXCLUSIVE");
    Refresh();
    WaitForLine(kPatchCheck, "Failed to get patchcheck table");
  }
  WaitForLine(kPatchCheck, "adminemail: new@localhost");
}

TEST_F(TasksTest, TheyPassAProxyAndThePreferredServersPasswordAndLogNeither) {
  const ProxyServer proxy;
  UpdateServer server(UpdateServer::WithPassword());
  const UpdateServer empty;
  char16_t stored[250];
  DWORD size = 250;
  SimpleEncryptW(cryptolib::ProxyPasswordKey().c_str(), text::FromUtf8(proxy.kPassword).c_str(), stored, &size);
  Configure(
      text::Format("UPDATE proxy_settings SET proxy_enabled = 1, proxy_address = '127.0.0.1', proxy_port = %d, "
                   "use_credentials = 1, proxy_username = '%s', proxy_password = '%S'",
                   proxy.port(), proxy.kUser, stored));
  UseServer(empty.port());
  Configure(
      text::Format("INSERT INTO au_servers (server, port, user, password, preferred) "
                   "VALUES ('127.0.0.1', %d, '%s', '%s', 1)",
                   server.port(), server.kUser, server.kPassword));
  server.PublishRevision(1, "a\t1\n");
  server.PublishTokens(ForeignTokens({SpamText(1)}));
  empty.PublishPatches("<patches/>");

  EXPECT_THAT(CheckOnce(kPhishUpdate), HasSubstr("Applied update: rev1"));
  EXPECT_THAT(CheckOnce(kSpamUpdate), HasSubstr("New update merged"));
  EXPECT_THAT(CheckOnce(kPatchCheck), HasSubstr("Number of patches available: 0"));
  EXPECT_THAT(proxy.Log(), AllOf(HasSubstr("/phishrev1"), HasSubstr("/spam.zip"), HasSubstr("/patches.xml")));
  EXPECT_THAT(testing_support::FilesIn(PathOf("log")),
              testing::Each(Not(testing::AnyOf(HasSubstr(proxy.kPassword), HasSubstr(server.kPassword)))));

  Configure("UPDATE au_servers SET type = 0 WHERE preferred = 1");
  EXPECT_THAT(CheckOnce(kPhishUpdate), HasSubstr("up to date"));
  EXPECT_THAT(CheckOnce(kSpamUpdate), HasSubstr("Connection error"));
}

// A letter for each check: the server Fails, has something New, has the Same as before, or has something Unusable.
// Each check takes a hundred minutes, or the clock is set back by as much.
class FailuresTest : public TasksTest, public sys::Clock {
 protected:
  FailuresTest() {
    Configure("UPDATE au_profiles SET interval = 0");
    UseServer(server_.port());
    sys::SetClock(this);
  }
  ~FailuresTest() override { sys::SetClock(nullptr); }

  text::FileTime Now() override { return sys::FileTimeOf(1'800'000'000 + LONGLONG(checks_) * step_ * 60, 0); }
  ULONGLONG Milliseconds() override { return 0; }
  void Sleep(DWORD) override {}

  std::vector<std::string> MailsOf(const Task& task, const std::string& checks) {
    script_ = checks;
    checks_ = 0;
    std::vector<std::string> mails;
    {
      const RunningTask running(task);
      EXPECT_TRUE(sys::WaitFor(is_over_, 60'000)) << LogOf(task);
      mails = TakeSubmittedMails();
    }
    TakeSubmittedMails();  // a stopped check counts as failed
    return mails;
  }

  static auto Tells(const std::string& subject, int count, const std::string& time) {
    return AllOf(HasSubstr(subject), HasSubstr(text::Format("Failed checks: %d\r\n", count)),
                 HasSubstr(" of them: " + time + "\r\n"));
  }

  std::atomic<int> step_ = 100;

 private:
  void Answer(const std::string& request, LineSocket& client) {
    const auto asks = [&](const char* name) { return request.find(name) < request.find('\r'); };
    if (asks("/phishlist ") || asks("/spam.txt ")) {
      if (checks_ == script_.size()) {
        is_over_.Set();
        return ScriptedWebServer::KeepSilent(request, client);
      }
      letter_ = script_[checks_++];
      if (letter_ == 'F') return void(client.Write("HTTP/1.0 500 Sorry\r\n\r\n"));
      if (letter_ != 'S') ++version_;
    }
    std::string body;
    if (asks("/phishlist ")) body = std::to_string(version_);
    if (asks("/spam.txt ")) body = text::Format("%d-01-01-00:00:00", 2000 + version_);
    if (asks("/phishrev")) body = letter_ == 'U' ? "rubbish" : "a\t1\n";
    if (asks("/spam.zip ")) body = zipfile::Zipped({{"spam.tok", letter_ == 'U' ? "rubbish" : tokens_}});
    client.Write("HTTP/1.0 200 OK\r\n\r\n" + body);
  }

  const std::string tokens_ = ForeignTokens({SpamText(1)});
  std::string script_;
  std::atomic<size_t> checks_ = 0;
  char letter_ = 0;
  int version_ = 0;
  sys::Event is_over_{false};
  const ScriptedWebServer server_{[this](const std::string& request, LineSocket& client) { Answer(request, client); }};
};

TEST_F(FailuresTest, ThePhishingTaskCountsThoseInARowAndMailsOnlyWhatItIsAskedTo) {
  EXPECT_THAT(MailsOf(kPhishUpdate, "FFSFFNFF"), IsEmpty());
  EXPECT_THAT(MailsOf(kPhishUpdate, "FFFFF"), ElementsAre(Tells("could not be downloaded", 3, "200")));
  step_ = -100;
  EXPECT_THAT(MailsOf(kPhishUpdate, "FFU"), ElementsAre(Tells("could not be updated", 3, "0")));
  Configure("UPDATE au_profiles SET enablenotifyonfail = 0, enablenotifyonsuccess = 1");
  EXPECT_THAT(MailsOf(kPhishUpdate, "FFFFNS"), ElementsAre(HasSubstr("has been updated")));
}

TEST_F(FailuresTest, TheTokenTaskCountsAllSinceItsLastFailureMail) {
  Configure("UPDATE au_profiles SET enablenotifyonfail = 0, enablenotifyonsuccess = 0");
  EXPECT_THAT(MailsOf(kSpamUpdate, "SFFFF"), IsEmpty());
  Configure("UPDATE au_profiles SET enablenotifyonfail = 1, enablenotifyonsuccess = 1");
  EXPECT_THAT(MailsOf(kSpamUpdate, "FNFSUFF"),
              testing::UnorderedElementsAre(HasSubstr("have been updated"), Tells("could not be merged", 3, "6")));
  Configure("UPDATE au_settings SET consec_failures = -1");
  EXPECT_THAT(MailsOf(kSpamUpdate, "F"), ElementsAre(Tells("could not be downloaded", 1, "0")));
}

}  // namespace
