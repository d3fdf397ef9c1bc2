// ./quillon servers: makes this server a master or a slave, asks for the steps of a round, and tells how things stand.
#include <arpa/inet.h>

#include <cstdio>

#include "command/output.h"
#include "command/password_prompt.h"
#include "command/product.h"
#include "common/passwords/passwords.h"
#include "jobs/jobslib/settings.h"
#include "outside/publisher/publisher.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/service.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/regex.h"

namespace {

using Words = std::vector<std::string>;

constexpr char kUsage[] =
    "usage: ./quillon servers                              this server's name and roles\n"
    "       ./quillon servers master ADDRESS:PORT NAME...  listen there, and merge what these slaves send\n"
    "       ./quillon servers slave URL [--name NAME]      exchange with the master at http://HOST:PORT\n"
    "       ./quillon servers off                          be neither\n"
    "       ./quillon servers upload|merge|download        do that step now\n"
    "The password that master and slaves share is asked for.\n";
// BecomeMaster stores this name for the web server and BecomeSlave stores it as the user name to
// log in with. Both sides must agree on it, so a change here reaches a server only when its role
// is set again.
constexpr char kUser[] = "quillon";
constexpr size_t kLongestPassword = 127;  // scrambled it takes twice the room
// This holds for one call of StatusOfWebServer. RestartWebServer makes two, so it may take twice
// as long.
constexpr DWORD kTimeToStart = 30'000;
constexpr DWORD kLookPeriod = 10;

// A refusal leaves as an exception, so whatever follows it is skipped, the Commit of an open
// transaction included. The text is built even when the condition holds, so building it must not
// depend on the failure.
void Require(bool condition, const std::string& otherwise) {
  if (!condition) throw std::runtime_error(otherwise);
}

void Check(DWORD error, const char* otherwise) {
  Require(error == ERROR_SUCCESS, text::Format("%s: %S", otherwise, sys::ErrorText(error)));
}

void CheckName(const std::string& name) {
  Require(jobs::IsServerName(name), "\"" + name + "\" is no name for a server: only letters, digits and .-_");
}

// Both patterns hand over one to five digits, too few to overflow stoi. The range is checked here:
// "0" and "70000" fit the patterns and are refused.
LONG PortOf(const std::string& digits) {
  const LONG port = std::stoi(digits);
  Require(port >= 1 && port <= 65535, digits + " is no port");
  return port;
}

// The whole text and its groups; nothing unless it has that form.
std::vector<std::string> PartsOf(const std::string& text, std::u16string_view form) {
  const std::u16string wide = text::FromUtf8(text);
  text::RegexMatch match;
  std::vector<std::string> parts;
  // The anchors enclose the form without a group around it. A form with a "|" at its top level
  // would be anchored at one end only, so alternatives belong inside a group, as both callers have
  // them.
  if (!text::Regex(u"\\A" + std::u16string(form) + u"\\z").Search(wide, &match)) return parts;
  // The first part is the whole text, so the callers count their groups from 1. They also count on
  // an empty part for a group that took no part in the match.
  for (const text::RegexGroup& group : match) parts.push_back(text::ToUtf8(group.In(wide)));
  return parts;
}

void CheckListenAddress(const std::string& address) {
  // Group 1 is an IPv4 address, group 2 an IPv6 address without its brackets, group 3 the port.
  // "[::]:8025" gives "", "::" and "8025". The pattern checks the form only roughly; inet_pton
  // decides, and it refuses the empty text of the group that was not used.
  const auto parts = PartsOf(address, uR"((?:([0-9.]{1,15})|\[([^\]]{1,45})\]):(\d{1,5}))");
  // Large enough for either family. Only the verdict of inet_pton counts, not the bytes.
  in6_addr bytes;
  Require(
      !parts.empty() && (inet_pton(AF_INET, parts[1].c_str(), &bytes) || inet_pton(AF_INET6, parts[2].c_str(), &bytes)),
      address + " is not of the form 192.0.2.1:8025 or [::]:8025");
  PortOf(parts[3]);
}

// Into the address without its port, and the port.
std::pair<std::string, LONG> SplitUrl(const std::string& url) {
  constexpr char16_t kForm[] = uR"((http(s?)://(?:[\w.-]+|\[[0-9A-Fa-f:.]+\]))(?::(\d{1,5}))?((?:/[\w.~%-]+)*)/?)";
  // A longer URL is replaced by an empty one, which does not match, and so gets the same message.
  const auto parts = PartsOf(url.size() <= 255 ? url : "", kForm);
  // It is not repeated, for it may hold a password.
  Require(!parts.empty(), "the master's URL is not of the form http://HOST:PORT");
  // Without a port the scheme decides: 80 for http, 443 for https.
  return {parts[1] + parts[4], !parts[3].empty() ? PortOf(parts[3]) : parts[2].empty() ? 80 : 443};
}

std::string AskPassword() {
  const std::string password = ReadPassword().value_or("");
  Require(!password.empty(), "the password is empty");
  Require(password.size() <= kLongestPassword, "the password is too long");
  // BecomeMaster hashes the UTF-16 form and BecomeSlave scrambles the bytes as typed. A password
  // that the conversion changes would no longer be the same on both sides.
  Require(text::ToUtf8(text::FromUtf8(password)) == password, "the password is no text in UTF-8");
  // Without the cast, the bytes of letters beyond ASCII would be negative where char is signed,
  // and would count as control characters.
  Require(std::ranges::none_of(password, [](char c) { return BYTE(c) < ' '; }),
          "the password holds a control character");
  return password;
}

com::Ptr<_Connection> OpenSettings() {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), jobs::kSettingsDatabase));
}

