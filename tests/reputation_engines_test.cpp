// Two engines with the whole chain for accepted mail, side by side in one process, and several mails at once in each.
// Sanitizers watch them best.
#include <gmock/gmock.h>

#include <thread>

#include "common/blocklist/testing/records.h"
#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "mta/properties.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace {

using mta_testing::TestEngine;

// Turns each entry of the inbound chain in the registry into a bare module name, so that both
// engines load the chain as registered and the test needs no list of its own.
std::vector<std::string> InboundLibraries() {
  sys::RegKey chain;
  chain.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Engines\\Inbound");
  std::vector<std::string> libraries;
  std::u16string name;
  for (DWORD i = 0, type; chain.EnumValue(i, &name, &type) == 0; ++i) {
    const std::string entry = text::ToUtf8(chain.Text(name).value());  // "110;spf.dll"
    // For "110;spf.dll" the semicolon is at 3 and the dot at 7, so substr(4, 3) leaves "spf".
    // Without a semicolon npos + 1 wraps to 0 and the name starts at the front.
    const size_t start = entry.find(';') + 1;
    libraries.push_back(entry.substr(start, entry.rfind('.') - start));
  }
  return libraries;
}

// The name of the module that acts.
std::string Judge(const TestEngine& engine, const std::string& ip, const std::string& link) {
  mta_testing::TestMessage message(
      engine, {"Received: from x ([" + ip + "]) by y\r\nFrom: MyBank <ann@example.com>\r\n\r\n" + link + "\r\n"});
  EXPECT_EQ(message.Process(), S_OK);
  return text::ToUtf8(message.Get(ORVEL_ASEMSGPROPS_MODULE_NAME).Text());
}

TEST(ReputationEngines, RunSideBySide) {
  reputation_testing::ReputationScene scene;
  const std::string blocklist = sys::JoinPath(scene.folder(), "list.txt");
  const std::string record = blocklist_testing::Record("known.com", "/login");
  scene.Set("UPDATE spfmain SET rejlevel = 1");
  scene.Set("UPDATE antispam2 SET checkopenrelay = 1");
  scene.Set("UPDATE edt SET surbl = 1, phishcheck = 1, phishing_keywords = 1, blocklist = 1, blocklistpath = '" +
            blocklist + "'");
  scene.Set("INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('servers.test', 1), ('late.test', 1)");
  scene.Set("INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1), ('late.test', 1)");
  scene.Set("INSERT INTO phishing_keywords VALUES ('mybank')");
  // Allows the 10.x addresses below and fails 192.0.2.x, so SPF acts on the latter and leaves the
  // former to the other modules.
  scene.names.Add("example.com", net::DnsType::kTxt, {"v=spf1 ip4:10.0.0.0/8 -all"});
  scene.names.SetBelow("66.10.servers.test", {{{{"x", net::DnsType::kA, 60, {"127.0.0.2"}}}}});
  scene.names.SetBelow("bad.com.links.test", {{{{"x", net::DnsType::kA, 60, {"127.0.0.2"}}}}});
  // Stands in both lists and says late that a name does not exist (code 3), which keeps lookups
  // open while other mails are judged.
  scene.names.SetBelow("late.test", {{.code = 3, .delay = 5}});
  scene.names.SetNegativeTime(60);

  const std::vector<std::string> libraries = InboundLibraries();
  const TestEngine first({}, kSourceSubmission, libraries), second({}, kSourceOutbound, libraries);
  const auto run = [&](const TestEngine& engine, bool refreshes) {
    for (int i = 0; i < 30; ++i) {
      const std::string number = std::to_string(i);
      EXPECT_EQ(Judge(engine, "192.0.2." + number, "hello"), "SPF");
      EXPECT_EQ(Judge(engine, "10.66.0." + number, "hello"), "DNS Block Lists");
      EXPECT_EQ(Judge(engine, "10.0.0." + number, "http://x.org/mybank"), "Anti-Phishing");
      EXPECT_EQ(Judge(engine, "10.0.0." + number, "http://a" + number + ".bad.com/"), "URL Block Lists");
      // The block list holds known.com with /login alone, so a link to the front page must pass.
      EXPECT_EQ(Judge(engine, "10.0.0." + number, "http://a" + number + ".known.com/"), "");
      // One thread alone swaps the list, at i = 0, 5 and so on up to 25, while the others go on
      // judging.
      if (!refreshes || i % 5 != 0) continue;
      sys::ReplaceFile(blocklist, record);
      scene.ModuleScene::Refresh();
      scene.clock().Sleep(10'000);
    }
  };
  // Declared after the engines and the lambda, so the threads are joined before what they refer to
  // is destroyed.
  std::vector<std::jthread> others;
  // With the run below, five threads are at work, three on the first engine and two on the second.
  // std::cref keeps std::jthread from copying the engine.
  for (const TestEngine* engine : {&first, &second, &first, &second})
    others.emplace_back(run, std::cref(*engine), false);
  run(first, true);
}

}  // namespace
