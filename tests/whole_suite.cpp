/*
 * Installs the suite in a temporary folder, surrounds it with local test servers and writes the
 * settings that make its services use them. The base classes fix the order: the installation comes
 * first, then the neighbours, and the WholeSuite constructor writes settings that need the folder
 * of the one and the addresses of the other. The letters made here and the records published here
 * belong together: a domain, address, word or link changed in one place must be changed in the
 * other. Destruction runs backwards, so the neighbours are gone before the last processes are
 * killed and the folder is removed.
 */
#include "tests/whole_suite.h"

#include <sstream>

#include "common/blocklist/testing/records.h"
#include "modules/hdrcheck/switches.h"
#include "outside/scanfw/actions.h"
#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/com/error.h"
#include "platform/smtp/public_store.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/regex.h"
#include "tasks/testing/training_folders.h"
#include "tests/learnt_letters.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;
using net::DnsType;
using testing_support::DirectoryServer;

constexpr char kRobotPassword[] = "Xyzzy";
constexpr DWORD kTick = 100;  // milliseconds that stand for a minute of the update tasks

// Throws on any status but 0, so a failed step ends the set-up instead of leaving half a
// configuration behind.
void Shell(const std::string& command) {
  if (std::system(command.c_str()) != 0) throw std::runtime_error(command + " has failed");
}

// A program of the suite that reads a line.
void RunWithInput(const std::string& command, const std::string& line) {
  // The line stands in single quotes and so must not hold one itself. The command is left
  // unquoted, so that the shell splits its arguments. A pipeline has the status of its last
  // program, so a failure of the suite's program reaches Shell.
  Shell(text::Format("echo '%s' | '%s'/%s >/dev/null", line, sys::ProgramFolder(), command));
}

std::string People() {
  std::string entries;
  // The names are strings and not character pointers, as "mail: " + name needs a string on one
  // side.
  for (const std::string name : {"bob", "cy", "root"})
    entries += DirectoryServer::User(name, "mail: " + name + "@localhost\n");
  return entries;
}

// The same words, in which the scoring rules find no phrase.
std::string Backwards(const std::string& text) {
  // Each word goes in front of those before it: "a b c" becomes "c b a ", with single spaces and
  // one at the end.
  std::istringstream words(text);
  std::string backwards;
  for (std::string word; words >> word;) backwards.insert(0, word + " ");
  return backwards;
}

// The folder is a dot folder in the Maildir manner, with the tmp and new that
// PutIntoTrainingFolder uses.
fs::path TrainingFolder(const std::string& name) {
  return fs::path(smtp::MakePublicStore()) / (".Spam filter." + name);
}

// A service whose status cannot be queried counts as not running, so a caller that polls goes on
// waiting.
bool AreServicesRunning() {
  return std::ranges::all_of(sys::AutomaticServices(), [](const std::u16string& name) {
    sys::ServiceStatus status;
    return sys::QueryServiceStatus(name, &status) == ERROR_SUCCESS && status.state == SERVICE_RUNNING;
  });
}

}  // namespace

ServerInstallation::ServerInstallation() : root_(fs::temp_directory_path() / "quillon-XXXXXX") {
  // mkdtemp replaces the six X in place, so root_ holds the real name from here on.
  if (!mkdtemp(root_.data())) throw std::system_error(errno, std::generic_category(), root_);
  Shell(text::Format("'%s' '%s' --no-account '%s' >/dev/null", INSTALL_SCRIPT, BUILD_FOLDER, root_));
  // Comes before the other base classes and the WholeSuite constructor, whose settings are meant
  // for this folder.
  sys::SetInstallationFolder(folder());
}

ServerInstallation::~ServerInstallation() {
  const auto is_empty = [this] {
    // Kills again at each poll, then looks for what is left, so a process that started after the
    // last kill is caught by the next.
    return testing_support::KillServicesOf(folder()), testing_support::ProcessesOf(folder()).empty();
  };
  EXPECT_TRUE(ServedSuite::Within(is_empty)) << "a process is left";
  sys::SetInstallationFolder("");
  // With an error code remove_all reports a failure instead of throwing, which would end the
  // program in a destructor.
  std::error_code ignored;
  fs::remove_all(root_, ignored);
}

Neighbours::Neighbours() : directory({.entries = People()}), provider({.users = {"bob"}}) {
  provider.Trust();
}

// The new field goes on top, as the latest hop does, and names the server's address; the
// connection itself comes from kGate. The caller's other fields stay below it.
Letter WholeSuite::Inbound(Letter letter, const std::string& server) {
  letter.fields.insert(0, "Received: from mx.example.com ([" + server + "]) by gate.localhost\r\n");
  letter.client = kGate;
  return letter;
}