// Keeps a period that somebody has chosen. The 0 that SwitchOff writes counts as unset, so a role
// taken up again gets its default. The column name becomes part of the statement's text and must
// therefore be a constant of this program.
void SetPeriodIfUnset(const com::Ptr<_Connection>& settings, const char16_t* column, LONG period) {
  const auto statement =
      text::Format(u"UPDATE jobsvc SET %s = ? WHERE id = 1 AND (%s IS NULL OR %s <= 0)", column, column, column);
  ado::NewCommand(settings, statement)->Execute({com::Variant(period)});
}

// Writes only the values given and leaves the others: SwitchOff changes the listen address, but
// the folder, the user and the password hash stay. A failed write throws out of the change.
void SetPublisher(std::initializer_list<std::pair<const char16_t*, std::u16string>> values) {
  constexpr char kFailure[] = "the web server's settings cannot be stored";
  const auto store = [&] {
    sys::RegKey key;
    Check(key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\" + publisher::kKey), kFailure);
    for (const auto& [name, value] : values) Check(key.SetText(name, value), kFailure);
  };
  Check(sys::ChangeRegistryAtOnce(store), kFailure);
}

// A service that cannot be queried counts as not running, one that is just starting or stopping
// counts as running.
bool IsRunning(const char16_t* service) {
  sys::ServiceStatus status;
  return sys::QueryServiceStatus(service, &status) == ERROR_SUCCESS && status.state != SERVICE_STOPPED;
}

// Called after the settings are stored. A refused request is therefore no failure of the command,
// and only changes what the user is told.
void TellTransferService() {
  if (sys::ControlService(jobs::kService, jobs::SERVICE_CONTROL_REFRESH) == ERROR_SUCCESS) return;
  Say("This takes effect when ./quillon serve is started.");
}

// Once it is no longer starting.
sys::ServiceStatus StatusOfWebServer() {
  sys::ServiceStatus status;
  // The difference of two unsigned tick counts stays right when the counter wraps around. If the
  // time runs out, the last status is returned, still SERVICE_START_PENDING, and the caller has to
  // deal with it.
  for (const DWORD start = sys::TickCount(); sys::TickCount() - start < kTimeToStart; sys::Sleep(kLookPeriod)) {
    Check(sys::QueryServiceStatus(publisher::kService, &status), "the web server cannot be asked");
    if (status.state != SERVICE_START_PENDING) break;
  }
  return status;
}

// One that is not running is left to ./quillon serve: from here it would get this command's account.
void RestartWebServer() {
  constexpr char kFailure[] = "the settings are stored, but the web server does not start";
  if (StatusOfWebServer().state == SERVICE_STOPPED) {
    if (IsRunning(kMailService))
      Say("The web server is not running. Start ./quillon serve anew, or wait for its next try.");
    return;
  }
  Check(sys::ControlService(publisher::kService, publisher::kControlRestart), kFailure);
  // That the request was accepted says nothing about the outcome, which shows only in the state
  // afterwards.
  const sys::ServiceStatus status = StatusOfWebServer();
  // A server that still starts, or stopped without an error, may have exit code 0. Check would
  // take that for success, so a timeout stands in for it.
  if (status.state != SERVICE_RUNNING)
    Check(status.exit_code ? status.exit_code : DWORD(ERROR_SERVICE_REQUEST_TIMEOUT), kFailure);
}

// Everything that can be refused in the arguments and the password comes before the database is
// opened. The registry is written before the Commit, so a failure there leaves the database as it
// was. The services are told last, when the new settings can be read.
void BecomeMaster(const std::string& address, const Words& slaves) {
  CheckListenAddress(address);
  for (const std::string& name : slaves) CheckName(name);
  // The master keeps only this form, to compare with. A slave must send the password and so stores
  // it scrambled instead.
  const std::u16string hash = passwords::StoredForm(text::FromUtf8(AskPassword()));

  const com::Ptr<_Connection> settings = OpenSettings();
  ado::Transaction transaction(settings);
  settings->Execute(u"UPDATE jobsvc SET master_enabled = 1 WHERE id = 1");
  SetPeriodIfUnset(settings, u"merge_period_mins", 10);
  settings->Execute(u"DELETE FROM servers");
  // Both places of @1 take the one value given. Since the list was emptied just before, the
  // condition only catches a name given twice: "a b a" leaves two rows.
  const auto add = ado::NewCommand(
      settings, u"INSERT INTO servers (name) SELECT @1 WHERE NOT EXISTS (SELECT 1 FROM servers WHERE name = @1)");
  for (const std::string& name : slaves) add->Execute({com::Variant(text::FromUtf8(name))});
  SetPublisher({{publisher::kListen, text::FromUtf8(address)},
                {publisher::kFolder, jobs::SettingsRow(settings)->Field(u"remote_virtualdir").Text()},
                {publisher::kUser, text::FromUtf8(kUser)},
                {publisher::kPasswordHash, hash}});
  transaction.Commit();

  Say("This server is the master at " + address + ".");
  TellTransferService();
  RestartWebServer();
}

// Leaves master_enabled alone, as BecomeMaster leaves slave_enabled, so a server can hold both
// roles. The name is checked even when it is the host's, since the master must be able to register
// it.
void BecomeSlave(const std::string& url, const std::optional<std::string>& new_name) {
  const auto [address, port] = SplitUrl(url);
  const std::string name = new_name.value_or(jobs::GetLocalHostName());
  CheckName(name);
  const std::string password = AskPassword();

  const com::Ptr<_Connection> settings = OpenSettings();
  ado::Transaction transaction(settings);
  // The values belong to the question marks in their order, so a new column needs its value at the
  // same place.
  ado::NewCommand(settings,
                  u"UPDATE jobsvc SET slave_enabled = 1, autotrx_enabled = 1, credentials_enabled = 1, remote_url = ?, "
                  u"remote_port = ?, username = ?, password = ? WHERE id = 1")
      ->Execute({com::Variant(text::FromUtf8(address)), com::Variant(port),
                 com::Variant(jobs::ScrambleCredential(kUser)), com::Variant(jobs::ScrambleCredential(password))});
  SetPeriodIfUnset(settings, u"upload_period_hrs", 1);
  SetPeriodIfUnset(settings, u"download_period_hrs", 1);
  // Stored only when it was asked for, and before the Commit, so that a failure here does not
  // leave a slave under the wrong name.
  if (new_name) Check(jobs::ConfigKey().SetText(jobs::kServerName, text::FromUtf8(name)), "the name cannot be stored");
  transaction.Commit();

  Say("This server is a slave. Register it on the master under the name " + name);
  TellTransferService();
}

// Ends both roles at once, but keeps the registered slaves, the master's URL and the credentials
// in the database. The periods of 0 let SetPeriodIfUnset fill in its defaults later.
void SwitchOff() {
  OpenSettings()->Execute(
      u"UPDATE jobsvc SET slave_enabled = 0, master_enabled = 0, autotrx_enabled = 0, credentials_enabled = 0, "
      u"upload_period_hrs = 0, download_period_hrs = 0, merge_period_mins = 0 WHERE id = 1");
  SetPublisher({{publisher::kListen, u""}});
  Say("This server is neither master nor slave.");
  TellTransferService();
  RestartWebServer();
}

// The role is the beginning of a column's name: "master" reads master_enabled.
bool HasRole(_Recordset& row, const std::string& role) {
  return row.Field(text::FromUtf8(role) + u"_enabled").Number(0) == 1;
}

// Only hands the request to the running service and does not wait for the step. A success here
// means that the request was taken, hence the pointer to the log.
void Request(const std::string& step, DWORD control, const std::string& role) {
  Require(HasRole(*jobs::SettingsRow(OpenSettings()).get(), role), "this server is no " + role);
  Require(IsRunning(jobs::kService), "the service is not running; ./quillon serve starts it");
  Check(sys::ControlService(jobs::kService, control), "the service does not take the request");
  Say("The " + step + " begins, unless another step is still running.");
  Say("The outcome shows in " + sys::JoinPath(sys::LogFolder(), jobs::kLibraryLog) + ".orvel_log.txt");
}

void ShowState() {
  const com::Ptr<_Connection> settings = OpenSettings();
  const com::Ptr<_Recordset> row = jobs::SettingsRow(settings);
  const bool is_master = HasRole(*row.get(), "master"), is_slave = HasRole(*row.get(), "slave");
  const std::u16string last_update = row->Field(u"last_update").Text();
  Say("Name: " + jobs::GetLocalHostName());
  Say(text::Format("Roles: %s", is_master ? (is_slave ? "master, slave" : "master") : (is_slave ? "slave" : "none")));
  Say("Last update: " + (last_update.empty() ? "never" : text::ToUtf8(last_update)));
  if (!is_master) return;
  const auto archives = jobs::ListFiles(text::ToUtf8(row->Field(u"remote_virtualdir").Text()), "*.zip");
  std::string missing;
  for (const std::string& slave : jobs::RegisteredServers(settings)) {
    // The folder is listed once, and each registered slave is looked up in that list. One without
    // an archive of its own there is reported as missing.
    const auto is_his = [&](const sys::FoundFile& archive) { return jobs::IsArchiveOf(slave, archive.name); };
    if (std::ranges::none_of(archives, is_his)) missing += " " + slave;
  }
  Say("Archives still missing:" + (missing.empty() ? " none" : missing));
}

// Empty for words that are no command.
std::function<void()> CommandOf(const Words& words) {
  // The functions returned refer to `words` and do not copy it, so it must outlive them, as it
  // does in main.
  if (words.empty()) return ShowState;
  const std::string& verb = words[0];
  // The verb, an address and at least one slave.
  if (verb == "master" && words.size() >= 3) return [&] { BecomeMaster(words[1], {words.begin() + 2, words.end()}); };
  if (verb == "slave" && words.size() == 2) return [&] { BecomeSlave(words[1], std::nullopt); };
  if (verb == "slave" && words.size() == 4 && words[2] == "--name") return [&] { BecomeSlave(words[1], words[3]); };
  // From here on the verbs stand alone, so "off now" gets the usage text and does not switch
  // anything off.
  if (words.size() != 1) return {};
  if (verb == "off") return SwitchOff;
  if (verb == "upload") return [&] { Request(verb, jobs::SERVICE_CONTROL_UPLOAD, "slave"); };
  if (verb == "merge") return [&] { Request(verb, jobs::SERVICE_CONTROL_MERGE, "master"); };
  if (verb == "download") return [&] { Request(verb, jobs::SERVICE_CONTROL_DOWNLOAD, "slave"); };
  return {};
}

}  // namespace

int main(int count, char** arguments) {
  const Words words(arguments + 1, arguments + count);
  const std::function<void()> command = CommandOf(words);
  if (!command) {
    std::fputs(kUsage, stderr);
    return 1;
  }
  // The commands return nothing; the comma makes 0 the result when none of them throws.
  return RunCommand("servers", [&] { return command(), 0; });
}
