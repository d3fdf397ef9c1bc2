// One of several servers on this machine, as tests and benchmarks set it up and look into it. The process works in one
// installation at a time: every call here makes it this server's.
#pragma once

#include <gmock/gmock.h>

#include "jobs/jobslib/settings.h"
#include "outside/publisher/publisher.h"
#include "platform/ado/open_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/service_keeping.h"
#include "platform/testing/server_process.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace jobs_testing {

constexpr char kPassword[] = "pässword Ж:1";
constexpr char kCompleted[] = "no more jobs in chain!";  // in the log of a run whose jobs have all succeeded

struct Output {
  int exit_code;
  std::string text;
};

inline Output Shell(const std::string& command) {
  FILE* const pipe = popen(("(" + command + ") 2>&1").c_str(), "r");
  std::string text;
  for (int c; (c = fgetc(pipe)) != EOF;) text += char(c);
  const int status = pclose(pipe);
  return {WEXITSTATUS(status), text};
}

// `Installation` is a ProgramInstallation, or a ServedSuite.
template <class Installation>
class BasicServer : public Installation {
 public:
  ~BasicServer() { Enter(); }

  BasicServer& Enter() {
    sys::SetInstallationFolder(this->folder());
    return *this;
  }
  std::string Path(const std::string& name) const { return sys::JoinPath(this->folder(), name); }
  std::string address() const { return "127.0.0.1:" + std::to_string(port_.number()); }

  // ./quillon servers
  Output Command(const std::string& arguments, const std::string& password = kPassword) {
    Enter();
    return Shell("echo '" + password + "' | '" + Path("quillon-servers") + "' " + arguments);
  }
  void BecomeMaster(const std::string& slaves) {
    EXPECT_EQ(Command("master " + address() + " " + slaves).exit_code, 0);
    StartService(publisher::kService);
  }
  void BecomeSlave(const std::string& master_address, const std::string& name) {
    EXPECT_EQ(Command("slave http://" + master_address + " --name " + name).exit_code, 0);
  }

  // ./quillon serve may be starting it too.
  void StartService(const char16_t* name) {
    Enter();
    EXPECT_TRUE(this->Within([&] { return sys::StartService(name), StateOf(name) == SERVICE_RUNNING; }));
  }
  void EndService(const char16_t* name, int signal) {
    Enter();
    sys::SignalService(name, signal);
    EXPECT_TRUE(this->Within([&] { return StateOf(name) == SERVICE_STOPPED; }));
  }
  DWORD StateOf(const char16_t* name) {
    Enter();
    sys::ServiceStatus status;
    sys::QueryServiceStatus(name, &status);
    return status.state;
  }

  std::string LogOf(const std::string& name = jobs::kLibraryLog) const {
    return sys::ReadWholeFile(Path("log/" + name + ".orvel_log.txt")).value_or("");
  }
  // Has the running service do "upload", "merge" or "download", and gives what that has logged.
  std::string Step(const std::string& step) {
    const size_t library_start = LogOf().size();
    const auto logged = [&] { return LogOf().substr(library_start); };
    const auto is_over = [&] { return logged().find("parameters uninitialized") != std::string::npos; };
    // The thread of the step before may not have ended yet.
    const auto is_dropped = [&](size_t service_start) {
      return LogOf("jobsvc").find("cannot start", service_start) != std::string::npos ||
             logged().find("already running") != std::string::npos;
    };
    for (int i = 0; i < 100 && logged().find("starting job thread") == std::string::npos; ++i) {
      const size_t service_start = LogOf("jobsvc").size();
      EXPECT_EQ(Command(step).exit_code, 0);
      this->Within([&] { return is_over() || is_dropped(service_start); });
    }
    EXPECT_TRUE(this->Within(is_over)) << logged();
    return logged();
  }

  // The rows that a statement gives, each with "|" between its values; `columns` are their names.
  std::vector<std::string> Sql(const std::string& database, const std::string& statement,
                               const std::vector<std::u16string>& columns = {}) {
    Enter();
    const auto rows = ado::OpenFile(Path(database))->Execute(text::FromUtf8(statement));
    std::vector<std::string> lines;
    for (; !columns.empty() && !rows->Eof(); rows->MoveNext()) {
      std::u16string line;
      for (const std::u16string& column : columns) line += u"|" + rows->Field(column).Text();
      lines.push_back(text::ToUtf8(line.substr(1)));
    }
    return lines;
  }
  void Set(const std::string& assignments) { Sql(jobs::kSettingsDatabase, "UPDATE jobsvc SET " + assignments); }
  std::string Setting(const std::u16string& column) {
    return Sql(jobs::kSettingsDatabase, "SELECT * FROM jobsvc WHERE id = 1", {column}).at(0);
  }

  // `values` are as in SQL: "('ann@example.org', 5, 'a note')", and for the last "('ann@example.org', 12)".
  void Block(const std::string& values) { Add("config.mdb", "antispam2_blacklist (entry, type, description)", values); }
  void Allow(const std::string& values) { Add("config.mdb", "antispam2_whitelist (entry, type, description)", values); }
  void Count(const std::string& values) { Add("autoallow.mdb", "autoallow (entry, ccounter)", values); }
  std::vector<std::string> Blocked() { return Described("antispam2_blacklist"); }
  std::vector<std::string> Allowed() { return Described("antispam2_whitelist"); }
  std::vector<std::string> Counted() {
    return Sql("autoallow.mdb", "SELECT * FROM autoallow ORDER BY id", {u"entry", u"ccounter"});
  }
  std::vector<std::vector<std::string>> Lists() { return {Blocked(), Allowed(), Counted()}; }
  // Each list gets the entries with these numbers, in an order that is not that of their index.
  void FillLists(int first, int count) {
    const auto numbers = [&](const char* name) {
      return text::Format(
          "WITH RECURSIVE n(i) AS (SELECT %d UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
          "SELECT '%s' || (i * 7919 %% 1000003) || '@host' || (i %% 997) || '.example', ",
          first, first + count - 1, name);
    };
    for (const char* list : {"black", "white"}) {
      Native("config.mdb",
             text::Format("INSERT INTO antispam2_%slist (entry, type, description) %s 5, 'Note ' || i FROM n", list,
                          numbers(list)));
    }
    Native("autoallow.mdb", "INSERT INTO autoallow (entry, ccounter) " + numbers("friend") + "i % 50 FROM n");
  }

  // The names of the files in the folder that a master publishes.
  std::vector<std::string> Published() const {
    std::vector<std::string> names;
    for (const sys::FoundFile& file : jobs::ListFiles(Path("Data/published"), "*")) names.push_back(file.name);
    return names;
  }

 private:
  void Native(const std::string& database, const std::string& script) {
    Enter();
    ado::OpenFile(Path(database))->ExecuteNative(script);
  }
  void Add(const std::string& database, const std::string& table, const std::string& values) {
    Native(database, "INSERT INTO " + table + " VALUES " + values);
  }
  std::vector<std::string> Described(const std::string& table) {
    return Sql("config.mdb", "SELECT * FROM " + table + " ORDER BY id", {u"entry", u"type", u"description"});
  }

  const testing_support::ReservedPort port_;
};

}  // namespace jobs_testing
