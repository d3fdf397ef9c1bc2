/*
 * Drives a whole installation from a test: it changes settings, sends letters by SMTP to the
 * running service, and reads back mail, output and logs. Start has to come before whatever uses
 * the service, while settings can be written earlier. Deliver joins Send and Receive, and Receive
 * empties the inbox so that the next letter is not mixed up with the last. Scan takes the same
 * letters but runs a program of its own, so it also works after Stop. Failed expectations are
 * recorded with the service's output and do not end the test.
 */
#include "tests/served_suite.h"

#include <gmock/gmock.h>

#include "common/passwords/passwords.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/occurrences.h"
#include "platform/testing/smtp_client.h"
#include "setup/setup.h"

namespace suite_testing {

std::string Letter::NewId() {
  static std::atomic<int> last = 0;
  return "<" + std::to_string(++last) + "@example.com>";
}

// The empty line before the body is always written, so with no further `fields` it follows the
// Date directly.
std::string Letter::Text() const {
  return "From: " + from + "\r\nTo: " + to + "\r\nSubject: " + subject + "\r\nMessage-ID: " + id +
         "\r\nDate: Sat, 26 Dec 2026 09:00:00 +0000\r\n" + fields + "\r\n" + body;
}

bool IsTagged(const std::string& mail) {
  return mail.find("\nSubject: [SPAM]") != mail.npos;
}

// In ServedSuite the installation is the first base class and exists before this runs, so both
// settings go into the new one.
SuiteDriver::SuiteDriver() {
  Service::Set(u"Listen", u"127.0.0.1:0");
  Key(u"Engines\\ENGCFG").SetNumber(u"RefreshPeriod", 0);
}

com::Ptr<_Connection> SuiteDriver::Connect(const std::string& database) const {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), database));
}

sys::RegKey SuiteDriver::Key(const std::u16string& name) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\" + name);
  return key;
}

void SuiteDriver::Refresh() const {
  setup::Refresh();
}

// The values follow the order of the question marks. Only the password is scrambled, with the key
// for the log database.
void SuiteDriver::KeepRecordsOn(const testing_support::DatabaseServer& server, const std::string& password) const {
  const std::u16string key = passwords::ScrambleKey(passwords::Kind::kLogDatabase);
  const auto value = [](const std::string& text) { return com::Variant(text::FromUtf8(text)); };
  ado::NewCommand(Connect(),
                  u"UPDATE datalogdb SET dbbackend = 1, dbserver = ?, dbdatabase = ?, dbuser = ?, dbpass = ?")
      ->Execute({value(server.address()), value(server.kDatabase), value(server.kUser),
                 com::Variant(passwords::ScramblePassword(key, text::FromUtf8(password)))});
}

std::string SuiteDriver::Log(const std::string& name) {
  return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), name + ".orvel_log.txt")).value_or("");
}

// `left` looks anew on each call. The loop therefore runs only for processes that outlived the
// wait, and reports each with its command line and state.
void SuiteDriver::Stop() {
  EXPECT_EQ(service_->End(SIGINT), 0) << service_->Output();
  const auto left = [] { return testing_support::ProcessesOf(sys::InstallationFolder()); };
  EXPECT_TRUE(ServedSuite::Within([&] { return left().empty(); }));
  for (const pid_t process : left()) {
    const std::string folder = "/proc/" + std::to_string(process);
    ADD_FAILURE() << sys::ReadWholeFile(folder + "/cmdline").value_or("") << " is left\n"
                  << sys::ReadWholeFile(folder + "/status").value_or("") << service_->Output();
  }
}

// Counts over the whole output since the start, so to await a second occurrence `times` must be 2;
// with 1 the earlier one would do at once.
void SuiteDriver::WaitFor(const std::string& text, size_t times) const {
  const auto is_written = [&] {
    const std::string output = service_->Output();
    const size_t count = testing_support::Occurrences(output, text);
    return count >= times;
  };
  EXPECT_TRUE(ServedSuite::Within(is_written)) << text << " is missing in\n" << service_->Output();
}

std::string SuiteDriver::Send(const Letter& letter) const {
  testing_support::SmtpClient client(service_->address(), letter.client);
  return client.SendMail(letter.sender.value_or(letter.from), {letter.to}, letter.Text());
}

std::string SuiteDriver::Receive(const std::string& address) const {
  const std::string inbox = sys::JoinPath(smtp::MailboxFolder(address), "new");
  EXPECT_TRUE(ServedSuite::Within([&] { return !testing_support::FilesIn(inbox).empty(); })) << service_->Output();
  const std::vector<std::string> mails = testing_support::TakeFiles(inbox);
  EXPECT_EQ(mails.size(), 1u) << "for " << address;
  return mails.empty() ? "" : mails[0];
}

// After a refusal no mail will come, so it returns "" without waiting for one.
std::string SuiteDriver::Deliver(const Letter& letter) const {
  const std::string answer = Send(letter);
  EXPECT_THAT(answer, testing::StartsWith("250"));
  return answer.starts_with("250") ? Receive(letter.to) : "";
}

std::string SuiteDriver::Run(std::vector<std::string> arguments) {
  Program program(std::move(arguments));
  EXPECT_EQ(program.End(0), 0) << program.Output();
  return program.Output();
}

// `client` is not passed on, so a test that needs it gives "--ip" among the options. The sender
// goes last, and only where the letter names one.
std::string SuiteDriver::Scan(const Letter& letter, std::vector<std::string> options) const {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), "letter.eml");
  sys::ReplaceFile(file, letter.Text());
  options.insert(options.begin(), {"quillon-scan", file});
  if (letter.sender) options.insert(options.end(), {"--from", *letter.sender});
  return Run(std::move(options));
}

}  // namespace suite_testing