// The robot accepts this only after ConnectUsers, which stores the same password and enters bob
// among the robot's users.
Letter WholeSuite::RobotCommand(const std::string& commands) {
  return {.from = "bob@localhost",
          .to = "robot@quillon.invalid",
          .body = text::Format("PASSWORD: %s;\r\n%s\r\n", kRobotPassword, commands)};
}

// Each letter relies on one of the Switch methods. The phishing link and the scoring phrase are
// published by SwitchTasksOn, so these two are caught only once the services have fetched the list
// and the rules.
std::vector<std::pair<std::string, Letter>> WholeSuite::SpamOfEachFilter() {
  return {
      {"SPF", Inbound({}, "198.51.100.1")},
      {"DNS Block Lists", Inbound({}, "192.0.2.66")},
      {"Anti-Phishing", Inbound({.body = "See http://bank.example.net/login\r\n"})},
      {"URL Block Lists", Inbound({.body = "See http://www.spam.example/\r\n"})},
      {"Scoring", Inbound({.body = "Genuine replica watches\r\n"})},
      {"Header Checking", Inbound({.from = "ann@nowhere.example"})},
      {"Keyword Checking", Inbound({.subject = "Our casino"})},
      {"Bayesian", Inbound({.body = Backwards(spamcore_testing::SpamText(1000)) + "\r\n"})},
  };
}

WholeSuite::WholeSuite() {
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Service::Set(u"RelayNetworks", u"127.0.0.1");
  Key(u"Datalog\\1").SetNumber(u"Interval", 1);
  update_testing::Configure(text::Format(
      "INSERT INTO disclaimers (object_id, text_disclaimer, html_disclaimer) VALUES ('localhost', '%s', '%s')",
      kDisclaimer, kDisclaimer));
  SwitchListsOn();
  SwitchReputationOn();
  SwitchContentChecksOn();
  ConnectUsers();
  FetchFrom(provider.address(), "bob");
  SwitchTasksOn();
}

void WholeSuite::SwitchListsOn() const {
  Configure(u"UPDATE edt SET greylist = 1, ipallow = 1, firstsender = 1");
  // The full mask narrows the entry to this one address.
  Configure(u"INSERT INTO ipallow (ip, mask) VALUES ('203.0.113.7', '255.255.255.255')");
  Configure(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('friend@example.net', 5)");
  Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5)");
  Configure(u"UPDATE autoallowplugin SET max_cachesize = 0");
  Configure(u"UPDATE keywordallow SET chkbody = 1, chksubject = 1");
  Configure(u"INSERT INTO keywordallowsubject VALUES ('Bluebird')");
  Configure(text::Format(u"UPDATE actions SET actionsflag = %d WHERE stringid = 'blacklist'",
                         int(QLS_ACTION_MOVE_TO_QUARANTINE)));
}

void WholeSuite::SwitchReputationOn() {
  for (const char* domain : {"example.com", "example.net", "example.org", "localhost"})
    names.Add(domain, DnsType::kMx, {"10", "mx.example.com"});
  for (const char* domain : {"example.com", "example.net"})
    names.Add(domain, DnsType::kTxt, {"v=spf1 ip4:192.0.2.0/24 -all"});
  for (const char* listed : {"66.2.0.192.servers.test", "spam.example.links.test"})
    names.Add(listed, DnsType::kA, {"127.0.0.2"});
  Configure(text::Format(u"UPDATE dns_server SET use_default = 0, name = '%S'", names.address()));
  // The letters for SPF and DNS Block Lists differ in the Received field alone, which counts
  // because their client is known here as a perimeter server.
  Configure(text::Format(u"INSERT INTO perimetersmtpservers (ip) VALUES ('%S')", kGate));
  Configure(u"UPDATE spfmain SET rejlevel = 1");
  Configure(u"UPDATE antispam2 SET checkopenrelay = 1");
  // No name under dynamic.test is published, so the check for dynamic addresses runs without
  // finding one.
  Configure(
      u"UPDATE edt SET notperimetersmtp = 1, dynipcheck_enabled = 1, dynip_server = 'dynamic.test', surbl = 1, "
      u"phishcheck = 1, phishing_keywords = 1, blocklist = 1");
  Configure(u"INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('servers.test', 1)");
  Configure(u"INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1)");
  Configure(u"INSERT INTO phishing_keywords VALUES ('MyBank')");
}

void WholeSuite::SwitchContentChecksOn() const {
  // Goes through the module's own table, so a switch added there is turned on here too.
  for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
    Configure(text::Format(u"UPDATE %s SET %s = 1", one.table, one.column));
  Configure(u"UPDATE edt SET spamscore = 1");
  // /dev/stdin stands where the program expects a file, so the piped word becomes the list. The
  // subject "Our casino" then hits.
  for (const char* list : {"subject", "body"})
    RunWithInput(text::Format("quillon-keywords %s /dev/stdin", list), "casino");
  Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
  TeachLetters();
}

