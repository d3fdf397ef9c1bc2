// A new installation with all its filters, as an administrator has it: ./quillon serve runs, he changes config.mdb and
// asks for a refresh, and mail comes by SMTP. A test program that uses it links `served_suite`.
//
//   suite_testing::ServedSuite suite;
//   suite.Start();
//   suite.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5)");
//   suite.Refresh();
//   EXPECT_TRUE(IsTagged(suite.Deliver({.from = "eve@example.net"})));
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/system/registry.h"
#include "platform/testing/database_server.h"
#include "scanhost/testing/program_installation.h"
#include "tests/programs.h"

namespace suite_testing {

// A mail and its envelope. As it stands, no filter has anything against it.
struct Letter {
  std::string from = "ann@example.com";
  std::string to = "bob@localhost";
  std::string subject = "Our meeting";
  std::string fields = {};  // further ones, each with its CR LF
  std::string body = "See you on Monday.\r\n";
  std::optional<std::string> sender = {};  // of the envelope, where it is not `from`
  std::string client = {};                 // another address of this machine to connect from, such as 127.0.0.2
  std::string id = NewId();

  static std::string NewId();
  std::string Text() const;
};

// Whether the subject of a mail has the tag that a new installation gives to spam.
bool IsTagged(const std::string& mail);

// Of the installation that the process works in.
class SuiteDriver {
 public:
  SuiteDriver();

  com::Ptr<_Connection> Connect(const std::string& database = "config.mdb") const;
  void Configure(std::u16string_view statement) const { Connect()->Execute(statement); }
  // Below the product's key, such as "Config" or "Smtp".
  static sys::RegKey Key(const std::u16string& name);
  // The very next mail meets the settings as they are now.
  void Refresh() const;
  // From the next transfer on.
  void KeepRecordsOn(const testing_support::DatabaseServer& server,
                     const std::string& password = testing_support::DatabaseServer::kPassword) const;
  // Before the start: the filters then log everything.
  static void LogAll() { Key(u"Config").SetNumber(u"Debug", 1); }
  static std::string Log(const std::string& name);  // such as "ase_blacklist"

  void Start() { service_.emplace(); }
  void Stop();  // by Ctrl-C, and until the scan host has ended too
  const Service& service() const { return *service_; }
  // Until the service has written the text so many times.
  void WaitFor(const std::string& text, size_t times = 1) const;

  // The server's answer.
  std::string Send(const Letter& letter) const;
  // Waits for a mail in the inbox and takes it out.
  std::string Receive(const std::string& address) const;
  // Both: the mail as it has arrived.
  std::string Deliver(const Letter& letter) const;

  // The output of a program such as "quillon-quarantine", and that of ./quillon scan.
  static std::string Run(std::vector<std::string> arguments);
  std::string Scan(const Letter& letter, std::vector<std::string> options = {}) const;

 private:
  std::optional<Service> service_;
};

class ServedSuite : public scanhost_testing::ProgramInstallation, public SuiteDriver {
 public:
  ServedSuite() { Service::Set(u"RelayNetworks", u"127.0.0.1"); }  // the other addresses of this machine are strangers'
};

}  // namespace suite_testing
