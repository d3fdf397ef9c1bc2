// A new installation in which rounds run inside the test. What they submit stays in the pickup folder.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "platform/ado/open_file.h"
#include "platform/smtp/pickup.h"
#include "platform/system/installation.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/scripted_pop_server.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/download_manager.h"

namespace pullsvc {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing_support::LineSocket;
using testing_support::ScriptedPopServer;

constexpr char kMail[] = "From: cy@example.com\r\nTo: dee@localhost\r\n\r\nHello\r\n";

class InstallationTest : public testing::Test {
 protected:
  InstallationTest() {
    EXPECT_TRUE(scheme_.Init());
    SetDebugMode(scheme_.registry_root());
  }

  std::string Path(const std::string& name) const { return sys::JoinPath(installation_.folder(), name); }
  std::string Content(const std::string& name) const { return sys::ReadWholeFile(Path(name)).value_or(""); }
  std::string Monitor() const { return Content("ORVELMON/monitor.log"); }
  std::string Log() const { return Content("log/PopService.log"); }
  static std::vector<std::string> TakeSubmitted() { return testing_support::TakeFiles(smtp::PickupFolder()); }

  void SwitchDebugOn() const {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, scheme_.registry_root() + u"\\Config");
    config.SetNumber(u"Debug", 1);
    SetDebugMode(scheme_.registry_root());
  }
  static Mailbox MailboxAt(const std::string& server, const std::string& login = "ann") {
    return {server, login, "s3cret", "bob@localhost", true, "substitute@localhost"};
  }
  static bool Within(const std::function<bool()>& condition) {
    for (int i = 0; i < 6000; ++i) {
      if (condition()) return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
  }

  const testing_support::TestInstallation installation_;
  CScheme scheme_;
};

class RoundTest : public InstallationTest {
 protected:
  RoundTest() {
    EXPECT_EQ(configuration_.ReadConfData(scheme_), std::nullopt);
    configuration_.pop_enabled = true;
  }

  Mailbox& Add(const std::string& server, const std::string& login = "ann") {
    return configuration_.mailboxes.emplace_back(MailboxAt(server, login));
  }
  void Configure(std::u16string_view statement) const { ado::OpenFile(Path("config.mdb"))->Execute(statement); }

  ServiceContext service_{scheme_};
  CDownConf& configuration_ = service_.configuration;
  CDownloadManager manager_{service_};
};

}  // namespace pullsvc
