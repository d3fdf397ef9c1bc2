// An installation that logs everything, and an update to publish for it.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/web_server.h"
#include "platform/zip/testing.h"
#include "update/updfetch/testing.h"

namespace updfetch {

using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;
using testing_support::WebServer;
using zipfile::Zipped;

constexpr char kStamp[] = "2031-08-12-16:01:13";
constexpr char kLaterStamp[] = "2031-08-12-16:01:14";
constexpr char kOk[] = "HTTP/1.1 200 OK\r\n\r\n";

class UpdfetchTest : public testing::Test {
 protected:
  UpdfetchTest() {
    sys::RegKey config;
    config.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
    config.SetNumber(u"Debug", 1);
  }

  static void Publish(const auto& server, const char* stamp = kStamp,
                      const std::string& archive = Zipped({{"tokens", "first\r\n"}})) {
    server.Publish("quillon/index.html", "Updates");
    server.Publish("quillon/spam.zip", archive);
    server.Publish("quillon/spam.txt", stamp);
  }
  static std::string Path(const std::string& name) { return sys::JoinPath(TestOrder::folder(), name); }
  static std::vector<std::string> Unpacked() { return testing_support::FilesIn(Path("spam.zip.unzipped")); }

  // What was written since the last call.
  std::string NewLog() {
    const std::string log = testing_support::FilesIn(sys::LogFolder(), "updfetch*").at(0);
    return log.substr(std::exchange(log_read_, log.size()));
  }

  // A download from nothing, which has to bring the published archive if it succeeds.
  static Outcome FetchAnew(const TestOrder& order) {
    std::filesystem::remove_all(TestOrder::folder());
    const Outcome outcome = Fetch(order);
    EXPECT_EQ(Unpacked(), std::vector<std::string>(outcome.status == Downloaded, "first\r\n"));
    return outcome;
  }

 private:
  const testing_support::TestInstallation installation_;
  size_t log_read_ = 0;
};

}  // namespace updfetch
