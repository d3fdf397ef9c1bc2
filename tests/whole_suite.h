// The suite as a server has it: installed by ./quillon install, with its programs apart from its data, with every
// filter and task switched on, and with all the servers that these ask. A program that uses it links `whole_suite`.
//
// The directory knows bob, cy and root. Bob may command the robot, and has a mailbox at the provider. The blacklist's
// action is the quarantine; all other filters tag. The Bayesian filter has learnt the made-up letters.
#pragma once

#include "outside/scoring/scoring_testing.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/mail_server.h"
#include "tests/served_suite.h"
#include "update/testing/update_server.h"

namespace suite_testing {

// The process works in it as long as it exists.
class ServerInstallation {
 public:
  ServerInstallation();
  ~ServerInstallation();
  ServerInstallation(const ServerInstallation&) = delete;
  ServerInstallation& operator=(const ServerInstallation&) = delete;

  std::string folder() const { return root_ + "/data"; }

 private:
  std::string root_;
};

// They outlive the services that ask them.
struct Neighbours {
  Neighbours();

  testing_support::DnsServer names;
  testing_support::DirectoryServer directory;
  testing_support::Dovecot provider;
  testing_support::MailServer next_hop;
  update_testing::UpdateServer updates;
  scoring_testing::RuleServer rules;
};

class WholeSuite : public ServerInstallation, public Neighbours, public SuiteDriver {
 public:
  // Clients. Users connect from 127.0.0.1.
  static constexpr char kGate[] = "127.0.0.3";  // the perimeter server
  static constexpr char kStranger[] = "127.0.0.2";

  static constexpr char kDisclaimer[] = "Sent from Example Ltd.";

  // One that has come through the gate from a server, by default one that nobody objects to.
  static Letter Inbound(Letter letter, const std::string& server = "192.0.2.1");
  static Letter RobotCommand(const std::string& commands);

  // Letters that one filter each objects to, by its name in the service's output. None names the blacklist.
  static std::vector<std::pair<std::string, Letter>> SpamOfEachFilter();
  static Letter Blacklisted() { return Inbound({.from = "eve@example.net"}); }

  WholeSuite();

  // Until all services run and the training folders are there.
  static void WaitForServices();
  void PutIntoTrainingFolder(const std::string& name, const Letter& letter);
  // The mail of a provider's mailbox is for bob, from the next start on.
  static void FetchFrom(const std::string& provider, const std::string& login);

  // The lines of all logs that tell of an error, each behind its file's name.
  static std::vector<std::string> LoggedErrors();

 private:
  void SwitchListsOn() const;
  void SwitchReputationOn();
  void SwitchContentChecksOn() const;
  void ConnectUsers() const;
  void SwitchTasksOn();

  int dragged_ = 0;
};

}  // namespace suite_testing
