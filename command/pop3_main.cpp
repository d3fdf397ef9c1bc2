// ./quillon pop3: names a mailbox whose mail is fetched, takes it back, and asks for a round.
#include <cstdio>

#include "command/output.h"
#include "command/password_prompt.h"
#include "mta/local_domains.h"
#include "outside/svcctl/svcctl.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/pickup.h"
#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/service_keeping.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "pullsvc/monitor_logger.h"
#include "pullsvc/server_address.h"
#include "pullsvc/service_setup.h"

namespace {

using pullsvc::CDownConf;
using pullsvc::CScheme;
using pullsvc::Mailbox;

constexpr char kCommand[] = "pop3";
constexpr std::string_view kByHeader = "--by-header";
// In milliseconds: up to half a minute, with a look every twentieth of a second.
constexpr DWORD kTimeToStart = 30'000, kLookPeriod = 50;
constexpr char kUsage[] =
    "usage: ./quillon pop3 add SERVER LOGIN ADDRESS [--by-header]\n"
    "           fetch the mail of that mailbox for ADDRESS, or for the local recipients in its header;\n"
    "           SERVER is HOST, HOST:PORT or pop3s://HOST; the password is asked for\n"
    "       ./quillon pop3 remove SERVER LOGIN\n"
    "           fetch its mail no longer\n"
    "       ./quillon pop3 now\n"
    "           look for new mail at once\n";

// RunCommand catches the exception, prints its text and makes the exit code 1.
void Require(bool condition, const std::string& otherwise) {
  if (!condition) throw std::runtime_error(otherwise);
}

// The password gets this check alone, so it may begin or end with a blank, which CheckText
// refuses.
void CheckParameter(const std::string& name, const std::string& value) {
  Require(!value.empty(), "the " + name + " is empty");
  // Where char is signed, bytes from 0x80 on are negative. Without the cast they would count as
  // less than a blank, and every name with an umlaut would be refused.
  Require(std::ranges::none_of(value, [](char c) { return BYTE(c) < ' ' || c == '\x7F'; }),
          "the " + name + " holds a control character");
  Require(value.size() <= pullsvc::kLongestParameter, "the " + name + " is too long");
}

// It has to come back from the file as it went in.
void CheckText(const std::string& name, const std::string& value) {
  CheckParameter(name, value);
  const std::u16string wide = text::FromUtf8(value);
  // Invalid UTF-8 shows by not coming back the same. U+FFFE and U+FFFF do come back, but XML
  // doesn't allow them.
  Require(text::ToUtf8(wide) == value && wide.find_first_of(u"\xFFFE\xFFFF") == wide.npos,
          "the " + name + " is no text in UTF-8");
  Require(text::Trim(value) == value, "the " + name + " begins or ends with a blank");
}

void CheckNames(const Mailbox& mailbox) {
  CheckText("server", mailbox.pop_server);
  CheckText("login", mailbox.login);
  CheckText("address", mailbox.alternate_address);
  Require(pullsvc::ParseServerAddress(mailbox.pop_server).has_value(),
          mailbox.pop_server + " is not of the form HOST, HOST:PORT or pop3s://HOST");
  Require(text::Address(mailbox.alternate_address).IsMailbox() && smtp::IsAddress(mailbox.alternate_address),
          mailbox.alternate_address + " is no address such as bob@localhost");
}

enum class Change { kAdd, kRemove };

// True when the file has named a mailbox of that server and login before.
bool ChangeFile(const CScheme& scheme, Change change, const Mailbox& mailbox) {
  // Held from reading to writing, so that two commands at the same time cannot overwrite each
  // other's change.
  sys::NamedMutex file_lock(u"fetchwell.xml");
  const std::lock_guard guard(file_lock);
  CDownConf configuration;
  if (const std::optional<std::string> error = configuration.ReadConfData(scheme)) {
    // Going on would write a file without the mailboxes that could not be read.
    throw std::runtime_error(configuration.FilePath() + " stays as it is, for it cannot be read: " + *error);
  }
  // The server is compared as text without regard to ASCII case, the login exactly. HOST and host
  // are one server, but HOST and HOST:PORT make two entries.
  const auto known = std::ranges::find_if(configuration.mailboxes, [&](const Mailbox& other) {
    return text::EqualNoCaseAscii(other.pop_server, mailbox.pop_server) && other.login == mailbox.login;
  });
  // Kept as a value because adding or erasing an entry can invalidate the iterator, and the result
  // is still needed at the end.
  const bool is_known = known != configuration.mailboxes.end();
  if (change == Change::kAdd) {
    (is_known ? *known : configuration.mailboxes.emplace_back()) = mailbox;
    // Adding a mailbox also switches fetching on. Removing one leaves the switch alone, even when
    // it was the last.
    configuration.pop_enabled = true;
  } else {
    Require(is_known,
            text::Format("%s names no mailbox %s at %s", configuration.FilePath(), mailbox.login, mailbox.pop_server));
    configuration.mailboxes.erase(known);
  }
  configuration.WriteConfData(scheme);
  return is_known;
}

void SayWhereToLook(const CScheme& scheme) {
  Say("The outcome shows in " + sys::JoinPath(pullsvc::MonitorFolder(scheme), "monitor.log"));
}

// False when the mail server does not run.
bool WaitUntilServerStarts(const std::u16string& name) {
  // Goes on only while the mail server runs, since nobody else would start the service. The
  // unsigned difference stays right when the tick count wraps around.
  for (const DWORD start = sys::TickCount(); pullsvc::IsServiceRunning(kMailService); sys::Sleep(kLookPeriod)) {
    if (pullsvc::IsServiceRunning(name)) return true;
    Require(sys::TickCount() - start < kTimeToStart, "the mail server has not started the service again");
  }
  return false;
}

// So that it reads its file anew. False when it does not run. An automatic one is left to the mail server, now or at
// its next start: else it would run on under this account. It may just be about to start it for the first time.
bool Restart(const std::u16string& name) {
  const bool is_automatic = std::ranges::count(sys::AutomaticServices(), name) != 0;
  if (!pullsvc::IsServiceRunning(name) && !is_automatic) return false;
  {
    // The inner block ends the break before the service is waited for or started below.
    const sys::ServiceBreak pause(name);
    pullsvc::StopRunningService(name);
  }
  if (is_automatic) return WaitUntilServerStarts(name);
  const DWORD error = sys::StartService(name);
  // A service that somebody else has started in the meantime is fine as well: it came up after the
  // stop, and so after the file was written.
  Require(error == ERROR_SUCCESS || error == ERROR_SERVICE_ALREADY_RUNNING,
          text::Format("the service does not start again: %S", sys::ErrorText(error)));
  return true;
}

// Its mail would leave by the next hop, which may be the provider itself, or wait for one.
void RequireLocal(const std::string& address) {
  LocalDomains domains;
  domains.Read(ado::OpenConfiguration()->Execute(u"SELECT entry FROM DOMAIN_LIST"));
  // While no domain is entered at all, every address is let through.
  Require(domains.empty() || domains.Has(text::Address(address)),
          address + " is in none of your domains. Enter its domain first");
}

// Names and domain are checked before the password is asked for, so a mistake shows before anybody
// types it. The file must be written before Restart, because the service reads it when it starts.
int Add(const CScheme& scheme, Mailbox mailbox) {
  CheckNames(mailbox);
  RequireLocal(mailbox.alternate_address);
  // Input without a line becomes an empty password, which the next check refuses.
  mailbox.password = ReadPassword().value_or("");
  CheckParameter("password", mailbox.password);
  const bool is_replaced = ChangeFile(scheme, Change::kAdd, mailbox);
  Say(text::Format("The mailbox %s at %s is %s.", mailbox.login, mailbox.pop_server,
                   is_replaced ? "replaced" : "added"));
  Say(Restart(scheme.service_name()) ? "Its mail is being fetched."
                                     : "Its mail is fetched when ./quillon serve is started.");
  SayWhereToLook(scheme);
  return 0;
}

// Needs no check of the names: those that match no entry make ChangeFile throw before anything is
// written. What Restart returns doesn't matter, as a service that isn't running reads the new file
// at its next start.
int Remove(const CScheme& scheme, const Mailbox& mailbox) {
  ChangeFile(scheme, Change::kRemove, mailbox);
  Restart(scheme.service_name());
  Say(text::Format("The mailbox %s at %s is removed. What was fetched from it stays.", mailbox.login,
                   mailbox.pop_server));
  return 0;
}

int Now(const CScheme& scheme) {
  Require(pullsvc::IsServiceRunning(scheme.service_name()), "the service is not running; ./quillon serve starts it");
  // The request is a number under the service's key. The command doesn't wait for the round, and
  // so points to the log for its outcome.
  const DWORD error = scheme.ServiceKey().SetNumber(pullsvc::kDownloadNow, 1);
  Require(error == ERROR_SUCCESS, text::Format("the request cannot be stored: %S", sys::ErrorText(error)));
  Say("The service looks for new mail.");
  SayWhereToLook(scheme);
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  std::vector<std::string> words(arguments + 1, arguments + count);
  // The option may stand anywhere. Once it is taken out, the other words have fixed places: "add
  // --by-header S L A" leaves four, with the server at index 1.
  const bool by_header = std::erase(words, kByHeader) > 0;
  const bool adds = words.size() == 4 && words[0] == "add";
  // The count includes the program's name, so 4 means "remove", a server and a login.
  const bool removes = count == 4 && !by_header && words[0] == "remove";
  // The count is tested before words[0] is read, for without arguments there is no such word.
  if (!adds && !removes && (count != 2 || by_header || words[0] != "now")) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  return RunCommand(kCommand, [&] {
    // Set up inside RunCommand, so the settings are read under the owner's account and a failure
    // is reported like any other.
    CScheme scheme;
    Require(scheme.Init(), "the settings cannot be read; log/PopService.log tells why");
    if (removes) return Remove(scheme, {words[1], words[2], "", ""});
    return adds ? Add(scheme, {words[1], words[2], "", text::Address(words[3]).utf8(), !by_header}) : Now(scheme);
  });
}