void WholeSuite::ConnectUsers() const {
  // The text is appended to the statement, which must therefore end in its list of assignments.
  Configure(directory.SettingsStatement() + u", enabled = 1");
  Key(u"Config").SetText(u"UserMode", u"AD");
  Configure(u"UPDATE recipcheck SET enabled = 1");
  Configure(u"UPDATE administrator SET Object_ID = 'root@localhost'");
  // Needs the directory settings written above. The first 32 characters of the output are the key
  // under which bob is entered for the robot.
  const std::string bob = Run({"quillon-directory", "find", "bob@"}).substr(0, 32);
  Configure(text::Format(u"INSERT INTO dirrobot_users VALUES ('%S', 1, 1, 1, 1)", bob));
  Configure(text::Format(u"UPDATE dirrobot_config SET enable = 1, passwd = '%S'", kRobotPassword));
}

// Whatever the login, the mail goes to bob and the password is the one of the test server. Both
// arguments reach the shell unquoted, so they must be plain words.
void WholeSuite::FetchFrom(const std::string& provider, const std::string& login) {
  RunWithInput(text::Format("quillon-pop3 add %s %s bob@localhost", provider, login),
               testing_support::Dovecot::kPassword);
}

void WholeSuite::SwitchTasksOn() {
  Configure(u"UPDATE pf_config SET enabled = 1");
  Key(u"Config").SetNumber(u"pfinitialwait", 0);

  updates.PublishFullList(100, blocklist_testing::Record("bank.example.net", "/login"));
  updates.PublishTokens(update_testing::ForeignTokens(spamcore_testing::Texts(spamcore_testing::SpamText, 5, 2000)));
  // A root element without children: the check gets a valid answer that offers no patch.
  updates.PublishPatches("<patches/>");
  // The phrase is the one in the Scoring letter, "Genuine replica watches".
  rules.PublishRules("sc13.rules", "one\nREPLICAS 90 text replica watches\n");
  update_testing::UseServer(updates.port());
  Configure(text::Format(u"REPLACE INTO antispam2_spamscore VALUES ('livefeed', '%S')", rules.livefeed()));
  Configure(u"UPDATE au_profiles SET enabled = 1");
  Configure(u"UPDATE au_profiles SET interval = 1, enablenotifyonsuccess = 1 WHERE Id = 'bayesian'");
  Configure(u"UPDATE patches SET enable = 1, interval = 1");
  // Shortens the wait of each of the four tasks to kTick, so that a test need not sit through real
  // intervals.
  for (const std::u16string task : {u"phishupdate", u"spamupdate", u"patchcheck", u"engineupdate"})
    update_testing::Key(taskhost::kTasksKey + (u'\\' + task)).SetNumber(taskhost::kTickValue, kTick);
}

// A wait that fails is reported but does not skip the next ones. The newsletter folder stands for
// all the training folders.
void WholeSuite::WaitForServices() {
  EXPECT_TRUE(ServedSuite::Within(AreServicesRunning));
  EXPECT_TRUE(ServedSuite::Within([] { return fs::exists(TrainingFolder(training_testing::kNewsletter)); }));
  training_testing::WaitForEndOfPass(training_testing::kStore);
}

// Written under tmp and then renamed into new, so that a scan of new never meets half a letter.
// The counter keeps the names apart: 1.test, 2.test. If the write fails, ASSERT_TRUE returns
// before the rename.
void WholeSuite::PutIntoTrainingFolder(const std::string& name, const Letter& letter) {
  const std::string file = std::to_string(++dragged_) + ".test";
  ASSERT_TRUE(sys::ReplaceFile(TrainingFolder(name) / "tmp" / file, letter.Text()));
  fs::rename(TrainingFolder(name) / "tmp" / file, TrainingFolder(name) / "new" / file);
}

std::vector<std::string> WholeSuite::LoggedErrors() {
  // Most logs have a column for the kind of a line; those of the POP3 service are prose.
  const text::Regex in_prose(u"error|fail|exception|cannot|could not", text::Regex::kIgnoreCase);
  std::vector<std::string> errors;
  const auto search = [&](const std::string& path, const std::string& log) {
    const bool has_kinds = !path.ends_with(".log");
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
      // In a log with columns only a quoted field that begins with error counts, as in
      // 10:00,"error","text"; the word inside a message does not. In prose any of the words
      // counts, in either case and also within a longer word.
      if (has_kinds ? line.find(",\"error") != line.npos : in_prose.Search(text::FromUtf8(line)))
        errors.push_back(std::string(sys::FileNameOf(path)) + ": " + line);
    }
  };
  testing_support::ForFilesIn(sys::LogFolder(), "*", search);
  return errors;
}

}  // namespace suite_testing
